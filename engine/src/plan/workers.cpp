#include "plan/workers.hpp"

namespace engine {

using Sent = Sender<TaskOutput>::Sent;

/// The id of a task whose counters nobody asks for.
static constexpr uint64_t no_task_id = ~uint64_t(0);

Workers& Workers::start(PlanExecuteContext& ctx, Role role, std::string_view name, size_t count, const MakePlan& plan) {
  if (count == 0) fault("a node needs at least one worker");
  auto* workers = new Workers(ctx, role);
  ctx.started.push_back(std::unique_ptr<StartedWork>(workers));

  Sender<TaskOutput> output = ctx.output;
  if (role == Silent) {
    Channel<TaskOutput> failures(count);  // room for one of each
    output = std::move(failures.sender);
    workers->failures_ = std::move(failures.receiver);
  }
  for (size_t i = 0; i < count; i++) {
    Task task;
    task.task_id = role == Sending ? ctx.task.task_id : no_task_id;
    task.name = std::string(name) + std::to_string(i);
    task.plan = plan(i);
    task.resultattrs = ctx.task.resultattrs;
    workers->add(std::move(task), output);
  }
  return *workers;
}

void Workers::add(Task task, Sender<TaskOutput> output) {
  Channel<TaskOutput> input(ctx_.config->channel_size);
  Channel<TaskCmd> commands(2);  // a START and a STOP
  TaskCmd start = START(TaskArg(std::move(output), ctx_.params).with_input(std::move(input.receiver)));
  commands.sender.try_send(start);
  inputs_.push_back(std::move(input.sender));
  commands_.push_back(std::move(commands.sender));
  waiting_.push(
      Task::run(std::make_shared<Task>(std::move(task)), std::move(commands.receiver), ctx_.config, ctx_.session));
}

void Workers::begin_next() { tasks_.emplace_back(waiting_.pop()); }

std::vector<Sender<TaskOutput>> Workers::take_inputs() {
  while (!waiting_.empty()) begin_next();
  return std::exchange(inputs_, {});
}

const Sender<TaskOutput>& Workers::next_input() {
  if (inputs_.empty()) fault("a block is dealt to workers that take no more");
  size_t worker = turn_++ % inputs_.size();
  if (worker == tasks_.size()) begin_next();
  return inputs_[worker];
}

Async<void> Workers::deal(DataBlock block) {
  TaskOutput item = DATABLOCK(0, std::move(block));
  // The first that waits: where there is little to do, one worker does it all, and the others aren't even woken.
  auto idle = std::ranges::find_if(inputs_, &Sender<TaskOutput>::awaited);
  if (idle != inputs_.end()) turn_ = size_t(idle - inputs_.begin());
  for (size_t tried = 0; tried < inputs_.size(); tried++) {
    Sent sent = next_input().try_send(item);
    if (sent == Sent::Full) continue;
    // A sending worker that has ended has its error on the output already: the block is of no use any more.
    if (sent == Sent::Closed && role_ == Silent) co_await fail_for_lost_worker();
    co_return;
  }
  co_await hand_over(std::move(item));
}

Async<void> Workers::deal_in_turn(DataBlock block) { return hand_over(DATABLOCK(0, std::move(block))); }

Async<void> Workers::hand_over(TaskOutput item) {
  bool sent = co_await next_input().send(std::move(item), ctx_.output.on_close());
  if (!sent) co_await fail_for_lost_worker();
}

Async<void> Workers::fail_for_lost_worker() {
  if (role_ == Silent) co_await finish();
  throw channel_closed();
}

Async<void> Workers::finish() {
  co_await release();
  if (role_ == Silent)
    while (auto item = co_await next_output(ctx_, failures_)) block_of(std::move(*item));
  for (Receiver<TaskOutput>& reply : stop_replies_) co_await Task::await_stop(reply);
  for (Job<>& task : tasks_) co_await task.result();
  stop_replies_.clear();
  tasks_.clear();
}

/// Lets the workers come to their end. All are told before one is waited for: they may be waiting for each other.
Async<void> Workers::release() {
  if (tasks_.empty())  // then they don't work on what they get
    while (!waiting_.empty()) begin_next();
  // Of the others, who has got nothing needs no thread to find out that there is nothing to do.
  for (; !waiting_.empty(); tasks_.emplace_back(waiting_.pop(), engine::start)) inputs_[tasks_.size()] = {};
  inputs_.clear();
  // It is a STOP that has a task record its counters.
  if (role_ == Sending)
    for (const TaskCommands& commands : commands_) {
      stop_replies_.push_back(co_await Task::request_stop(commands));
      let_it_run();
    }
  commands_.clear();
}

Async<void> Workers::dismiss() {
  failures_ = {};  // to silent workers, their reader has gone
  return release();
}

Async<void> Workers::ended() {
  for (Receiver<TaskOutput>& reply : stop_replies_) co_await Task::await_stop(reply);
  for (Job<>& task : tasks_) co_await task.ended();
}

}  // namespace engine
