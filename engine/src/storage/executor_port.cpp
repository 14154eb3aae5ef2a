#include "storage/executor_port.hpp"

#include <mutex>
#include <unordered_map>

#include "storage/connection.hpp"

namespace engine {

static Async<int32_t> ask_node(std::string url, std::function<bool()> unwanted) {
  StorageConnection node = co_await StorageConnection::open(url, unwanted);
  const std::string query = "select @@vortanex_daemon_port";
  co_return co_await node.query_number(query);
}

int32_t executor_port(const std::string& url, const std::function<void()>& meanwhile) {
  static std::mutex mutex;
  static std::unordered_map<std::string, int32_t> vortanex_daemon_port_cache;
  std::lock_guard lock(mutex);
  auto known = vortanex_daemon_port_cache.find(url);
  if (known != vortanex_daemon_port_cache.end()) return known->second;
  int32_t port = block_on(ask_node(url, [&] {
    meanwhile();
    return false;
  }));
  return vortanex_daemon_port_cache[url] = port;
}

}  // namespace engine
