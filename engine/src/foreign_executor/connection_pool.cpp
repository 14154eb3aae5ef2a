/*
 * Keeps idle clients and counts free turns for each address, in one table for the whole process
 * under one mutex. Users take a client, call it without the lock and put it back. Entries are
 * never erased, so a reference to one stays valid while others are added.
 */
#include "foreign_executor/connection_pool.hpp"

#include <unordered_map>
#include <vector>

namespace engine {

namespace {

struct Executor {
  std::vector<ForeignExecutorClient> idle;
  size_t free_turns = 4;
  Condvar turn_ended;
};

struct Executors {
  std::mutex mutex;
  std::unordered_map<std::string, Executor> by_address;
};

Executors& executors() {
  static Executors& executors = *new Executors;  // never destroyed: workers use it until the process is gone
  return executors;
}

}  // namespace

// An idle client's connection may have broken meanwhile; its next call then makes a new one.
std::optional<ForeignExecutorClient> get_cached_connection(const std::string& address) {
  std::lock_guard lock(executors().mutex);
  auto entry = executors().by_address.find(address);
  if (entry == executors().by_address.end() || entry->second.idle.empty()) return std::nullopt;
  ForeignExecutorClient client = std::move(entry->second.idle.back());
  entry->second.idle.pop_back();
  return client;
}

Async<ForeignExecutorClient> get_connection(const std::string& address, GiveUp give_up) {
  if (auto client = get_cached_connection(address)) co_return std::move(*client);
  co_return co_await ForeignExecutorClient::connect(address, std::move(give_up));
}

void put_connection(const std::string& address, ForeignExecutorClient client) {
  std::lock_guard lock(executors().mutex);
  executors().by_address[address].idle.push_back(std::move(client));
}

Async<Turn> take_turn(const std::string& address, GiveUp give_up) {
  std::mutex& mutex = executors().mutex;
  std::unique_lock lock(mutex);
  Executor& executor = executors().by_address[address];
  lock.unlock();
  for (;;) {
    // The alarm ends the wait after 50 ms, so that `give_up` is asked even if no turn ends.
    Alarm alarm(std::chrono::steady_clock::now() + std::chrono::milliseconds(50), mutex, executor.turn_ended);
    std::unique_lock lock(mutex);
    if (executor.free_turns > 0) {
      executor.free_turns--;
      break;
    }
    // Once the alarm has rung, nobody may be left to wake us.
    if (!alarm.rung()) co_await executor.turn_ended.wait(lock);
    lock.unlock();
    if (give_up()) throw GivenUp();
  }
  // A `shared_ptr` calls its deleter even for a null pointer, when the last copy goes.
  co_return Turn(nullptr, [&executor](void*) {
    std::unique_lock lock(executors().mutex);
    executor.free_turns++;
    executor.turn_ended.notify_one(lock);
  });
}

}  // namespace engine
