#include "task.hpp"

#include <thread>

#include "log.hpp"

namespace engine {

bool PlanNode::can_execute_batch(const Task&) const { return false; }

Async<void> PlanNode::execute_batch(const NLJoinBatch&, PlanExecuteContext& ctx) const {
  fault("not implemented: '" + ctx.task.name + "' execute_batch(..)");
  co_return;
}

Async<void> PlanNode::stop(std::shared_ptr<const PlanConfig>, std::shared_ptr<Session>, ReusableSlot&) const {
  co_return;
}

std::string Task::text() const { return name + "@" + std::to_string(task_id); }

namespace {

/// The line numbers that the log shows for these records. They are fixed, and don't follow the code when it moves.
enum : uint32_t {
  STOP_WAITS = 316,
  TASK_BEGINS = 371,
  TASK_WAITS = 391,
  START_RECEIVED = 404,
  PARAMETER_MISSING = 413,
  FAULT_CAUGHT = 472,
  STOP_RECEIVED = 479,
  COMMANDS_CLOSED = 502,
};

/// A task while it waits for commands and carries them out.
class TaskLoop {
 public:
  TaskLoop(std::shared_ptr<const Task> task, std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session)
      : task_(std::move(task)), config_(std::move(config)), session_(std::move(session)) {
    if (config_->instrument) instrumentation_.emplace();
  }

  Async<void> run(Receiver<TaskCmd> commands) {
    log_line({Level::Debug, TASK_BEGINS}, "begin task: ", name_);
    for (const auto& child : task_->children) children_.push_back(Task::launch(child, config_, session_));
    for (;;) {
      log_line({Level::Debug, TASK_WAITS}, "task ", name_, ", waiting for command ...");
      std::optional<TaskCmd> command = co_await commands.next();
      if (!command) {
        log_line({Level::Debug, COMMANDS_CLOSED}, "task ", name_, ", command channel broken, quit");
        co_return;
      }
      if (auto* stopped = std::get_if<STOP>(&*command)) {
        log_line({Level::Debug, STOP_RECEIVED}, "task ", name_, ", recv command 'STOP'");
        co_return co_await stop(std::move(stopped->reply));
      }
      TaskArg& arg = std::get<START>(*command).arg;
      co_await start(arg);
      arg.output = {};  // carried out
    }
  }

 private:
  /// One run. What goes wrong in it ends on its output channel; the loop goes on.
  Async<void> start(TaskArg& arg) {
    log_line({Level::Debug, START_RECEIVED}, "task ", name_,
             ", recv command 'START', params:", [&] { return wire::debug(arg.params); });
    if (auto missing = missing_parameter(arg.params)) {
      co_await arg.output.send(ERR(std::move(*missing)));
      co_return;
    }
    // A worker's input stays open until its failure is on the output: who finds the input closed comes second.
    PlanExecuteContext ctx{arg.row_limit, *task_,   arg.output,       children_, arg.params,
                           config_,       session_, instrumentation_, state_,    std::move(arg.input)};
    if (instrumentation_) instrumentation_->start_execute();
    try {
      co_await run_node(arg, ctx);
    } catch (...) {
      arg.output.break_off();  // there is no memory even for the failure, and the workers' inputs close next
    }
    // The run isn't over before its work is. Where there is no memory to see to that, it is tried again.
    while (!ctx.started.empty()) {
      try {
        for (auto& work : ctx.started) co_await work->dismiss();
        // From the last to the first: later work may use what the earlier holds.
        for (; !ctx.started.empty(); ctx.started.pop_back()) co_await ctx.started.back()->ended();
        co_return;
      } catch (...) {
        hurry();  // others may count on this thread, which may be the only one
        std::this_thread::sleep_for(std::chrono::milliseconds(10));  // needs no memory
      }
      co_await GiveWay();
    }
  }

  /// Runs the node. Its failure is on the output when this ends.
  Async<void> run_node(const TaskArg& arg, PlanExecuteContext& ctx) {
    std::optional<TaskOutput> failure;
    bool faulted = false;  // such a run has no measured end
    try {
      Async<void> work = arg.nl_batch ? task_->plan->execute_batch(*arg.nl_batch, ctx) : task_->plan->execute(ctx);
      co_await work;
    } catch (const Error& error) {
      failure = ERR(error);
    } catch (...) {
      faulted = true;
      std::string text = decorate_error(std::current_exception());
      log_line({Level::Debug, FAULT_CAUGHT}, "task ", name_, ", catch error: ", text);
      failure = PANIC(std::move(text));
    }
    if (failure) co_await arg.output.send(std::move(*failure));
    if (instrumentation_ && !faulted) instrumentation_->stop_execute();
  }

