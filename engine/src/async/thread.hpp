#pragma once

#include <signal.h>

#include <thread>

namespace engine {

/// Starts a thread that lives as long as the process. It takes no signals: the host's handlers belong on its own
/// thread.
template <class Work>
void start_thread(Work work) {
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  std::thread(std::move(work)).detach();
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

}  // namespace engine
