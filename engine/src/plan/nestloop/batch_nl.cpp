// A batched loop works in cycles: each inner task gets one outer block, then all their results are passed on.

#include "log.hpp"
#include "plan/nestloop/modes.hpp"
#include "plan/nestloop/nl_batch.hpp"
#include "plan/reusable_state.hpp"

namespace engine {

namespace {

struct NestloopBatchExecState : PlanResuableState {
  std::vector<TaskCommands> inner_tasks;  // the inner child, and further tasks that run the same plan
};

/// Those of the task's first run serve all later ones. One that is still at a batch of a failed run soon gives that up.
const std::vector<TaskCommands>& open_inner_tasks(PlanExecuteContext& ctx, size_t count) {
  std::vector<TaskCommands>& tasks = reusable_state<NestloopBatchExecState>(ctx).inner_tasks;
  if (!tasks.empty()) return tasks;
  tasks.push_back(ctx.children[inner_side]);
  while (tasks.size() < count) tasks.push_back(Task::launch(ctx.task.children[inner_side], ctx.config, ctx.session));
  return tasks;
}

/// Gives each task the next outer block. False if there weren't enough for all.
Async<bool> start_cycle(const std::shared_ptr<const Nestloop>& join, PlanExecuteContext& ctx, Input& outer,
                        const std::vector<TaskCommands>& tasks, Sender<TaskOutput> results) {
  TaskParams params = with_room_for_nest_params(ctx, *join);
  for (const TaskCommands& task : tasks) {
    std::optional<TaskOutput> item = co_await next_output(ctx, outer);
    if (!item) co_return false;
    fail_if_canceled(ctx, "task canceled");
    auto batch = std::make_shared<NLJoinBatch>(join, block_of(std::move(*item)).block);
    log_line(Level::Debug, "fetch data from outer: ", [&] { return batch->outer.debug_text(); });
    co_await Task::exec(task, TaskArg(results, params).with_nl_batch(std::move(batch)));
  }
  co_return true;
}

}  // namespace

Async<void> batch_execute(const Nestloop& node, PlanExecuteContext& ctx) {
  auto join = std::make_shared<const Nestloop>(node);
  Input outer = co_await start_side(ctx, outer_side, ctx.params);
  const std::vector<TaskCommands>& tasks = open_inner_tasks(ctx, few_rows_wanted(ctx) ? 1 : join->parallelism);

  for (bool more = true; more;) {
    Channel<TaskOutput> results(channel_capacity(ctx) * tasks.size());
    more = co_await start_cycle(join, ctx, outer, tasks, std::move(results.sender));
    while (auto item = co_await next_output(ctx, results.receiver))
      co_await send(ctx, block_of(std::move(*item)).block);
  }
}

/// They have the id of the child, so their counters are added to its.
Async<void> Nestloop::stop(std::shared_ptr<const PlanConfig>, std::shared_ptr<Session>, ReusableSlot& state) const {
  ReusableSlot kept = std::move(state);
  auto* batched = dynamic_cast<NestloopBatchExecState*>(kept.get());
  for (size_t i = 1; batched && i < batched->inner_tasks.size(); i++)
    co_await Task::async_stop(batched->inner_tasks[i]);
}

}  // namespace engine
