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

/// How many of the rows to project at a time: all, unless a constant or a parameter, also within a COALESCE, may give
/// each a text that is too long for that.
size_t rows_at_once(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist, size_t rows);
/// The block in parts of so many rows. Project the next one when the last result has gone: together they could take
/// gigabytes.
std::vector<DataBlock> in_parts(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist,
                                DataBlock block);
/// What a target list makes of a block or of such a part; without a list, the block itself.
DataBlock project(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist, DataBlock block);
/// Projects the block part by part, and sends the results.
Async<void> send_projected(PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist, DataBlock block);

}  // namespace engine
