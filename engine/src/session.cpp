/*
 * Keeps each session's task statistics and remote tasks, and sends heartbeats to the executors
 * that run those tasks. The manager holds sessions weakly, so they end with their last owner.
 * Every round groups the tasks of the live sessions by address and spawns one send per address; a
 * task is named from `add_remote_task` until it is removed or its session ends. The getters return
 * copies, so no lock is held while a message is on its way.
 */
#include "session.hpp"

#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <thread>

#include "error.hpp"
#include "foreign_executor/connection_pool.hpp"
#include "log.hpp"
#include "wire/wire.hpp"

namespace engine {

void Session::set_instrument(uint64_t task_id, const Instrumentation& instrumentation) {
  std::lock_guard lock(mutex_);
  // An existing entry is left as it is by `emplace`, so a further report for the same task is
  // added to it.
  auto [entry, is_new] = instruments_.emplace(task_id, instrumentation);
  if (!is_new) entry->second += instrumentation;
}

std::optional<Instrumentation> Session::get_instrument(uint64_t task_id) const {
  std::lock_guard lock(mutex_);
  auto entry = instruments_.find(task_id);
  return entry == instruments_.end() ? std::nullopt : std::optional(entry->second);
}

Session::Instruments Session::instruments() const {
  std::lock_guard lock(mutex_);
  return instruments_;
}

void Session::add_remote_task(const std::string& address, uint64_t task_id) {
  std::unique_lock lock(mutex_);
  bool is_new = remote_tasks_[address].insert(task_id).second;
  lock.unlock();  // the heartbeats of the other tasks must go on
  if (!is_new) fault("Got duplicate taskid, maybe the remote executor service reboot");
}

void Session::remove_remote_task(const std::string& address, uint64_t task_id) {
  std::lock_guard lock(mutex_);
  // An unknown address or task is ignored. A set that becomes empty stays in the map but causes no
  // heartbeat, as `create_heartbeats` adds an address only along with an id.
  if (auto tasks = remote_tasks_.find(address); tasks != remote_tasks_.end()) tasks->second.erase(task_id);
}

Session::RemoteTasks Session::remote_tasks() const {
  std::lock_guard lock(mutex_);
  return remote_tasks_;
}

SessionManger& SessionManger::get_instance() {
  static SessionManger& manager = *new SessionManger;  // never destroyed: workers use it until the process is gone
  return manager;
}

std::shared_ptr<Session> SessionManger::create_session() {
  auto session = std::make_shared<Session>(to_string(boost::uuids::random_generator()()));
  std::lock_guard lock(mutex_);
  // Not each time: an executor has thousands.
  if (sessions_.size() >= 2 * live_at_last_look_) {
    std::erase_if(sessions_, [](const auto& entry) { return entry.second.expired(); });
    // The 1 keeps the threshold above zero when no session is left. With 10 survivors this becomes
    // 11, so the next sweep waits for 22 entries.
    live_at_last_look_ = sessions_.size() + 1;
  }
  if (!sessions_.emplace(session->id, session).second) fault("Get duplicate session uuid");
  return session;
}

// Expired entries are passed over and left for `create_session` to erase. The strong pointers keep
// the sessions alive while the caller reads them.
std::vector<std::shared_ptr<Session>> SessionManger::live_sessions() {
  std::lock_guard lock(mutex_);
  std::vector<std::shared_ptr<Session>> live;
  for (const auto& [id, weak] : sessions_)
    if (auto session = weak.lock()) live.push_back(std::move(session));
  return live;
}

// Heartbeats.

constexpr std::chrono::seconds heartbeat_pause(1), longest_heartbeat(10);

// The parameters are taken by value because the send may still run when the loop's map is gone.
static Async<void> send_heartbeat(std::string address, std::vector<uint64_t> task_ids) {
  log_line(Level::Debug, "Send heartbeat to ", address, ": ", [&] { return wire::debug(task_ids); });
  // One deadline covers connecting and sending: if the connection takes 4 seconds, 6 are left for
  // the heartbeat.
  Patience patience{.end = Patience::Clock::now() + longest_heartbeat};
  std::optional<ForeignExecutorClient> client;
  std::optional<std::string> failure;
  try {
    client.emplace(co_await get_connection(address, patience));
    co_await client->heartbeat(wire::write(task_ids), patience);
  } catch (const Fault& status) {
    failure = status.what();
  } catch (const GivenUp&) {
    failure = "no answer within " + std::to_string(longest_heartbeat.count()) + " seconds";
  }
  if (!client) co_return;  // the next round tries again to connect
  if (failure) log_line(Level::Error, "Failed to send heartbeat to ", address, ": ", *failure);
  put_connection(address, std::move(*client));
}

SessionManger::Heartbeats SessionManger::create_heartbeats() {
  Heartbeats heartbeats;
  // Sessions that use the same executor share a message: two tasks of one and a third of another
  // go out as one list of three ids.
  for (const auto& session : live_sessions())
    for (const auto& [address, task_ids] : session->remote_tasks())
      for (uint64_t id : task_ids) heartbeats[address].push_back(id);
  return heartbeats;
}

Async<void> SessionManger::heartbeats_loop() {
  for (;;) {
    try {
      // Nobody waits for a send, so that a slow executor delays no other one.
      for (auto& [address, task_ids] : get_instance().create_heartbeats())
        spawn(send_heartbeat(address, std::move(task_ids)));
      co_await sleep_for(heartbeat_pause);
    } catch (...) {
      log_line(Level::Error, "a round of heartbeats has failed: ", std::current_exception());
      // A handler can't contain `co_await`, so this pause blocks the thread itself.
      std::this_thread::sleep_for(std::chrono::milliseconds(100));  // needs no memory
    }
    co_await GiveWay();  // or others would never get this thread, which may be the only one
  }
}

void SessionManger::start_heartbeats() {
  // Further calls find the flag set and start no second loop.
  static std::once_flag INIT;
  std::call_once(INIT, [] { spawn(heartbeats_loop()); });
}

}  // namespace engine
