#pragma once
// How a node works in parallel.
//
//   Workers& workers = Workers::start(ctx, Workers::Silent, "Sort worker ", count, [&](size_t i) { return ...; });
//   Input input = co_await start_child(ctx);
//   while (auto block = co_await next_block(ctx, input)) co_await workers.deal(std::move(*block));
//   co_await workers.finish();
//
// A worker is a plan node in a task of its own. It has the node's parameters and result types, and reads `*ctx.input`.
//
// The workers belong to the run. If the node fails, its error is on the output before their inputs close, so nobody
// takes what they make of half an input for a result; and the run ends only when they have. The node's frame is gone
// by then: what workers share with it, they hold by `shared_ptr`.

#include <functional>

#include "async/job.hpp"
#include "plan/node.hpp"

namespace engine {

class Workers final : public StartedWork {
 public:
  enum Role {
    /// They speak for the node: their blocks and failures go straight to its output, their counters are added to its.
    Sending,
    /// They leave their results in something shared. The node learns of their failures in `deal` or `finish`.
    Silent,
  };
  using MakePlan = std::function<std::unique_ptr<PlanNode>(size_t worker)>;

  /// Makes `count` workers. Each is called `name` followed by its number, and begins with its first block.
  static Workers& start(PlanExecuteContext& ctx, Role role, std::string_view name, size_t count, const MakePlan& plan);

  /// Gives the block to a worker that waits for one, or else to the next one with room for it. Waits only if none has.
  Async<void> deal(DataBlock block);
  /// Gives the block to the next worker, however long that takes.
  Async<void> deal_in_turn(DataBlock block);
  /// For workers that others feed, in place of dealing.
  std::vector<Sender<TaskOutput>> take_inputs();

  /// Ends the workers' inputs and waits until they are done and gone.
  Async<void> finish();

 private:
  Workers(PlanExecuteContext& ctx, Role role) : ctx_(ctx), role_(role) {}

  void add(Task task, Sender<TaskOutput> output);
  void begin_next();
  const Sender<TaskOutput>& next_input();
  Async<void> hand_over(TaskOutput item);
  Async<void> fail_for_lost_worker();
  Async<void> release();

  Async<void> dismiss() override;
  Async<void> ended() override;

  PlanExecuteContext& ctx_;
  const Role role_;
  std::vector<TaskCommands> commands_;
  std::vector<Sender<TaskOutput>> inputs_;
  std::vector<Receiver<TaskOutput>> stop_replies_;
  Queue<Async<void>> waiting_;  // the tasks of those who haven't got anything yet
  std::vector<Job<>> tasks_;    // of the others
  Input failures_;              // the output of silent workers
  size_t turn_ = 0;
};

}  // namespace engine
