#include "foreign_executor/connection_pool.hpp"

#include <unordered_map>
#include <vector>

namespace engine {

namespace {

struct IdleClients {
  std::mutex mutex;
  std::unordered_map<std::string, std::vector<ForeignExecutorClient>> by_address;
};

IdleClients& idle() {
  static IdleClients& clients = *new IdleClients;  // never destroyed: workers use it until the process is gone
  return clients;
}

}  // namespace

std::optional<ForeignExecutorClient> get_cached_connection(const std::string& address) {
  std::lock_guard lock(idle().mutex);
  auto entry = idle().by_address.find(address);
  if (entry == idle().by_address.end() || entry->second.empty()) return std::nullopt;
  ForeignExecutorClient client = std::move(entry->second.back());
  entry->second.pop_back();
  return client;
}

Async<ForeignExecutorClient> get_connection(const std::string& address, GiveUp give_up) {
  if (auto client = get_cached_connection(address)) co_return std::move(*client);
  co_return co_await ForeignExecutorClient::connect(address, std::move(give_up));
}

void put_connection(const std::string& address, ForeignExecutorClient client) {
  std::lock_guard lock(idle().mutex);
  idle().by_address[address].push_back(std::move(client));
}

}  // namespace engine
