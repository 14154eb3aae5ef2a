#include "runtime.hpp"

#include <malloc.h>

#include <algorithm>
#include <cmath>

#include "column/free_memory.hpp"
#include "poisonable.hpp"

namespace engine {

/// How many blocks the first run of a task may be ahead of its reader. Later runs go by the configuration.
constexpr size_t first_run_channel_size = 10;

struct EngineRT::TaskInfo {
  std::shared_ptr<const Task> task;
  TaskCommands commands = {};
  std::shared_ptr<const PlanConfig> config;
  std::shared_ptr<Session> session;
  ParamList params = {};
  std::shared_ptr<const ParamList> extern_params = std::make_shared<ParamList>();
  std::optional<Receiver<TaskOutput>> output = {};  // once started, that of the current run

  Async<void> start(size_t channel_size) {
    Channel<TaskOutput> channel(channel_size);
    output = std::move(channel.receiver);  // dropping the old one ends the old run
    TaskArg run(std::move(channel.sender), {params, extern_params});
    co_await Task::exec(commands, std::move(run));
  }

  Async<std::optional<TaskOutput>> next(uint64_t timeout_seconds, std::stop_token give_up) {
    if (!output) co_await start(first_run_channel_size);
    if (timeout_seconds > 0) {
      constexpr uint64_t ages = 1'000'000'000;
      std::chrono::seconds timeout(std::min(timeout_seconds, ages));
      bool ready = co_await output->ready_within(timeout, give_up);
      if (!ready) throw Error::timeout();
    }
    co_return co_await output->next();
  }
};

class EngineRT::Entry : public Poisonable<TaskInfo> {
  using Poisonable::Poisonable;
};

EngineRT::EngineRT() {
  // Each thread would have a heap of its own, and what one has freed is of no use to the others.
  mallopt(M_ARENA_MAX, 4);
  // To map memory anew for each query is dear. The allocator would learn that from large blocks that come back to it,
  // but buffers keep theirs, and those of the server alone teach it too little.
  mallopt(M_MMAP_THRESHOLD, 4 << 20);
  mallopt(M_TRIM_THRESHOLD, 32 << 20);
  // Before an allocation fails, it gets what buffers have left.
  std::set_new_handler([] {
    if (!free_memory::release()) throw std::bad_alloc();
  });
}

EngineRT& EngineRT::get_instance() {
  static EngineRT& runtime = *new EngineRT;  // never destroyed
  return runtime;
}

uint64_t EngineRT::spawn_task(Task task, std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session) {
  uint64_t id = next_id_++;
  TaskInfo info{.task = std::make_shared<Task>(std::move(task)), .config = config, .session = session};
  info.commands = Task::launch(info.task, std::move(config), std::move(session));
  std::lock_guard lock(mutex_);
  tasks_.emplace(id, std::make_shared<Entry>(std::move(info)));
  return id;
}

/// A server has many sessions, and most of them wait for their users. Memory that helps the next query is given back
/// once there has been no task for some time, and what no query needs any more, before that.
Async<void> EngineRT::trim_when_idle() {
  for (bool idle = false; !idle;) {
    uint64_t next_id = next_id_;
    try {
      co_await sleep_for(std::chrono::seconds(5));
    } catch (const std::exception&) {
      idle = true;  // a process that hasn't the memory to wait needs it back
    }
    free_memory::trim();
    std::lock_guard lock(mutex_);
    idle = idle || (tasks_.empty() && next_id == next_id_);
    trims_when_idle_ = !idle;
  }
  free_memory::release();
  malloc_trim(0);
}

std::shared_ptr<EngineRT::Entry> EngineRT::lookup_task(uint64_t id) {
  std::lock_guard lock(mutex_);
  auto entry = tasks_.find(id);
  if (entry == tasks_.end()) throw Error::internal("invalid task id: " + std::to_string(id));
  return entry->second;
}

wire::IdSet EngineRT::task_paramset(uint64_t id) {
  return lookup_task(id)->with([](TaskInfo& task) { return task.task->paramset; });
}

wire::IdSet EngineRT::task_extern_paramset(uint64_t id) {
  return lookup_task(id)->with([](TaskInfo& task) { return task.task->extern_paramset; });
}

/// Whether a run can't tell the two apart. A float's 0 may be negative.
static bool is_same(const std::optional<ParamVal>& a, const std::optional<ParamVal>& b) {
  if (!a || !b) return !a && !b;
  const Constant *left = std::get_if<Constant>(&*a), *right = std::get_if<Constant>(&*b);
  auto is_negative = [](const Constant& constant) {
    auto value = constant.value();
    return value && std::signbit(as_float(*value).value_or(0));
  };
  return left && right && left->typ_ == right->typ_ && left->val == right->val &&
         is_negative(*left) == is_negative(*right);
}

bool EngineRT::task_set_params(uint64_t id, ParamList params) {
  return lookup_task(id)->with([&](TaskInfo& task) {
    bool changed = !std::ranges::equal(task.params, params, is_same);
    task.params = std::move(params);
    return changed;
  });
}

void EngineRT::task_set_extern_params(uint64_t id, ParamList params) {
  auto shared = std::make_shared<ParamList>(std::move(params));
  lookup_task(id)->with([&](TaskInfo& task) { task.extern_params = std::move(shared); });
}

std::optional<TaskOutput> EngineRT::task_next(uint64_t id, uint64_t timeout_seconds, bool (*interrupted)()) {
  return lookup_task(id)->with([&](TaskInfo& task) {
    std::stop_source give_up;
    return block_on(task.next(timeout_seconds, give_up.get_token()), {interrupted, give_up});
  });
}

void EngineRT::task_exec(uint64_t id) {
  lookup_task(id)->with([](TaskInfo& task) {
    if (task.output) block_on(task.start(task.config->channel_size));
  });
}

void EngineRT::task_end(uint64_t id, const std::function<void(Session&)>& finish, bool (*interrupted)()) {
  std::unique_lock lock(mutex_);
  auto entry = tasks_.extract(id);
  lock.unlock();
  if (!entry) return;
  entry.mapped()->with([&](TaskInfo& task) {
    // A run may wait for room in its output: only when its sends fail does it end, and the task sees the STOP.
    task.session->cancel();
    if (!finish) task.session->forgo_counters();
    task.output.reset();
    std::stop_source give_up;
    std::stop_callback forgo(give_up.get_token(), [&] { task.session->forgo_counters(); });
    try {
      block_on(Task::async_stop(task.commands), {interrupted, give_up});
    } catch (const Error& error) {
      fault("the task could not be stopped: " + error.debug_text());
    }
    if (finish) finish(*task.session);
  });

  lock.lock();  // only now: a connection's first query needn't wait for the thread that this may start
  if (trims_when_idle_) return;
  try {
    spawn(trim_when_idle());
    trims_when_idle_ = true;
  } catch (const std::bad_alloc&) {
    // The next end tries again.
  }
}

}  // namespace engine
