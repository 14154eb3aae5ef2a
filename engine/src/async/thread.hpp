#pragma once

#include <signal.h>

#include <memory>
#include <system_error>
#include <thread>

namespace engine {

/// What a thread needs before its first work. The allocator takes 2 to 4 MiB of addresses, and jemalloc crashes if it
/// finds no room for them. A library that was loaded late, as we are, gets its thread-locals when a thread first uses
/// them, and the process ends if there is no memory. So who starts a thread keeps room for all that until it has begun.
class FirstMemory {
 public:
  FirstMemory();
  void claim();

 private:
  std::unique_ptr<void, void (*)(void*)> room_;
};

/// Starts a thread that nobody waits for. It takes no signals: the host's handlers belong on its own thread.
template <class Work>
void start_thread(Work work) {
  struct NoSignals {
    sigset_t all, before;
    NoSignals() {
      sigfillset(&all);
      pthread_sigmask(SIG_SETMASK, &all, &before);
    }
    ~NoSignals() { pthread_sigmask(SIG_SETMASK, &before, nullptr); }
  } no_signals;  // the new thread inherits this; ours gets its own back even if there can't be another thread
  try {
    std::thread([memory = FirstMemory(), work = std::move(work)]() mutable {
      memory.claim();
      work();
    }).detach();
  } catch (const std::system_error& error) {
    throw std::system_error(error.code(), "could not start a thread");
  }
}

}  // namespace engine
