/*
 * Runs aggregation as plan nodes, either in the node's own task or in parallel workers, with the
 * same Aggregation doing the work in both. It takes in all blocks first and then sends: partial
 * states and distinct rows in the partial phase, otherwise results that have passed HAVING. Rows
 * feed both the group states and the DISTINCT side, while in the final phase a block's number
 * tells to which side it belongs. The partitioned node puts shufflers between its child and the
 * workers, and depends on the order in which their inputs are let go.
 */
#include "plan/aggregate/hashagg.hpp"

#include "log.hpp"
#include "plan/aggregate/distinct_aggregates.hpp"
#include "plan/evaluate.hpp"
#include "plan/hashshuffle.hpp"
#include "plan/workers.hpp"

namespace engine {

namespace {

/// One run of a worker: takes all of its input, then sends the groups.
class Aggregation {
 public:
  Aggregation(PlanExecuteContext& ctx, std::shared_ptr<const AggState> state)
      : ctx_(ctx), state_(std::move(state)), distinct_(*state_, ctx.output.on_close()) {
    if (!distinct_.are_all()) groups_.emplace(state_, ctx.output.on_close());
  }

  // `first` is a block that the caller has already taken from the input, so it has to be added
  // here or its rows would be lost.
  Async<void> execute_body(Input& input, std::optional<TaskOutput> first = {}) {
    if (first) put(block_of(std::move(*first)));
    while (auto item = co_await next_output(ctx_, input)) put(block_of(std::move(*item)));
    if (state_->aggkind == AggSplitKind::Initial) {
      co_await send_partial_states();
      co_await send_distinct_rows();
    } else {
      co_await send_results();
    }
  }

 private:
  void put(const DATABLOCK& item) {
    ScalarExecState rows = scalar_state(ctx_, SlotColumns{item.block});
    bool final = state_->aggkind == AggSplitKind::Final;
    // Numbered blocks are the distinct rows from send_distinct_rows. They hold no states, so the
    // groups must not try to combine them.
    if (final && item.number > 0) return distinct_.put_numbered(item.number, rows);
    if (groups_) groups_->put(rows);
    if (!final) distinct_.put(rows);
  }

  /// Behind a full block comes one with what is left over, which may be nothing.
  Async<void> send_partial_states() {
    if (!groups_) co_return;
    for (bool after_full_block = false;;) {
      std::vector<StateAddress> groups = groups_->next_groups();
      if (groups.empty() && !after_full_block) co_return;
      if (!state_->targetlist) fault("a partial aggregation has no target list");
      co_await send_targets(groups_->get(groups));
      // Unless long texts cut a block short, 5000 groups leave as 4096 and 904, and the next round
      // ends the loop. With exactly 4096, one more round goes through with no groups. If there
      // were none to begin with, nothing is sent.
      after_full_block = groups.size() == Accumulator::groups_per_block;
    }
  }

  Async<void> send_distinct_rows() {
    std::vector<DATABLOCK> blocks = distinct_.take_numbered_blocks();
    for (DATABLOCK& rows : blocks) co_await send(ctx_, std::move(rows.block), rows.number);
  }

  Async<void> send_results() {
    // The DISTINCT aggregates must be complete before the first merge, which reads their results
    // group by group beside the plain ones.
    std::vector<std::unique_ptr<Accumulator>> others = co_await distinct_.aggregate(ctx_);
    if (!state_->targetlist)
      throw Error::internal("The targetlist of aggregation node is missing, node: " +
                            wire::debug(HashAggWorker(state_)));
    for (;;) {
      std::vector<Column> results = Accumulator::merge_and_get(*state_, groups_ ? &*groups_ : nullptr, others);
      if (results.empty()) co_return;
      if (state_->having) {
        // The condition is evaluated once, before any column shrinks, and then applied to all of
        // them, so that their rows still match.
        Column passes = evaluate_quals(*state_->having, over(results));
        for (Column& column : results) column.shrink(passes);
      }
      // HAVING may reject whole blocks. With nothing to send, the loop could run through a great
      // many groups without a pause, so it gives way instead.
      if (over(results).tuples() > 0)
        co_await send_targets(std::move(results));
      else
        co_await give_way(ctx_);
    }
  }

