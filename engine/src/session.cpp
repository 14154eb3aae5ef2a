#include "session.hpp"

#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>

#include "error.hpp"

namespace engine {

void Session::set_instrument(uint64_t task_id, const Instrumentation& instrumentation) {
  std::lock_guard lock(mutex_);
  auto [entry, is_new] = instruments_.emplace(task_id, instrumentation);
  if (!is_new) entry->second += instrumentation;
}

std::optional<Instrumentation> Session::get_instrument(uint64_t task_id) const {
  std::lock_guard lock(mutex_);
  auto entry = instruments_.find(task_id);
  return entry == instruments_.end() ? std::nullopt : std::optional(entry->second);
}

void Session::add_remote_task(const std::string& address, uint64_t task_id) {
  std::unique_lock lock(mutex_);
  bool is_new = remote_tasks_[address].insert(task_id).second;
  lock.unlock();  // the heartbeats of the other tasks must go on
  if (!is_new) fault("Got duplicate taskid, maybe the remote executor service reboot");
}

void Session::remove_remote_task(const std::string& address, uint64_t task_id) {
  std::lock_guard lock(mutex_);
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
  std::erase_if(sessions_, [](const auto& entry) { return entry.second.expired(); });
  if (!sessions_.emplace(session->id, session).second) fault("Get duplicate session uuid");
  return session;
}

std::vector<std::shared_ptr<Session>> SessionManger::live_sessions() {
  std::lock_guard lock(mutex_);
  std::vector<std::shared_ptr<Session>> live;
  for (const auto& [id, weak] : sessions_)
    if (auto session = weak.lock()) live.push_back(std::move(session));
  return live;
}

}  // namespace engine
