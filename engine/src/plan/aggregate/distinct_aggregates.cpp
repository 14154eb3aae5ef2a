/*
 * Runs the DISTINCT aggregates in two passes. put or put_numbered collects distinct rows, in one
 * Deduplication for each different argument; then either take_numbered_blocks hands them on to a
 * final aggregation, or aggregate feeds them to one table for each call. In the distinct rows the
 * argument is column 1 and the group columns follow from 2.
 */
#include "plan/aggregate/distinct_aggregates.hpp"

#include "plan/evaluate.hpp"
#include "scalar/variable.hpp"

namespace engine {

/// Each expression becomes the column that holds its values among the distinct rows, from column `first` on.
static ExprList as_columns(ExprList expressions, uint64_t first) {
  for (Expr& expression : expressions)
    expression = Expr(std::make_shared<Variable>(expression->typ(), VarKind::OuterVar, first++));
  return expressions;
}

// Keeps pointers to the calls in `state`, which must outlive this object. count(DISTINCT a) and
// sum(DISTINCT a) share one Argument with the calls 0 and 1, so their rows are collected once, by
// a Deduplication set up from the first call.
DistinctAggregates::DistinctAggregates(const AggState& state, std::stop_token reader_gone)
    : state_(state), reader_gone_(std::move(reader_gone)) {
  for (const auto& aggregate : state.aggregates()) {
    const ScalarAggref& call = aggregate->aggref();
    if (!call.distinct) continue;
    if (call.children_.size() != 1) fault("assertion failed: aggref.children.len() == 1");
    auto argument = std::ranges::find(arguments_, call.children_[0], &Argument::expression);
    if (argument == arguments_.end())
      argument = arguments_.insert(argument, {call.children_[0], make_distinct_deduplcation(call), {}});
    argument->calls.push_back(calls_.size());
    calls_.push_back(&call);
  }
}

Deduplication DistinctAggregates::make_distinct_deduplcation(const ScalarAggref& call) const {
  ExprList keys = call.children_;
  auto collations = call.input_collation;
  collations.resize(keys.size());
  if (state_.group_columns) {
    if (!state_.collations) fault("group columns without their collations");
    // The group columns go behind the argument: the second pass and the final phase count on that
    // order.
    keys.insert(keys.end(), state_.group_columns->begin(), state_.group_columns->end());
    collations.insert(collations.end(), state_.collations->begin(), state_.collations->end());
  }
  // Rows from a partial aggregation hold the keys as finished columns, so their expressions must
  // not be computed again.
  if (state_.aggkind == AggSplitKind::Final) keys = as_columns(std::move(keys), 1);
  size_t group_keys = keys.size() - call.children_.size();
  return Deduplication(std::move(keys), collations, call.distinct_rows, reader_gone_, group_keys);
}

// The partial phase looks up the call's place in its target list, 3 for the third entry; the final
// phase reads the same number from its argument.
uint64_t DistinctAggregates::block_number(const ScalarAggref& call) const {
  if (state_.aggkind == AggSplitKind::Final) {
    auto* column = dynamic_cast<const Variable*>(call.children_[0].get());
    if (!column) fault("the argument of a final DISTINCT aggregate is no column");
    return column->attrno;
  }
  for (size_t i = 0; state_.targetlist && i < state_.targetlist->size(); i++)
    if (call.equal(*(*state_.targetlist)[i])) return i + 1;
  fault("a partial DISTINCT aggregate is not in the target list");
}

void DistinctAggregates::put(const ScalarExecState& rows) {
  for (Argument& argument : arguments_) argument.rows.put(rows);
}

void DistinctAggregates::put_numbered(uint64_t number, const ScalarExecState& rows) {
  // The first call stands for all that share the argument, as equal arguments name the same
  // column.
  for (Argument& argument : arguments_)
    if (block_number(*calls_[argument.calls[0]]) == number) return argument.rows.put(rows);
  fault("no DISTINCT aggregate takes the blocks with the number " + std::to_string(number));
}

std::vector<DATABLOCK> DistinctAggregates::take_numbered_blocks() {
  std::vector<DATABLOCK> blocks;
  // A block is listed once for each aggregate that shares its argument: two of them at places 2
  // and 3 send it twice. The collected rows are used up.
  for (Argument& argument : arguments_)
    for (const DataBlock& block : std::move(argument.rows).values())
      for (size_t call : argument.calls) blocks.emplace_back(block_number(*calls_[call]), block);
  return blocks;
}

/// The same aggregate without DISTINCT, over the distinct rows.
std::shared_ptr<const AggState> DistinctAggregates::make_distinct_final_aggstate(ScalarAggref call) const {
  call.distinct = false;
  call.children_ = as_columns(call.children_, 1);
  // The aggkind stays Simple, so this is a one-phase aggregation. Target list and HAVING are left
  // out, since they need the results of all aggregates and not of this one.
  AggState second{.collations = state_.collations, .aggs = AggregateList(), .numGroups = state_.numGroups};
  if (state_.group_columns) second.group_columns = as_columns(*state_.group_columns, 2);
  if (!second.aggs->emplace_back(make_aggfn(call))) fault("there is no aggregate " + call.signature);
  return std::make_shared<AggState>(std::move(second));
}

Async<std::vector<std::unique_ptr<Accumulator>>> DistinctAggregates::aggregate(const PlanExecuteContext& ctx) {
  std::vector<std::unique_ptr<Accumulator>> tables;
  // The tables stand in the order of calls_, so the numbers in argument.calls are places in both.
  for (const ScalarAggref* call : calls_)
    tables.push_back(std::make_unique<Accumulator>(make_distinct_final_aggstate(*call), reader_gone_));
  for (Argument& argument : arguments_) {
    std::vector<DataBlock> blocks = std::move(argument.rows).values();
    for (const DataBlock& block : blocks) {
      for (size_t call : argument.calls) tables[call]->put(scalar_state(ctx, SlotColumns{block}));
      co_await give_way(ctx);
    }
  }
  co_return tables;
}

}  // namespace engine
