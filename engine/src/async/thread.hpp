#pragma once

#include <signal.h>

#include <system_error>
#include <thread>

namespace engine {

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
    std::thread(std::move(work)).detach();
  } catch (const std::system_error& error) {
    throw std::system_error(error.code(), "could not start a thread");
  }
}

}  // namespace engine
