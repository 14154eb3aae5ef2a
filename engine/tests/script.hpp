#pragma once
// What tests of tasks and plan nodes are written with.

#include "column/mutable_column.hpp"
#include "plan/node.hpp"
#include "runtime.hpp"

namespace engine {

/// A node that runs what a test says.
struct Script final : Node<Script> {
  using Run = std::function<Async<void>(PlanExecuteContext&)>;

  std::string note;  // travels with the plan
  Run on_execute;
  std::function<Async<void>()> on_stop;
  WIRE(Script, note)

  Async<void> execute(PlanExecuteContext& ctx) const override { return on_execute(ctx); }
  Async<void> stop(std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session,
                   ReusableSlot& state) const override {
    return on_stop ? on_stop() : PlanNode::stop(config, session, state);
  }
};

inline Task task(std::unique_ptr<PlanNode> plan) {
  Task task;
  task.task_id = 7;
  task.name = "script";
  task.plan = std::move(plan);
  task.resultattrs = std::make_shared<std::vector<ColumnType>>();
  return task;
}

inline Task task(Script::Run execute, std::function<Async<void>()> stop = {}) {
  auto node = std::make_unique<Script>();
  node->on_execute = std::move(execute);
  node->on_stop = std::move(stop);
  return task(std::move(node));
}

/// What a node does that changes nothing: sends what its children send, one child after the other.
inline Async<void> pass_on(PlanExecuteContext& ctx) {
  std::vector<Input> inputs;
  for (size_t i = 0; i < ctx.children.size(); i++)
    inputs.push_back(co_await start_child(ctx, {.child = i, .row_limit = ctx.row_limit}));
  for (Input& input : inputs)
    while (auto block = co_await next_block(ctx, input)) co_await send(ctx, *block);
}

inline uint64_t spawn_task(Task task, PlanConfig config = {}) {
  return EngineRT::get_instance().spawn_task(std::move(task), std::make_shared<PlanConfig>(config),
                                             SessionManger::get_instance().create_session());
}

/// Runs a plan and shows each block that it sends to `look`. What fails in it is thrown.
inline void run_task(Task task, PlanConfig config, const std::function<void(DataBlock)>& look) {
  EngineRT& runtime = EngineRT::get_instance();
  uint64_t id = spawn_task(std::move(task), config);
  std::exception_ptr failure;
  try {
    while (auto output = runtime.task_next(id, 0)) look(block_of(std::move(*output)).block);
  } catch (...) {
    failure = std::current_exception();
  }
  runtime.task_end(id);
  if (failure) std::rethrow_exception(failure);
}

/// Everything that a plan sends.
inline std::vector<DataBlock> run_task(Task task, PlanConfig config = {}) {
  std::vector<DataBlock> blocks;
  run_task(std::move(task), config, [&](DataBlock block) { blocks.push_back(std::move(block)); });
  return blocks;
}

/// Runs a plan to its end, for tests that decide themselves when the reader of its output leaves.
inline void run_task_into(Task task, Sender<TaskOutput> output) {
  TaskCommands commands = Task::launch(std::make_shared<Task>(std::move(task)), std::make_shared<PlanConfig>(),
                                       SessionManger::get_instance().create_session());
  block_on(Task::exec(commands, TaskArg(std::move(output), {{}, std::make_shared<ParamList>()})));
  block_on(Task::async_stop(commands));
}

/// A block of one INT4 column.
inline DataBlock int4_block(std::initializer_list<int32_t> values) {
  MutableColumn column(ColumnType::INT4);
  for (int32_t value : values) column.push(value);
  return DataBlock::from_columns({column.task_as_column()});
}

/// The first column of all blocks, which must be of a 32-bit type.
inline std::vector<int32_t> numbers(const std::vector<DataBlock>& blocks) {
  std::vector<int32_t> all;
  for (const DataBlock& block : blocks) {
    auto rows = block.column(0).typed_array<int32_t>();
    all.insert(all.end(), rows.begin(), rows.end());
  }
  return all;
}

}  // namespace engine