  Async<void> send_targets(std::vector<Column> aggregates) {
    std::vector<DataBlock> parts = in_parts(ctx_, state_->targetlist, DataBlock::from_columns(std::move(aggregates)));
    // Each part is evaluated just before it is sent, so the results of later parts take no memory
    // while a send waits.
    for (const DataBlock& part : parts)
      co_await send(ctx_, DataBlock::from_columns(evaluate(*state_->targetlist, over(part.columns))));
  }
  ScalarExecState over(AggrefColumns aggregates) const {
    ScalarExecState state = scalar_state(ctx_);
    state.aggref_slot = aggregates;
    return state;
  }

  PlanExecuteContext& ctx_;
  std::shared_ptr<const AggState> state_;
  DistinctAggregates distinct_;
  std::optional<Accumulator> groups_;  // absent if all aggregates are DISTINCT
};

// Goes on even if the child yields no block, unlike HashAggWorker: without GROUP BY, an empty
// input still has one row of results.
Async<void> aggregate_child(PlanExecuteContext& ctx, std::shared_ptr<const AggState> state) {
  Input input = co_await start_child(ctx);
  Aggregation aggregation(ctx, std::move(state));
  co_await aggregation.execute_body(input);
}

Workers& start_workers(PlanExecuteContext& ctx, std::string_view name, const Workers::MakePlan& plan) {
  return Workers::start(ctx, Workers::Sending, name, ctx.config->aggregation_concurrency, plan);
}

/// Returns when the workers have done with all of the child's blocks.
Async<void> deal_child(PlanExecuteContext& ctx, Workers& workers) {
  Input input = co_await start_child(ctx, {.readers = ctx.config->aggregation_concurrency});
  while (auto item = co_await next_output(ctx, input)) co_await workers.deal(block_of(std::move(*item)).block);
  co_await workers.finish();
}

}  // namespace

Async<void> HashAggWorker::execute(PlanExecuteContext& ctx) const {
  if (!ctx.input) fault("an aggregation worker has no input");
  // A worker that is dealt no block ends here and sends nothing. Otherwise the block is handed on
  // to execute_body.
  std::optional<TaskOutput> first = co_await next_output(ctx, *ctx.input);
  if (!first) co_return;  // the memory for groups would be wasted
  Aggregation aggregation(ctx, state);
  co_await aggregation.execute_body(*ctx.input, std::move(first));
}

// This is no coroutine itself. The call copies the shared pointer into the coroutine that it
// returns, which keeps the state alive.
Async<void> SimpleHashAggregation::execute(PlanExecuteContext& ctx) const { return aggregate_child(ctx, state); }

Async<void> FinalHashAggregation::execute(PlanExecuteContext& ctx) const { return aggregate_child(ctx, state); }

Async<void> PartialHashAggregation::execute(PlanExecuteContext& ctx) const {
  log_line(Level::Debug, "start partial aggregation worker tasks");
  Workers& workers =
      start_workers(ctx, "aggregation worker ", [&](size_t) { return std::make_unique<HashAggWorker>(state); });
  co_await deal_child(ctx, workers);
}

Async<void> PartitionedHashAggregation::execute(PlanExecuteContext& ctx) const {
  log_line(Level::Debug, "start partitioned aggregation worker tasks");
  // The shuffle needs the collations too: texts that are equal but differ in their bytes must
  // reach the same worker.
  if (!state->group_columns || !state->collations) fault("a partitioned aggregation has no keys");
  if (ctx.task.children.empty()) fault("an aggregation has no input");
  constexpr std::string_view name = "partitioned aggregation worker ";
  // These workers start first, as the shufflers are built with their inputs.
  Workers& workers = start_workers(ctx, name, [&](size_t) { return std::make_unique<HashAggWorker>(state); });

  // Only the shufflers may hold the workers' inputs, which close when the last of them is gone.
  HashShuffle::Outputs inputs = std::make_shared<std::vector<Sender<TaskOutput>>>(workers.take_inputs());
  Workers& shufflers = start_workers(ctx, name, [&](size_t) {
    return std::make_unique<HashShuffle>(*state->group_columns, *state->collations, ctx.task.children[0]->resultattrs,
                                         inputs);
  });
  // If this share were kept, the inputs would stay open, the aggregating workers would wait for
  // more blocks, and the last finish would never return.
  inputs.reset();

  // The order matters: once the shufflers are done, their inputs close, and only then can the
  // workers send their groups and end.
  co_await deal_child(ctx, shufflers);
  co_await workers.finish();
}

}  // namespace engine
