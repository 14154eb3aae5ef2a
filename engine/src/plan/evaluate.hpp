#pragma once
// What nodes do with the expressions that they carry.

#include "task.hpp"

namespace engine {

/// What an expression sees during this run: the rows of `input`, and the parameters.
ScalarExecState scalar_state(const PlanExecuteContext& ctx, InputSlot input = SlotDummy());

/// Keeps the rows of the block for which the quals are true.
void filter(const PlanExecuteContext& ctx, const std::optional<Expr>& quals, DataBlock& block);

/// The columns that the target list makes of the block; without a list, the block itself.
DataBlock project(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist, DataBlock block);

}  // namespace engine
