// The engine's threads in a process of the server, which has loaded the module late.

#include <gtest/gtest.h>
#include <malloc.h>
#include <poll.h>
#include <sys/timerfd.h>

#include <fstream>
#include <latch>
#include <thread>

#include "async/socket.hpp"
#include "column/buffer.hpp"
#include "engine/tests/fixtures/child.hpp"
#include "engine/tests/fixtures/resource_limit.hpp"
#include "plan/project.hpp"
#include "runtime.hpp"
#include "testing/comes_true.hpp"

using namespace engine;
using namespace std::chrono_literals;

TEST(Threads, WakeSomebodyForTheFirstTimeWithoutMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers need more addresses than any limit leaves";
#endif
  int status = status_of_child([] {
    block_on([]() -> Async<void> { co_return; }());  // this thread isn't new to it
    mallopt(M_ARENA_MAX, 1);                         // else each thread has memory of its own in reserve
    int timer = timerfd_create(CLOCK_MONOTONIC, 0);
    itimerspec soon = {{}, {1, 0}};
    timerfd_settime(timer, 0, &soon, nullptr);
    SocketWatch watch(timer, POLLIN);
    Async<void> rings = watch.changed();
    std::this_thread::sleep_for(500ms);  // by then the thread that watches sockets lives
    ResourceLimit no_more(RLIMIT_AS, 0);
    void* volatile taken = nullptr;  // or the compiler would leave it out
    for (size_t size = 1 << 20; size >= 8; size -= taken ? 0 : size > 2048 ? size / 2 : 8) taken = malloc(size);
    block_on(std::move(rings));
  });
  EXPECT_EQ(status, 0);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they keep what is freed

/// What the process's status says in a line, in MiB.
static size_t megabytes(const std::string& wanted) {
  std::ifstream lines("/proc/self/status");
  std::string name;
  size_t kilobytes = 0;
  while (lines >> name && name != wanted) continue;
  lines >> kilobytes;
  return kilobytes >> 10;
}
static size_t memory_held() { return megabytes("VmRSS:"); }

/// So many MiB, as the blocks of a query have them.
static std::vector<Buffer> fill_buffers(size_t size) {
  constexpr size_t buffer_size = 128 << 10;
  std::vector<Buffer> buffers;
  for (size_t i = 0; i < 8 * size; i++) std::memset(buffers.emplace_back(buffer_size).data(), 1, buffer_size);
  return buffers;
}

TEST(Memory, ThatAThreadHasFreedServesTheOthersUntilNobodyNeedsIt) {
  EngineRT& runtime = EngineRT::get_instance();
  size_t before = memory_held(), with_all = 0;
  constexpr int count = 10;
  std::latch all_done(count);
  std::mutex turn;
  std::vector<std::jthread> threads;
  for (int i = 0; i < count; i++)
    threads.emplace_back([&] {
      std::unique_lock lock(turn);
      auto buffers = fill_buffers(50);
      std::string last(100'000, 'x');  // lies behind them in the thread's heap
      buffers.clear();
      with_all = memory_held();
      lock.unlock();
      all_done.arrive_and_wait();
    });
  threads.clear();
  EXPECT_LT(with_all, before + 100);

  Task task;
  task.plan = std::make_unique<Projection>();
  uint64_t id = runtime.spawn_task(std::move(task), std::make_shared<PlanConfig>(), std::make_shared<Session>("one"));
  runtime.task_end(id);
  EXPECT_TRUE(comes_true([&] { return memory_held() < before + 20; }));
}

TEST(Memory, ThatIsFreeServesAnyAllocationBeforeThatFails) {
  constexpr size_t size = 100'000'000;
  for (auto allocate : {+[] { std::string text(size, 'x'); }, +[] { Buffer buffer(size); }}) {
    int status = status_of_child([&] {
      EngineRT::get_instance();
      fill_buffers(200);
      ResourceLimit no_more(RLIMIT_AS, megabytes("VmSize:") << 20);
      allocate();
    });
    EXPECT_EQ(status, 0);
  }
}

#endif
