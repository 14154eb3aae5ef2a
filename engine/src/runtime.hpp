#pragma once

#include <atomic>
#include <functional>
#include <unordered_map>

#include "task.hpp"

namespace engine {

/// The tasks of this process, by id. The host's one thread calls everything here, and blocks meanwhile.
class EngineRT {
 public:
  static EngineRT& get_instance();

  /// The new task waits; its first `task_next` starts it.
  uint64_t spawn_task(Task task, std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session);

  /// The ids of the parameters that the task reads.
  wire::IdSet task_paramset(uint64_t id);
  wire::IdSet task_extern_paramset(uint64_t id);
  /// The values count from the next run on. False if they are the same as before.
  bool task_set_params(uint64_t id, ParamList params);
  void task_set_extern_params(uint64_t id, ParamList params);

  /// The next output, or none when the run is complete. Throws a timeout error after so many seconds, or as soon as a
  /// signal has come and `interrupted` says yes; with 0 seconds it never does.
  std::optional<TaskOutput> task_next(uint64_t id, uint64_t timeout_seconds, bool (*interrupted)() = nullptr);
  /// Runs a started task again. What the old run has left is dropped.
  void task_exec(uint64_t id);
  /// Cancels the task, waits until all of it in this process has stopped, and calls `finish` with its session. Only for
  /// that it also waits for the counters of remote executors, unless `interrupted` says yes, as above.
  void task_end(uint64_t id, const std::function<void(Session&)>& finish = {}, bool (*interrupted)() = nullptr);

 private:
  struct TaskInfo;
  class Entry;

  std::shared_ptr<Entry> lookup_task(uint64_t id);
  EngineRT();
  Async<void> trim_when_idle();

  std::atomic<uint64_t> next_id_ = 1;
  std::mutex mutex_;
  std::unordered_map<uint64_t, std::shared_ptr<Entry>> tasks_;
  bool trims_when_idle_ = false;
};

}  // namespace engine
