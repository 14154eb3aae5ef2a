#pragma once
// What nodes do with the expressions that they carry.

#include "task.hpp"

namespace engine {

/// What an expression sees during this run: the rows of `input`, and the parameters.
ScalarExecState scalar_state(const PlanExecuteContext& ctx, InputSlot input = SlotDummy());

/// One column for each expression.
std::vector<Column> evaluate(const ExprList& expressions, const ScalarExecState& state);

/// A BOOL column without nulls: the rows that a filter, a join condition or HAVING lets pass. Of clauses joined by AND,
/// each is asked only for the rows that have passed those before it, so that it can't fail on the others.
Column evaluate_quals(const Expr& quals, const ScalarExecState& state);

/// Keeps the rows of the block for which the quals are true.
void filter(const PlanExecuteContext& ctx, const std::optional<Expr>& quals, DataBlock& block);

/// What a target list makes of the input. It is one block, unless a text that all rows get is too long for that.
std::vector<DataBlock> project(const ExprList& targetlist, const ScalarExecState& state);
/// What it makes of a block; without a list, the block itself.
std::vector<DataBlock> project(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist,
                               DataBlock block);

}  // namespace engine
