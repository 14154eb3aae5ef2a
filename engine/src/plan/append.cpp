#include "plan/append.hpp"

#include "async/job.hpp"
#include "plan/evaluate.hpp"
#include "plan/nestloop/nl_batch.hpp"

namespace engine {

/// For each child, whether it can hold rows that match these parameters.
static std::vector<bool> chosen_children(const Append& append, size_t children, const ScalarExecState& state) {
  std::vector<bool> chosen(children, !append.prune_state);
  if (append.prune_state)
    for (uint64_t child : append.prune_state->find_matching_subplans(state))
      if (child < children) chosen[child] = true;
  return chosen;
}

/// The leaves of a task, up to the most that may run at once. A motion is one: its scans are its executor's business.
static size_t count_scans(const Task& task) {
  size_t scans = 0;
  for (const auto& child : task.children) {
    scans += count_scans(*child);
    if (scans >= most_scans_at_once) return most_scans_at_once;
  }
  return std::max<size_t>(scans, 1);
}

namespace {

/// A run of a child that waits for its turn.
struct PendingRun {
  TaskCommands child;
  size_t scans;
  TaskArg arg;

  PendingRun(const PlanExecuteContext& ctx, size_t child, TaskArg arg)
      : child(ctx.children[child]), scans(count_scans(*ctx.task.children[child])), arg(std::move(arg)) {}
};

/// Room for the scans that run at once.
class ScanRoom {
 public:
  /// Waits until there is room for so many scans. False once the reader has gone.
  Async<bool> wait_for(size_t scans, std::stop_token reader_gone) {
    std::stop_callback wake(reader_gone, WakeAll{mutex_, more_});
    std::unique_lock lock(mutex_);
    wanted_ = scans;
    while (free_ < scans && !reader_gone.stop_requested()) co_await more_.wait(lock);
    co_return !reader_gone.stop_requested();
  }

  void take(size_t scans) {
    std::lock_guard lock(mutex_);
    free_ -= scans;
  }

  void give_back(size_t scans) {
    std::unique_lock lock(mutex_);
    free_ += scans;
    if (free_ >= wanted_) more_.notify_one(lock);
  }

 private:
  std::mutex mutex_;
  Condvar more_;
  size_t free_ = most_scans_at_once, wanted_ = 0;
};

}  // namespace

/// Starts each run as soon as there is room for its scans, and waits for the end of all: an append above counts on
/// that. Once the reader has gone, no more are started.
static Async<void> run_in_turn(std::vector<PendingRun> runs, std::stop_token reader_gone) {
  auto room = std::make_shared<ScanRoom>();
  for (PendingRun& run : runs) {
    bool wanted = co_await room->wait_for(run.scans, reader_gone);
    if (!wanted) co_return;
    room->take(run.scans);
    run.arg.held = {nullptr, [room, scans = run.scans](void*) { room->give_back(scans); }};
    co_await Task::exec(run.child, std::move(run.arg));
  }
  co_await room->wait_for(most_scans_at_once, reader_gone);
}

/// Runs the chosen children. It needs nothing of the append's run any more, and so may outlast one that fails.
static Async<void> run_children(const Append& append, const PlanExecuteContext& ctx, Sender<TaskOutput> output) {
  std::vector<bool> chosen = chosen_children(append, ctx.children.size(), scalar_state(ctx));
  std::vector<PendingRun> runs;
  for (size_t child = 0; child < chosen.size(); child++)
    if (chosen[child]) runs.emplace_back(ctx, child, TaskArg(output, ctx.params));
  return run_in_turn(std::move(runs), output.on_close());
}

Async<void> Append::execute(PlanExecuteContext& ctx) const {
  if (ctx.children.empty()) co_return;
  constexpr size_t blocks_per_child = 2;
  Channel<TaskOutput> all(blocks_per_child * std::min(ctx.children.size(), most_scans_at_once));
  Job children(run_children(*this, ctx, std::move(all.sender)));
  while (auto item = co_await next_output(ctx, all.receiver)) {
    auto* data = std::get_if<DATABLOCK>(&*item);
    if (!data) {
      // A child has failed. Whether that ends the query is up to the reader.
      co_await ctx.output.send(std::move(*item));
    } else if (data->number != 0) {
      co_await send(ctx, std::move(data->block), data->number);  // has other columns than the target list reads
    } else {
      co_await send_projected(ctx, tlist, std::move(data->block));
    }
  }
  co_await children.result();
}

bool Append::can_execute_batch(const Task& task) const {
  return std::ranges::all_of(task.children, [](const auto& child) { return child->plan->can_execute_batch(*child); });
}

/// For each child, the outer rows that can have a match in it. None for a child that has no such rows.
static std::vector<std::optional<DataBlock>> outer_rows_per_child(const Append& append, const NLJoinBatch& batch,
                                                                  const PlanExecuteContext& ctx) {
  std::vector<std::optional<DataBlock>> blocks(ctx.children.size(), batch.outer);
  if (!append.prune_state) return blocks;

  NestValues nest_values(ctx, *batch.join, batch.outer);
  std::vector<BitmapBuilder> masks(blocks.size());
  for (size_t row = 0; row < batch.outer.num_rows(); row++) {
    std::vector<bool> chosen = chosen_children(append, blocks.size(), nest_values.state_of_row(row));
    for (size_t child = 0; child < blocks.size(); child++) masks[child].push(chosen[child]);
  }
  for (size_t child = 0; child < blocks.size(); child++) {
    Bitmap mask = masks[child].finish();
    if (mask.unset() == mask.size())
      blocks[child].reset();
    else
      blocks[child]->shrink_unordered(Column::of_bits(std::move(mask), {}));
  }
  return blocks;
}

/// The children send their finished rows straight to the nested loop.
Async<void> Append::execute_batch(const NLJoinBatch& batch, PlanExecuteContext& ctx) const {
  std::vector<std::optional<DataBlock>> outer = outer_rows_per_child(*this, batch, ctx);
  std::vector<PendingRun> runs;
  for (size_t child = 0; child < outer.size(); child++) {
    if (!outer[child]) continue;
    auto part = std::make_shared<NLJoinBatch>(batch.join, std::move(*outer[child]));
    runs.emplace_back(ctx, child, TaskArg(ctx.output, ctx.params).with_nl_batch(std::move(part)));
  }
  co_await run_in_turn(std::move(runs), ctx.output.on_close());
}

}  // namespace engine
