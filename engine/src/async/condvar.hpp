#pragma once

#include <chrono>
#include <mutex>

#include "async/async.hpp"

namespace engine {

/// Lets coroutines wait until something that a mutex guards has changed. Their threads don't block.
///
///   std::unique_lock lock(mutex);
///   while (!ready) co_await changed.wait(lock);
///
/// Never hold the lock across any other `co_await`: a coroutine may go on on another thread.
class Condvar {
 public:
  class Wait {
   public:
    Wait(Condvar& condvar, std::unique_lock<std::mutex>& lock) : condvar_(condvar), lock_(lock) {}

    bool await_ready() { return false; }
    void await_suspend(std::coroutine_handle<> coroutine) {
      sleeper_.emplace(coroutine);
      condvar_.add(*this);
      // Once the mutex is free, this coroutine may already run elsewhere: nothing of it may be touched any more.
      mutex_ = lock_.release();
      std::mutex* mutex = mutex_;
      mutex->unlock();
    }
    void await_resume() { lock_ = std::unique_lock(*mutex_); }

   private:
    friend Condvar;
    Condvar& condvar_;
    std::unique_lock<std::mutex>& lock_;
    std::mutex* mutex_ = nullptr;
    std::optional<Sleeper> sleeper_;
    Wait* next_ = nullptr;
  };

  Wait wait(std::unique_lock<std::mutex>& lock) { return {*this, lock}; }
  /// Whether somebody waits at this moment. To be asked under the mutex.
  bool awaited() const { return first_; }

  /// Both release the lock and then wake who waits at this moment, the longest waiting first. `notify_one` is for who
  /// is likely to wait next; it says whether there was somebody.
  bool notify_one(std::unique_lock<std::mutex>& lock);
  void notify_all(std::unique_lock<std::mutex>& lock);

 private:
  void add(Wait& wait);

  Wait* first_ = nullptr;
  Wait* last_ = nullptr;
};

/// Has all who wait look again at what they wait for.
struct WakeAll {
  std::mutex& mutex;
  Condvar& waiters;
  void operator()() const {
    std::unique_lock lock(mutex);
    waiters.notify_all(lock);
  }
};

/// Notifies everybody who waits on `condvar` when its time has come. Make it before you take the lock.
class Alarm {
 public:
  using Time = std::chrono::steady_clock::time_point;

  Alarm(Time time, std::mutex& mutex, Condvar& condvar);
  ~Alarm();
  Alarm(const Alarm&) = delete;

  bool rung() const { return std::chrono::steady_clock::now() >= time_; }

 private:
  friend class Clock;
  Time time_;
  std::mutex& mutex_;
  Condvar& condvar_;
};

}  // namespace engine
