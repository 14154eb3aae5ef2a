#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <unordered_map>
#include <vector>

#include "async/async.hpp"
#include "instrument.hpp"

namespace engine {

/// One query, not a client's session: what the tasks below one topmost custom node share, here and on remote executors.
class Session {
 public:
  using RemoteTasks = std::unordered_map<std::string, std::set<uint64_t>>;  // task ids by executor address
  using Instruments = std::unordered_map<uint64_t, Instrumentation>;        // by task id

  explicit Session(std::string id) : id(std::move(id)) {}

  /// A UUID that remote executors know the session by.
  const std::string id;

  void cancel() { cancel_.request_stop(); }
  /// Long loops look at this once a round.
  bool canceled() const { return cancel_.stop_requested(); }
  /// Signals the cancel: for who waits.
  std::stop_token on_cancel() const { return cancel_.get_token(); }

  /// From now on, the end of the query doesn't wait for the counters of remote executors.
  void forgo_counters() { forgo_counters_.request_stop(); }
  std::stop_token on_forgo_counters() const { return forgo_counters_.get_token(); }

  /// Despite its name it adds to what is recorded under the id: tasks may share one.
  void set_instrument(uint64_t task_id, const Instrumentation& instrumentation);
  std::optional<Instrumentation> get_instrument(uint64_t task_id) const;
  Instruments instruments() const;

  void add_remote_task(const std::string& address, uint64_t task_id);
  void remove_remote_task(const std::string& address, uint64_t task_id);
  RemoteTasks remote_tasks() const;

 private:
  std::stop_source cancel_, forgo_counters_;
  mutable std::mutex mutex_;
  Instruments instruments_;
  RemoteTasks remote_tasks_;
};

/// The sessions of this process: the queries that it runs.
class SessionManger {
 public:
  static SessionManger& get_instance();

  std::shared_ptr<Session> create_session();
  /// Those that somebody still holds.
  std::vector<std::shared_ptr<Session>> live_sessions();

  /// From the first call on, every executor is told once a second which of its tasks our sessions still hold.
  static void start_heartbeats();

 private:
  using Heartbeats = std::unordered_map<std::string, std::vector<uint64_t>>;  // task ids by executor address

  static Async<void> heartbeats_loop();
  Heartbeats create_heartbeats();

  std::mutex mutex_;
  std::unordered_map<std::string, std::weak_ptr<Session>> sessions_;
  size_t live_at_last_look_ = 0;
};

}  // namespace engine
