/*
 * Keeps waiting coroutines in a linked list whose nodes are the awaited objects themselves, and
 * wakes them after the caller's lock is released. One background thread sleeps until the earliest
 * alarm is due and then notifies that alarm's condvar. The list is guarded by the mutex that
 * callers pass in, the alarms by the clock's own.
 */
#include "async/condvar.hpp"

#include <condition_variable>
#include <map>

#include "async/thread.hpp"

namespace engine {

void Condvar::add(Wait& wait) {
  (first_ ? last_->next_ : first_) = &wait;
  // An emptied list leaves `last_` stale, so `first_` alone tells whether there is a predecessor.
  last_ = &wait;
}

bool Condvar::notify_one(std::unique_lock<std::mutex>& lock) {
  Wait* wait = first_;
  if (wait) first_ = wait->next_;
  lock.unlock();
  if (wait) wait->sleeper_->wake(true);
  return wait;
}

void Condvar::notify_all(std::unique_lock<std::mutex>& lock) {
  // Whoever waits again after the unlock joins a new list, so this loop doesn't wake him twice.
  Wait* wait = std::exchange(first_, nullptr);
  lock.unlock();
  while (wait) {
    Wait* next = wait->next_;  // once awake, the waiter is gone
    wait->sleeper_->wake();
    wait = next;
  }
}

/// The thread that rings the alarms.
class Clock {
 public:
  static Clock& instance() {
    static Clock& clock = *new Clock;  // never destroyed, like the pool
    return clock;
  }

  void add(Alarm& alarm) {
    std::lock_guard lock(mutex_);
    alarms_.emplace(alarm.time_, &alarm);
    // If the thread sleeps until second 5, an alarm for second 3 wakes it and one for second 8
    // doesn't. Before its first round `wakes_at_` is the clock's epoch: nobody is notified, but
    // `run` reads the map before it sleeps.
    if (alarm.time_ < wakes_at_) sooner_.notify_one();
  }

  // Alarms may share a time, so the address decides. One that has rung is no longer found.
  void remove(Alarm& alarm) {
    std::lock_guard lock(mutex_);
    auto [first, last] = alarms_.equal_range(alarm.time_);
    for (; first != last; ++first)
      if (first->second == &alarm) return void(alarms_.erase(first));
  }

 private:
  Clock() {
    start_thread([this] { run(); });
  }

  void run() {
    std::unique_lock lock(mutex_);
    for (;;) {
      wakes_at_ = alarms_.empty() ? Alarm::Time::max() : alarms_.begin()->first;
      if (wakes_at_ > std::chrono::steady_clock::now()) {
        sooner_.wait_until(lock, wakes_at_);
      } else {
        Alarm& alarm = *alarms_.extract(alarms_.begin()).mapped();
        // The clock's mutex is taken first, then the alarm's. Whoever made or destroyed an alarm
        // while holding its mutex could deadlock here.
        std::unique_lock waiters(alarm.mutex_);
        alarm.condvar_.notify_all(waiters);
      }
    }
  }

  std::mutex mutex_;
  std::condition_variable sooner_;
  std::multimap<Alarm::Time, Alarm*> alarms_;
  Alarm::Time wakes_at_;  // most alarms are gone before their time, so the thread is not woken for each of them
};

Alarm::Alarm(Time time, std::mutex& mutex, Condvar& condvar) : time_(time), mutex_(mutex), condvar_(condvar) {
  Clock::instance().add(*this);
}

Alarm::~Alarm() { Clock::instance().remove(*this); }

Async<void> sleep_for(std::chrono::nanoseconds duration) {
  std::mutex mutex;
  Condvar woken;
  Alarm alarm(std::chrono::steady_clock::now() + duration, mutex, woken);
  // Declared last, so it is released before the alarm is removed.
  std::unique_lock lock(mutex);
  while (!alarm.rung()) co_await woken.wait(lock);
}

}  // namespace engine
