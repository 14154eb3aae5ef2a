#pragma once
// The tasks that the executor holds. The threads of its calls block in here.

#include <stop_token>

#include "plan/node.hpp"

/// A task in a session of its own.
class ShippedTask {
 public:
  /// From the JSON of a `Task` and of a `PlanConfig`.
  ShippedTask(std::string_view task, std::string_view config);

  /// Starts a run with the JSON of `TaskParams`. A limit of all ones is none.
  engine::Input run(std::string_view params, uint64_t row_limit);

  /// Signals when the task is to stop: it can't while somebody holds the output of a run.
  std::stop_token on_stop() const { return stopping_.get_token(); }
  /// Ends the task. Gives the counters of all tasks below it, those on other executors too.
  engine::Async<engine::Session::Instruments> stop();

 private:
  std::shared_ptr<const engine::PlanConfig> config_;
  std::shared_ptr<engine::Session> session_;
  engine::TaskCommands commands_;
  std::stop_source stopping_;
};

class ShippedTasks {
 public:
  /// Gives the id of the task.
  uint64_t add(std::shared_ptr<ShippedTask> task);
  /// An unknown id is an `Error`.
  std::shared_ptr<ShippedTask> find(uint64_t id);
  std::shared_ptr<ShippedTask> take(uint64_t id);
  size_t size();

  /// A heartbeat has named these.
  void keep(const std::vector<uint64_t>& ids);
  /// Stops the tasks that heartbeats name no more. Never ends.
  engine::Async<void> drop_forgotten();

 private:
  struct Entry {
    std::shared_ptr<ShippedTask> task;
    int silent_seconds = 0;  // counted, not read from a clock: the time that we were frozen is not the client's fault
  };

  Entry& entry(uint64_t id);
  std::vector<std::shared_ptr<ShippedTask>> take_forgotten();

  std::mutex mutex_;
  std::unordered_map<uint64_t, Entry> entries_;
  // An id from before a restart must not find another task.
  uint64_t next_id_ = std::chrono::system_clock::now().time_since_epoch().count();
};
