#include "async/socket.hpp"

#include <sys/epoll.h>
#include <unistd.h>

#include <cstring>
#include <unordered_map>

#include "async/condvar.hpp"
#include "async/thread.hpp"
#include "error.hpp"

namespace engine {

namespace {

/// The thread that watches sockets.
class SocketWatch {
 public:
  static SocketWatch& instance() {
    static SocketWatch& watch = *new SocketWatch;  // never destroyed, like the pool
    return watch;
  }

  Async<bool> ready(int socket, uint32_t events, std::chrono::nanoseconds time) {
    Waiter waiter;
    Alarm alarm(std::chrono::steady_clock::now() + time, mutex_, waiter.woken);
    std::unique_lock lock(mutex_);
    epoll_event event{events | EPOLLONESHOT, {.fd = socket}};
    if (epoll_ctl(epoll_, EPOLL_CTL_ADD, socket, &event) != 0)
      throw Error::internal(std::string("epoll_ctl: ") + strerror(errno));
    waiters_[socket] = &waiter;
    while (!waiter.ready && !alarm.rung()) co_await waiter.woken.wait(lock);
    epoll_ctl(epoll_, EPOLL_CTL_DEL, socket, nullptr);
    waiters_.erase(socket);
    co_return waiter.ready;
  }

 private:
  struct Waiter {
    Condvar woken;
    bool ready = false;
  };

  SocketWatch() {
    if (epoll_ < 0) throw Error::internal(std::string("epoll_create1: ") + strerror(errno));
    try {
      start_thread([this] { run(); });
    } catch (...) {
      close(epoll_);  // the next wait begins anew
      throw;
    }
  }

  void run() {
    for (;;) {
      epoll_event events[64];
      int count = epoll_wait(epoll_, events, 64, -1);
      for (int i = 0; i < count; i++) {
        std::unique_lock lock(mutex_);
        auto waiter = waiters_.find(events[i].data.fd);
        if (waiter == waiters_.end()) continue;  // gave up a moment ago
        waiter->second->ready = true;
        waiter->second->woken.notify_all(lock);
      }
    }
  }

  const int epoll_ = epoll_create1(EPOLL_CLOEXEC);
  std::mutex mutex_;
  std::unordered_map<int, Waiter*> waiters_;  // by socket
};

}  // namespace

Async<bool> socket_ready(int socket, short events, std::chrono::nanoseconds time) {
  return SocketWatch::instance().ready(socket, uint32_t(events), time);  // both calls number the events alike
}

}  // namespace engine
