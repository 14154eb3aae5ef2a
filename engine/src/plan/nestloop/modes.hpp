#pragma once
// The two ways in which a nested loop runs, and what they share.

#include "plan/nestloop/nestloop.hpp"

namespace engine {

/// Starts the inner task once for each outer row.
Async<void> normal_exec(const Nestloop& join, PlanExecuteContext& ctx);
/// Hands the outer blocks to several inner tasks in turn.
Async<void> batch_execute(const Nestloop& join, PlanExecuteContext& ctx);

/// Whether the reader takes only some rows. The loop then works no further ahead than it must.
bool few_rows_wanted(const PlanExecuteContext& ctx);
/// How many blocks a child may be ahead of the loop.
size_t channel_capacity(const PlanExecuteContext& ctx);

/// Neither side gets a row limit: nobody knows how many of its rows make one of the result.
Async<Input> start_side(PlanExecuteContext& ctx, JoinSide side, const TaskParams& params);

}  // namespace engine
