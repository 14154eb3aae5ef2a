#pragma once
// Tasks: plan trees that wait for commands. Each runs in a loop of its own, which takes one command after the other.
// START runs the root node once; its output ends when the last sender of the output channel is gone. STOP ends the
// task and the tasks below it.

#include "async/channel.hpp"
#include "config.hpp"
#include "instrument.hpp"
#include "scalar/scalar_state.hpp"
#include "session.hpp"
#include "wire/wire.hpp"

namespace engine {

struct NLJoinBatch;
struct PlanExecuteContext;
struct Task;
struct TaskArg;
struct TaskOutput;
struct START;
struct STOP;

using TaskCmd = std::variant<START, STOP>;
/// The end of a task's command channel that whoever drives the task holds.
using TaskCommands = Sender<TaskCmd>;

/// Something a node keeps from one run of its task to the next.
struct PlanResuableState {
  virtual ~PlanResuableState() = default;
};
using ReusableSlot = std::unique_ptr<PlanResuableState>;

/// A node of a plan. Many threads use one node at once, so it never changes; what a run needs lives in the run.
struct PlanNode {
  virtual ~PlanNode() = default;

  /// Runs the node once. What fails is thrown.
  virtual Async<void> execute(PlanExecuteContext& ctx) const = 0;

  /// Whether the node, as the root of the task, can run once per batch of a nested loop.
  virtual bool can_execute_batch(const Task& task) const;
  virtual Async<void> execute_batch(const NLJoinBatch& batch, PlanExecuteContext& ctx) const;

  /// Gives up what the node keeps between runs.
  virtual Async<void> stop(std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session,
                           ReusableSlot& state) const;

  static constexpr std::string_view wire_interface = "PlanNode";
  static void wire_register(wire::Registry<PlanNode>& types);
  virtual wire::View wire_view() const = 0;
};

struct Task {
  uint64_t task_id = 0;  // keys the task's instrumentation: the address of the host's plan state, for one
  std::string name;
  std::unique_ptr<PlanNode> plan;
  ColumnTypes resultattrs;
  std::vector<std::shared_ptr<const Task>> children;
  wire::IdSet paramset, extern_paramset;  // parameters that the plan reads
  WIRE(Task, task_id, name, plan, resultattrs, children, paramset, extern_paramset)

  void add(Task child) { children.push_back(std::make_shared<Task>(std::move(child))); }
  /// "name@id"
  std::string text() const;

  /// Carries out commands. It ends after a STOP, or when the last sender of the commands is gone.
  static Async<void> run(std::shared_ptr<const Task> task, Receiver<TaskCmd> commands,
                         std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session);
  /// Has a task `run` on its own.
  static TaskCommands launch(std::shared_ptr<const Task> task, std::shared_ptr<const PlanConfig> config,
                             std::shared_ptr<Session> session);
  /// Queues a START. How the run goes shows on its output channel.
  static Async<void> exec(const TaskCommands& commands, TaskArg arg);
  /// Stops a task with everything below it, and waits for that.
  static Async<void> async_stop(const TaskCommands& commands);
  /// Its two halves, for stopping several tasks at once.
  static Async<Receiver<TaskOutput>> request_stop(const TaskCommands& commands);
  static Async<void> await_stop(Receiver<TaskOutput>& reply);
};

/// Parameter values by id; an absent one has no value.
struct TaskParams {
  ParamList exec_params;
  std::shared_ptr<const ParamList> extern_params;
};

// These have constructors because of a fault of g++ 12 (async/async.hpp).

struct DATABLOCK {
  uint64_t number;  // 0, except where a partial aggregation tells the final one whose distinct rows these are
  DataBlock block;
  DATABLOCK(uint64_t number, DataBlock block) : number(number), block(std::move(block)) {}
};
struct ERR {
  Error error;
  explicit ERR(Error error) : error(std::move(error)) {}
};
struct PANIC {
  std::string text;  // of a fault
  explicit PANIC(std::string text) : text(std::move(text)) {}
};
/// The item of every output channel.
struct TaskOutput : std::variant<DATABLOCK, ERR, PANIC> {
  using variant::variant;

  /// Reads what a remote executor sent.
  static TaskOutput generic_read(ByteSource& in);
  std::string debug_text() const;
};

/// What a START brings. Who has carried it out lets go of the output. Wherever else a START ends, its output breaks
/// off, so that the reader doesn't take that for the end of the rows.
struct TaskArg {
  std::shared_ptr<void> held;  // until the end: for a starter who can't tell, because others send on the output too
  Sender<TaskOutput> output;
  TaskParams params;
  std::optional<uint64_t> row_limit;            // nobody reads more rows than this
  std::optional<Receiver<TaskOutput>> input;    // what a worker works on
  std::shared_ptr<const NLJoinBatch> nl_batch;  // asks for execute_batch

  TaskArg(Sender<TaskOutput> output, TaskParams params, std::optional<uint64_t> row_limit = {})
      : output(std::move(output)), params(std::move(params)), row_limit(row_limit) {}
  TaskArg(TaskArg&&) = default;
  TaskArg& operator=(TaskArg&&) = default;
  ~TaskArg() { output.break_off(); }
  TaskArg with_input(Receiver<TaskOutput> receiver) && {
    input = std::move(receiver);
    return std::move(*this);
  }
  TaskArg with_nl_batch(std::shared_ptr<const NLJoinBatch> batch) && {
    nl_batch = std::move(batch);
    return std::move(*this);
  }
};

struct START {
  TaskArg arg;
  explicit START(TaskArg arg) : arg(std::move(arg)) {}
};
struct STOP {
  Sender<TaskOutput> reply;  // gets an ERR for each thing that couldn't be stopped
  explicit STOP(Sender<TaskOutput> reply) : reply(std::move(reply)) {}
};

/// Work that a node has started and that belongs to its run, not to the frame of its `execute`: if the node fails, the
/// work goes on until the failure is on the output, and the run isn't over before the work is. A call that fails for
/// lack of memory is repeated, so it must not forget what hasn't ended yet.
struct StartedWork {
  virtual ~StartedWork() = default;
  /// Tells the work to end.
  virtual Async<void> dismiss() = 0;
  virtual Async<void> ended() = 0;
};

/// What a node sees of the run that it is in.
struct PlanExecuteContext {
  std::optional<uint64_t> row_limit;
  const Task& task;
  const Sender<TaskOutput>& output;
  const std::vector<TaskCommands>& children;
  const TaskParams& params;
  std::shared_ptr<const PlanConfig> config;
  std::shared_ptr<Session> session;
  std::optional<Instrumentation>& instrumentation;
  ReusableSlot& reusable_state;
  std::optional<Receiver<TaskOutput>> input;
  std::vector<std::unique_ptr<StartedWork>> started = {};
};

}  // namespace engine

/// Remote executors read parameters; we only write them.
template <>
struct engine::wire::Codec<engine::TaskParams> {
  static void write(std::string& out, const TaskParams& params);
  static void debug(std::string& out, const TaskParams& params);
};
