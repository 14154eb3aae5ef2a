// The engine's threads in a process of the server, which has loaded the module late.

#include <gtest/gtest.h>
#include <malloc.h>
#include <poll.h>
#include <sys/timerfd.h>

#include <latch>
#include <thread>

#include "async/socket.hpp"
#include "engine/tests/fixtures/child.hpp"
#include "engine/tests/fixtures/resource_limit.hpp"
#include "runtime.hpp"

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

TEST(Threads, ShareAFewHeaps) {
  int status = status_of_child([] {
    EngineRT::get_instance();
    constexpr int threads = 30;
    std::latch allocated(threads + 1), counted(1);
    for (int i = 0; i < threads; i++)
      std::thread([&] {
        void* volatile memory = malloc(1);
        allocated.arrive_and_wait();
        counted.wait();
        free(memory);
      }).detach();
    allocated.arrive_and_wait();
    char* report;
    size_t size;
    FILE* out = open_memstream(&report, &size);
    malloc_info(0, out);
    fclose(out);
    const std::string_view heap = "<heap nr=\"";
    int last = atoi(report + std::string_view(report, size).rfind(heap) + heap.size());
    if (last >= 12) _exit(1);
  });
  EXPECT_EQ(status, 0);
}
