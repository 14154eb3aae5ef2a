/*
 * Finds out whether a limit leaves room by taking the whole count at once, then giving everything
 * back, and only then throwing the error that stopped it. Descriptors are made as eventfds.
 * Threads are really started and held at a latch, so that all of them exist at the same time.
 */
#include "foreign_executor/room.hpp"

#include <pthread.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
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
  // Making stacks is what takes time with threads, so these get theirs in one piece.
  constexpr size_t stack = 8 << 20;
  const size_t bytes = count * stack;
  // Only address space is claimed here; pages come when a thread touches them.
  void* stacks = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  std::error_code reason;
  if (stacks == MAP_FAILED) reason = {errno, std::generic_category()};

  struct Thread {
    pthread_t handle;
    pid_t id;
    std::latch* all_started;
  };
  // Without it, early threads could end before the last one starts, and the limit would never be
  // tested.
  std::latch all_started(1);
  std::vector<Thread> threads;
  // Each thread keeps a pointer to its element, so the vector must not reallocate.
  threads.reserve(count);
  while (!reason && threads.size() < count) {
    Thread& thread = threads.emplace_back(Thread{{}, 0, &all_started});
    auto work = [](void* thread) -> void* {
      static_cast<Thread*>(thread)->id = gettid();
      static_cast<Thread*>(thread)->all_started->wait();
      return nullptr;
    };
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    // The element is already in the vector, hence the - 1: the third thread gets the bytes from 16
    // to 24 MiB.
    pthread_attr_setstack(&attributes, static_cast<char*>(stacks) + (threads.size() - 1) * stack, stack);
    reason = {pthread_create(&thread.handle, &attributes, work, &thread), std::generic_category()};
    pthread_attr_destroy(&attributes);
    // No thread came of this one, so it must not be joined.
    if (reason) threads.pop_back();
  }
  // Needed after a failure too, or the joins below would wait forever.
  all_started.count_down();
  for (Thread& thread : threads) {
    pthread_join(thread.handle, nullptr);
    // A thread that has been joined still counts against the limit until the system has forgotten its id.
    while (tgkill(getpid(), thread.id, 0) == 0) std::this_thread::yield();
  }
  // Only after the joins, as the threads run on this memory.
  if (stacks != MAP_FAILED) munmap(stacks, bytes);
  fail_if(reason, count, "threads");
}

}  // namespace engine
