#include "runtime.hpp"

#include <malloc.h>

#include "poisonable.hpp"
#include "storage/connection.hpp"

namespace engine {

/// How many blocks the first run of a task may be ahead of its reader. Later runs go by the configuration.
constexpr size_t first_run_channel_size = 10;

/// How long a process without a task waits for the next one before it counts as idle.
constexpr std::chrono::seconds until_idle(5);

struct EngineRT::TaskInfo {
  TaskCommands commands = {};
  wire::IdSet paramset, extern_paramset;
  std::shared_ptr<const PlanConfig> config;
  std::shared_ptr<Session> session;
  ParamList params = {};
  std::shared_ptr<const ParamList> extern_params = std::make_shared<ParamList>();
  std::optional<Receiver<TaskOutput>> output = {};  // once started, that of the current run

  void start(size_t channel_size) {
    Channel<TaskOutput> channel(channel_size);
    block_on(Task::exec(commands, TaskArg(std::move(channel.sender), {params, extern_params})));
    output = std::move(channel.receiver);  // dropping the old one ends the old run
  }
};

class EngineRT::Entry : public Poisonable<TaskInfo> {
  using Poisonable::Poisonable;
};

EngineRT& EngineRT::get_instance() {
  static EngineRT& runtime = *new EngineRT;  // never destroyed
  return runtime;
}

uint64_t EngineRT::spawn_task(Task task, std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session) {
  uint64_t id = next_id_++;
  TaskInfo info{
      .paramset = task.paramset, .extern_paramset = task.extern_paramset, .config = config, .session = session};
  info.commands = Task::launch(std::make_shared<Task>(std::move(task)), std::move(config), std::move(session));
  std::lock_guard lock(mutex_);
  tasks_.emplace(id, std::make_shared<Entry>(std::move(info)));
  return id;
}

/// A server has many sessions, and most of them wait for their users. They then keep neither connections, of which a
/// storage node takes few, nor the memory that their threads have freed.
Async<void> EngineRT::give_back_when_idle() {
  for (bool idle = false; !idle;) {
    uint64_t next_id = next_id_;
    co_await sleep_for(until_idle);
    std::lock_guard lock(mutex_);
    idle = tasks_.empty() && next_id == next_id_;
    gives_back_when_idle_ = !idle;
  }

  StorageConnection::close_idle();
  malloc_trim(0);
}

std::shared_ptr<EngineRT::Entry> EngineRT::lookup_task(uint64_t id) {
  std::lock_guard lock(mutex_);
  auto entry = tasks_.find(id);
  if (entry == tasks_.end()) throw Error::internal("invalid task id: " + std::to_string(id));
  return entry->second;
}

wire::IdSet EngineRT::task_paramset(uint64_t id) {
  return lookup_task(id)->with([](TaskInfo& task) { return task.paramset; });
}

wire::IdSet EngineRT::task_extern_paramset(uint64_t id) {
  return lookup_task(id)->with([](TaskInfo& task) { return task.extern_paramset; });
}

void EngineRT::task_set_params(uint64_t id, ParamList params) {
  lookup_task(id)->with([&](TaskInfo& task) { task.params = std::move(params); });
}

void EngineRT::task_set_extern_params(uint64_t id, ParamList params) {
  auto shared = std::make_shared<ParamList>(std::move(params));
  lookup_task(id)->with([&](TaskInfo& task) { task.extern_params = std::move(shared); });
}

std::optional<TaskOutput> EngineRT::task_next(uint64_t id, uint64_t timeout_seconds, bool (*interrupted)()) {
  return lookup_task(id)->with([&](TaskInfo& task) {
    if (!task.output) task.start(first_run_channel_size);
    if (timeout_seconds > 0) {
      constexpr uint64_t ages = 1'000'000'000;
      std::chrono::seconds timeout(std::min(timeout_seconds, ages));
      std::stop_source give_up;
      bool ready = block_on(task.output->ready_within(timeout, give_up.get_token()), {interrupted, give_up});
      if (!ready) throw Error::timeout();
    }
    return block_on(task.output->next());
  });
}

void EngineRT::task_exec(uint64_t id) {
  lookup_task(id)->with([](TaskInfo& task) {
    if (task.output) task.start(task.config->channel_size);
  });
}

void EngineRT::task_end(uint64_t id, const std::function<void(Session&)>& finish) {
  std::unique_lock lock(mutex_);
  auto entry = tasks_.extract(id);
  lock.unlock();
  if (!entry) return;
  entry.mapped()->with([&](TaskInfo& task) {
    // A run may wait for room in its output: only when its sends fail does it end, and the task sees the STOP.
    task.session->cancel();
    task.output.reset();
    try {
      block_on(Task::async_stop(task.commands));
    } catch (const Error& error) {
      fault("the task could not be stopped: " + error.debug_text());
    }
    if (finish) finish(*task.session);
  });

  lock.lock();  // only now: a connection's first query needn't wait for the thread that this may start
  if (gives_back_when_idle_) return;
  try {
    spawn(give_back_when_idle());
    gives_back_when_idle_ = true;
  } catch (const std::bad_alloc&) {
    // The next end tries again.
  }
}

}  // namespace engine