  /// The host must have sent a list that reaches every parameter. An entry may still be absent.
  std::optional<Error> missing_parameter(const TaskParams& params) const {
    if (task_->paramset.empty() || *task_->paramset.rbegin() < params.exec_params.size()) return std::nullopt;
    std::string id = std::to_string(*task_->paramset.lower_bound(params.exec_params.size()));
    log_line({Level::Error, PARAMETER_MISSING}, "task ", name_, " miss paramter(", id, "). plan detail: ", [&] {
      try {
        return without_credentials(wire::write(*task_));
      } catch (const std::exception& e) {
        return std::string(e.what());  // the user must still get the error below
      }
    });
    return Error::internal("Task " + name_ + " start command miss paramter(" + id + ")");
  }

  /// Answers with what failed, and then by dropping the reply's sender.
  Async<void> stop(Sender<TaskOutput> reply) {
    try {
      co_await report(task_->plan->stop(config_, session_, state_), reply);
      if (instrumentation_) session_->set_instrument(task_->task_id, *instrumentation_);
      for (TaskCommands& child : children_) {
        co_await report(Task::async_stop(child), reply);
        child = {};
      }
    } catch (...) {
      // A fault while stopping leaves nothing that anybody could do.
    }
  }

  /// Waits for a part of the stop. Where it fails, the others still get their turn.
  static Async<void> report(Async<void> stopping, const Sender<TaskOutput>& reply) {
    std::optional<Error> failure;
    try {
      co_await stopping;
    } catch (const Error& error) {
      failure = error;
    }
    if (failure) co_await reply.send(ERR(std::move(*failure)));
  }

  std::shared_ptr<const Task> task_;
  std::string name_ = '"' + task_->text() + '"';
  std::shared_ptr<const PlanConfig> config_;
  std::shared_ptr<Session> session_;
  std::optional<Instrumentation> instrumentation_;
  ReusableSlot state_;
  std::vector<TaskCommands> children_;
};

}  // namespace

Async<void> Task::run(std::shared_ptr<const Task> task, Receiver<TaskCmd> commands,
                      std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session) {
  TaskLoop loop(std::move(task), std::move(config), std::move(session));
  co_await loop.run(std::move(commands));
}

TaskCommands Task::launch(std::shared_ptr<const Task> task, std::shared_ptr<const PlanConfig> config,
                          std::shared_ptr<Session> session) {
  Channel<TaskCmd> commands(config->channel_size);
  start(run(std::move(task), std::move(commands.receiver), std::move(config), std::move(session)));
  return std::move(commands.sender);
}

Async<void> Task::exec(const TaskCommands& commands, TaskArg arg) {
  bool sent = co_await commands.send(START(std::move(arg)));
  if (!sent) fault("the task that is started has ended");
}

Async<void> Task::async_stop(const TaskCommands& commands) {
  Receiver<TaskOutput> reply = co_await request_stop(commands);
  co_await await_stop(reply);
}

Async<Receiver<TaskOutput>> Task::request_stop(const TaskCommands& commands) {
  Channel<TaskOutput> reply(1);
  co_await commands.send(STOP(std::move(reply.sender)));  // a task that has ended drops it, which is an answer too
  co_return std::move(reply.receiver);
}

Async<void> Task::await_stop(Receiver<TaskOutput>& reply) {
  for (int second = 1;; second++) {
    bool answered = co_await reply.ready_within(std::chrono::seconds(1));
    if (answered) break;
    log_line({Level::Debug, STOP_WAITS}, "Waiting for stop response for ", second, " seconds");
  }
  std::optional<TaskOutput> answer = co_await reply.next();
  if (answer && std::holds_alternative<ERR>(*answer)) throw std::get<ERR>(std::move(*answer)).error;
}

std::string TaskOutput::debug_text() const {
  std::string text;
  if (auto* block = std::get_if<DATABLOCK>(this)) {
    text = "DATABLOCK(" + std::to_string(block->number) + ", " + block->block.debug_text();
  } else if (auto* error = std::get_if<ERR>(this)) {
    text = "ERR(" + error->error.debug_text();
  } else {
    text = "PANIC(";
    wire::debug_string(text, std::get<PANIC>(*this).text);
  }
  return text + ")";
}

}  // namespace engine

/// A run without extern parameters may come without a list.
static const engine::ParamList& extern_params(const engine::TaskParams& params) {
  static const engine::ParamList none;
  return params.extern_params ? *params.extern_params : none;
}

void engine::wire::Codec<engine::TaskParams>::write(std::string& out, const TaskParams& params) {
  out += "{\"exec_params\":";
  Codec<ParamList>::write(out, params.exec_params);
  out += ",\"extern_params\":";
  Codec<ParamList>::write(out, extern_params(params));
  out += '}';
}

void engine::wire::Codec<engine::TaskParams>::debug(std::string& out, const TaskParams& params) {
  out += "TaskParams { exec_params: ";
  Codec<ParamList>::debug(out, params.exec_params);
  out += ", extern_params: ";
  Codec<ParamList>::debug(out, extern_params(params));
  out += " }";
}
