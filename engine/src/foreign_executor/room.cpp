#include "foreign_executor/room.hpp"

#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <latch>
#include <system_error>
#include <thread>
#include <vector>

namespace engine {

static void fail_if(std::error_code reason, size_t count, const char* things) {
  if (reason) throw std::system_error(reason, "no room for " + std::to_string(count) + " more " + things);
}

void check_room_for_descriptors(size_t count) {
  std::vector<int> descriptors;
  std::error_code reason;
  while (descriptors.size() < count && !reason) {
    if (int descriptor = eventfd(0, EFD_CLOEXEC); descriptor >= 0)
      descriptors.push_back(descriptor);
    else
      reason = {errno, std::generic_category()};
  }
  for (int descriptor : descriptors) close(descriptor);
  fail_if(reason, count, "descriptors");
}

void check_room_for_threads(size_t count) {
  std::vector<pid_t> ids(count);
  std::vector<std::thread> threads;
  threads.reserve(count);
  std::latch all_started(1);
  std::error_code reason;
  try {
    for (pid_t& id : ids)
      threads.emplace_back([&] {
        id = gettid();
        all_started.wait();
      });
  } catch (const std::system_error& error) {
    reason = error.code();
  }
  all_started.count_down();
  for (size_t i = 0; i < threads.size(); i++) {
    threads[i].join();
    // A thread that has been joined still counts against the limit until the system has forgotten its id.
    while (tgkill(getpid(), ids[i], 0) == 0) std::this_thread::yield();
  }
  fail_if(reason, count, "threads");
}

}  // namespace engine
