/*
 * Lets coroutines wait for sockets. One thread sits in epoll for the watched sockets; for an event
 * it finds the watch by its number, sets `changed_` and notifies its condvar, and the coroutine
 * that wakes resets the flag. One mutex guards the map and the flags of the watches, and also
 * serves as the mutex of their condvars.
 */
#include "async/socket.hpp"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <unordered_map>

#include "async/thread.hpp"

namespace engine {

/// The thread that wakes who watches a socket.
class SocketEvents {
 public:
  static SocketEvents& instance() {
    static SocketEvents& events = *new SocketEvents;  // never destroyed, like the pool
    return events;
  }

  std::mutex mutex;

  void add(SocketWatch& watch, short events) {
    std::lock_guard lock(mutex);
    watch.number_ = ++made_;
    watches_[watch.number_] = &watch;
    // Both calls number the events alike.
    epoll_event event{uint32_t(events) | EPOLLET, {.u64 = watch.number_}};
    // Edge-triggered, a readiness is reported once and not by each epoll_wait. Adding a socket
    // also reports what it is ready for already, which the first wait relies on.
    if (epoll_ctl(epoll_, EPOLL_CTL_ADD, watch.socket_, &event) == 0) return;
    // A watch whose constructor throws gets no destructor call, so its entry must go here.
    watches_.erase(watch.number_);
    throw std::system_error(errno, std::generic_category(), "epoll_ctl");
  }

  // Once this returns, `run` finds no entry and can't reach the watch any more.
  void remove(SocketWatch& watch) {
    std::lock_guard lock(mutex);
    epoll_ctl(epoll_, EPOLL_CTL_DEL, watch.socket_, nullptr);
    watches_.erase(watch.number_);
  }

 private:
  SocketEvents() {
    if (epoll_ < 0) throw std::system_error(errno, std::generic_category(), "epoll_create1");
    try {
      start_thread([this] { run(); });
    } catch (...) {
      close(epoll_);  // the next watch begins anew
      throw;
    }
  }

  void run() {
    for (;;) {
      epoll_event events[64];
      // An interrupted call returns -1, which skips the loop below and waits again.
      int count = epoll_wait(epoll_, events, 64, -1);
      for (int i = 0; i < count; i++) {
        // Taken anew for each event, since `notify_all` releases it.
        std::unique_lock lock(mutex);
        auto watch = watches_.find(events[i].data.u64);
        if (watch == watches_.end()) continue;  // gave up a moment ago
        watch->second->changed_ = true;
        watch->second->woken_.notify_all(lock);
      }
    }
  }

  const int epoll_ = epoll_create1(EPOLL_CLOEXEC);
  // By numbers of their own: an event may come when its socket is closed, and another one has the descriptor.
  std::unordered_map<uint64_t, SocketWatch*> watches_;
  uint64_t made_ = 0;
};

SocketWatch::SocketWatch(int socket, short events) : socket_(socket) { SocketEvents::instance().add(*this, events); }

SocketWatch::~SocketWatch() { SocketEvents::instance().remove(*this); }

Async<void> SocketWatch::changed() {
  std::unique_lock lock(SocketEvents::instance().mutex);
  while (!changed_) co_await woken_.wait(lock);
  // Reset under the mutex, so an event that comes later counts for the next wait.
  changed_ = false;
}

Async<bool> SocketWatch::ready_within(std::chrono::nanoseconds time, std::stop_token give_up) {
  std::mutex& mutex = SocketEvents::instance().mutex;
  Alarm alarm(std::chrono::steady_clock::now() + time, mutex, woken_);
  // If a stop was already requested, this runs `WakeAll` at once, which takes the mutex; so it
  // must be made before the lock. At the end the lock goes first, because the destructor waits for
  // a callback that is still running elsewhere.
  std::stop_callback wake(give_up, WakeAll{mutex, woken_});
  std::unique_lock lock(mutex);
  while (!changed_ && !alarm.rung() && !give_up.stop_requested()) co_await woken_.wait(lock);
  // A change counts even if the time has run out as well.
  co_return std::exchange(changed_, false);
}

void notice_silence(int socket) {
  const int keep_alive = 1;
  setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &keep_alive, sizeof keep_alive);
  // The first two are in seconds, the last in milliseconds: probes begin after 30 s of silence and
  // follow every 10 s, and 60 s without an answer end the connection.
  for (auto [option, value] : {std::pair(TCP_KEEPIDLE, 30), {TCP_KEEPINTVL, 10}, {TCP_USER_TIMEOUT, 60'000}})
    setsockopt(socket, IPPROTO_TCP, option, &value, sizeof value);
}

Async<bool> socket_ready(int socket, short events, std::chrono::nanoseconds time) {
  // A blocked host thread with nothing else to do polls the socket itself, which saves waking
  // others. False may also mean that there is no such thread or that its bell rang, so a watch
  // takes over.
  if (ready_while_idle(socket, events, time)) co_return true;
  SocketWatch watch(socket, events);
  co_return co_await watch.ready_within(time);
}

}  // namespace engine
