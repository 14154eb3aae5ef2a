/*
 * Decides at each run how a nested loop works, and starts its children with a channel sized for
 * the reader.
 */
#include "plan/append.hpp"
#include "plan/nestloop/modes.hpp"

namespace engine {

// UINT64_MAX counts as no limit, since a motion sends that number when its own run has none.
bool few_rows_wanted(const PlanExecuteContext& ctx) { return ctx.row_limit.value_or(UINT64_MAX) != UINT64_MAX; }

size_t channel_capacity(const PlanExecuteContext& ctx) { return few_rows_wanted(ctx) ? 1 : ctx.config->channel_size; }

Async<Input> start_side(PlanExecuteContext& ctx, JoinSide side, const TaskParams& params) {
  Channel<TaskOutput> output(channel_capacity(ctx));
  co_await Task::exec(ctx.children[side], TaskArg(std::move(output.sender), params));
  co_return std::move(output.receiver);
}

static bool can_join_batches(const Task& inner, JoinType type) {
  // No child of an append knows whether an outer row has a match in another one.
  if (type != JoinType::Inner && dynamic_cast<const Append*>(inner.plan.get())) return false;
  // An inner plan that can't take batches makes the loop fall back to one inner run per outer row.
  return inner.plan->can_execute_batch(inner);
}

Async<void> Nestloop::execute(PlanExecuteContext& ctx) const {
  check_join(ctx, jointype);
  bool batched = batch_mode && can_join_batches(*ctx.task.children[inner_side], jointype);
  return batched ? batch_execute(*this, ctx) : normal_exec(*this, ctx);
}

}  // namespace engine
