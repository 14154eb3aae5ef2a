#include "plan/evaluate.hpp"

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

DataBlock project(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist, DataBlock block) {
  if (!targetlist) return block;
  return DataBlock::from_columns(evaluate(*targetlist, scalar_state(ctx, SlotColumns{block})));
}

}  // namespace engine
