#include "plan/evaluate.hpp"

namespace engine {

ScalarExecState scalar_state(const PlanExecuteContext& ctx, InputSlot input) {
  return {input, &ctx.params.exec_params, ctx.params.extern_params, {}};
}

void filter(const PlanExecuteContext& ctx, const std::optional<Expr>& quals, DataBlock& block) {
  if (quals) block.shrink_unordered((*quals)->vectorized_eval(scalar_state(ctx, SlotColumns{block}), {}));
}

DataBlock project(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist, DataBlock block) {
  if (!targetlist) return block;
  ScalarExecState state = scalar_state(ctx, SlotColumns{block});
  std::vector<Column> columns;
  for (const Expr& target : *targetlist) columns.push_back(target->vectorized_eval(state, {}));
  return DataBlock::from_columns(std::move(columns));
}

}  // namespace engine
