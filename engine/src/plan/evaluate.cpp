#include "plan/evaluate.hpp"

#include "column/block_text.hpp"
#include "scalar/boolexpr.hpp"

namespace engine {

ScalarExecState scalar_state(const PlanExecuteContext& ctx, InputSlot input) {
  return {input, &ctx.params.exec_params, ctx.params.extern_params, {}};
}

std::vector<Column> evaluate(const ExprList& expressions, const ScalarExecState& state) {
  std::vector<Column> columns;
  columns.reserve(expressions.size());
  for (const Expr& expression : expressions) columns.push_back(expression->vectorized_eval(state, {}));
  return columns;
}

/// Those of the open rows for which the quals are true.
static Bitmap passing_rows(const Expr& quals, const ScalarExecState& state, Bitmap open) {
  auto* clauses = dynamic_cast<const ScalarBool*>(quals.get());
  if (!clauses || clauses->ty != BoolType::AND || clauses->input.empty()) {
    Column truths = quals->vectorized_eval(state, open);
    return both_set(both_set(truths.typed_array<bool>(), truths.validity()), open);
  }
  for (const Expr& clause : clauses->input) {
    open = passing_rows(clause, state, std::move(open));
    if (open.unset() == open.size()) break;
  }
  return open;
}

Column evaluate_quals(const Expr& quals, const ScalarExecState& state) {
  return Column::of_bits(passing_rows(quals, state, {}), {});
}

void filter(const PlanExecuteContext& ctx, const std::optional<Expr>& quals, DataBlock& block) {
  if (quals) block.shrink_unordered(evaluate_quals(*quals, scalar_state(ctx, SlotColumns{block})));
}

/// The text that the expression gives to all rows alike, if it is one that does.
static std::optional<MatValue> common_text(const Expr& expression, const ScalarExecState& state) {
  if (kind_of(expression->typ()) != Kind::Bytes || !expression->is_constant(state)) return std::nullopt;
  return expression->eval(state);
}

std::vector<DataBlock> project(const ExprList& targetlist, const ScalarExecState& state) {
  std::vector<std::optional<MatValue>> common;
  size_t common_bytes = 0;
  for (const Expr& target : targetlist)
    if (auto& text = common.emplace_back(common_text(target, state)))
      common_bytes += std::get<std::string>(text->payload).size();

  std::vector<DataBlock> blocks;
  const size_t rows = state.tuples(),
               most_rows = rows_that_fit(rows, [&](size_t count) { return count * common_bytes; });
  if (most_rows == rows) {
    blocks.push_back(DataBlock::from_columns(evaluate(targetlist, state)));
    return blocks;
  }
  // All blocks share the columns of common texts, which are as long as a block.
  std::vector<Column> columns;
  for (size_t i = 0; i < targetlist.size(); i++)
    columns.push_back(common[i] ? repeated(targetlist[i]->typ(), lend(*common[i]), most_rows)
                                : targetlist[i]->vectorized_eval(state, {}));
  for (size_t start = 0; start < rows; start += most_rows) {
    std::vector<Column> part;
    for (size_t i = 0; i < columns.size(); i++)
      part.push_back(columns[i].slice(common[i] ? 0 : start, std::min(most_rows, rows - start)));
    blocks.push_back(DataBlock::from_columns(std::move(part)));
  }
  return blocks;
}

std::vector<DataBlock> project(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist,
                               DataBlock block) {
  if (targetlist) return project(*targetlist, scalar_state(ctx, SlotColumns{block}));
  std::vector<DataBlock> blocks;
  blocks.push_back(std::move(block));
  return blocks;
}

}  // namespace engine
