/*
 * Asks a storage node for a port number and remembers it by URL until the process ends. The
 * constructor starts the query unless the answer is known; `get` blocks for it and calls
 * `meanwhile` after each 50 ms without one.
 */
#include "storage/executor_port.hpp"

#include <unordered_map>

#include "storage/connection.hpp"

namespace engine {

using namespace std::chrono_literals;

namespace {

std::mutex mutex;
std::unordered_map<std::string, int32_t> vortanex_daemon_port_cache;

Async<int32_t> ask_node(std::string url, std::stop_token unwanted) {
  StorageConnection node = co_await StorageConnection::open(url, unwanted);
  const std::string query = "select @@vortanex_daemon_port";
  co_return co_await node.query_number(query);
}

}  // namespace

ExecutorPort::ExecutorPort(std::string url) : url_(std::move(url)) {
  std::lock_guard lock(mutex);
  if (auto known = vortanex_daemon_port_cache.find(url_); known != vortanex_daemon_port_cache.end())
    port_ = known->second;
  else
    answer_.emplace(ask_node(url_, unwanted_.get_token()));
}

int32_t ExecutorPort::get(const std::function<void()>& meanwhile) {
  if (port_) return *port_;
  while (!block_on(answer_->ready_within(50ms))) meanwhile();
  port_ = block_on(answer_->result());
  // Locked only after the wait, so other URLs aren't held up. Two objects may ask the same node at
  // once; the later answer stays.
  std::lock_guard lock(mutex);
  return vortanex_daemon_port_cache[url_] = *port_;
}

}  // namespace engine
