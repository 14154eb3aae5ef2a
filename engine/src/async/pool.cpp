// The threads that run coroutines.
//
// There are none before the first coroutine, and then as many as have been needed at once, up to 64: the host has a
// process for each of its users, and many of them run but one query.
//
// They share one queue. Waking a sleeping thread takes longer than many coroutines run between two waits. So no more
// than two are on their way at once, and one that finds more than it takes has another one follow. And a thread whose
// coroutine hands something over to another one keeps that one in hand, to run it next: most often the first one then
// waits for an answer. Should it go on instead, its next item has the other one queued. So two that talk to each other
// stay on one thread, and two with work for both get two.
//
// The host's thread does the same while it blocks, for a moment. A small query never leaves it.

#include <poll.h>
#include <sched.h>
#include <semaphore.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <span>

#include "async/async.hpp"
#include "async/thread.hpp"
#include "error.hpp"
#include "log.hpp"

namespace engine {

using namespace std::chrono_literals;

namespace {

/// Where a thread of the pool sleeps.
class Semaphore {
 public:
  Semaphore() { sem_init(&semaphore_, 0, 0); }
  void post() { sem_post(&semaphore_); }
  void wait() {
    while (sem_wait(&semaphore_) != 0) {  // interrupted
    }
  }

 private:
  sem_t semaphore_;
};

/// Where a thread that blocks sleeps. Unlike a semaphore, it can be left for a signal.
class Bell {
 public:
  static const Bell& of_this_thread() {
    thread_local const Bell bell;
    return bell;
  }

  void ring() const { eventfd_write(event_, 1); }

  /// False if nobody has rung before `interrupted` says yes.
  bool wait(bool (*interrupted)()) const {
    pollfd rung = {event_, POLLIN, 0};
    sleep({&rung, 1}, nullptr, interrupted);
    return has_rung();
  }

  /// Whether the socket is ready before somebody rings, `interrupted` says yes or the time is over.
  bool wait_for(pollfd socket, std::chrono::nanoseconds time, bool (*interrupted)()) const {
    pollfd both[] = {socket, {event_, POLLIN, 0}};
    timespec limit = {time / 1s, long((time % 1s).count())};
    sleep(both, &limit, interrupted);
    return both[0].revents != 0;
  }

 private:
  Bell() {
    if (event_ < 0) throw std::system_error(errno, std::generic_category(), "no room for a descriptor");
  }
  ~Bell() { close(event_); }

  /// Signals get through only while we sleep: one that came between the question and the sleep would be missed.
  static void sleep(std::span<pollfd> events, const timespec* limit, bool (*interrupted)()) {
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    while (!(interrupted && interrupted()) && ppoll(events.data(), events.size(), limit, &before) < 0) {
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
  }

  bool has_rung() const {
    eventfd_t times;
    return eventfd_read(event_, &times) == 0;
  }

  const int event_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
};

thread_local std::coroutine_handle<> next;

void run(std::coroutine_handle<> coroutine) {
  for (next = coroutine; next;) std::exchange(next, nullptr).resume();
}

thread_local bool runs_others = false;            // once the coroutine that runs here waits
thread_local QueuedCoroutine* in_hand = nullptr;  // what this thread then runs first; nobody else sees it
thread_local bool holds_up_another = false;       // the coroutine that runs here: see `run_inside`

std::coroutine_handle<> take_in_hand() { return std::exchange(in_hand, nullptr)->coroutine; }

}  // namespace

/// A thread that waits for work of its own. Until that can go on, it runs what it has in hand.
class BlockedThread {
 public:
  static thread_local BlockedThread *current,  // whose own work runs on this thread
      *helping;                                // who runs what it has in hand

  void run_until_done(std::coroutine_handle<> coroutine, Interrupt interrupt) {
    interrupted_ = interrupt.pending;
    for (run(coroutine); !coroutine.done(); run(ready_.exchange(nullptr))) {
      help();
      if (std::exchange(woken_here_, false) || bell_.wait(interrupted_)) continue;
      interrupt.give_up.request_stop();
      interrupted_ = nullptr;
      bell_.wait(nullptr);
    }
  }

  void wake(std::coroutine_handle<> ready) {
    ready_ = ready;
    if (helping == this)
      woken_here_ = true;
    else
      bell_.ring();
  }

  /// Whether a coroutine of the pool should go on elsewhere: this thread can go on with its own work, or ought to look
  /// for signals.
  bool has_helped_enough() const { return awake() || std::chrono::steady_clock::now() >= end_of_help_; }

  /// Whether the socket gets ready while this thread has nothing else to do.
  bool wait_for_socket(int socket, short events, std::chrono::nanoseconds time) const {
    bool idle = !in_hand && !holds_up_another && !awake();
    return idle && bell_.wait_for({socket, events, 0}, time, interrupted_);
  }

 private:
  void help();
  bool awake() const { return ready_.load() != nullptr; }

  std::chrono::steady_clock::time_point end_of_help_;
  std::atomic<std::coroutine_handle<>> ready_;
  bool woken_here_ = false;  // by a coroutine on this thread: then nobody rings
  bool (*interrupted_)() = nullptr;
  const Bell& bell_ = Bell::of_this_thread();
};

thread_local BlockedThread *BlockedThread::current = nullptr, *BlockedThread::helping = nullptr;

namespace {

/// Whether a coroutine is queued that no thread is on its way to. It has a cache line to itself: everybody reads it.
alignas(64) std::atomic<bool> crowded = false;

/// A thread that is woken would otherwise take the processor from the one that woke it. That one is often dealing
/// blocks, and then all its workers take turns on one core while the others idle.
void never_preempt() {
  sched_param no_priority{};
  if (sched_getscheduler(0) == SCHED_OTHER) sched_setscheduler(0, SCHED_BATCH, &no_priority);  // a wish
}

/// First in, first out.
class CoroutineQueue {
 public:
  size_t size() const { return size_; }

  void push(QueuedCoroutine& coroutine) {
    (size_ > 0 ? last_->next : first_) = &coroutine;
    last_ = &coroutine;
    size_++;
  }

  std::coroutine_handle<> pop() {
    size_--;
    return std::exchange(first_, first_->next)->coroutine;
  }

 private:
  QueuedCoroutine *first_ = nullptr, *last_ = nullptr;
  size_t size_ = 0;
};

class Pool {
 public:
  static Pool& instance() {
    static Pool& pool = []() -> Pool& {
      static Pool* pool = new Pool;  // never destroyed: its threads run until the process is gone
      pool->start();
      return *pool;
    }();
    return pool;
  }

  /// Needs no memory, unless to start another thread, which isn't a must.
  void add(QueuedCoroutine& ready) {
    std::unique_lock lock(mutex_);
    ready_.push(ready);
    if (!somebody_comes()) send_somebody(lock);
  }

 private:
  /// Whether all that is queued will be taken.
  bool somebody_comes() const { return waking_ == most_waking || ready_.size() <= waking_; }

  void send_somebody(std::unique_lock<std::mutex>& lock) {
    if (!idle_.empty()) return wake_one(lock);
    crowded.store(true, std::memory_order_relaxed);
    grow(lock);
  }

  std::coroutine_handle<> pop() {
    auto coroutine = ready_.pop();
    if (crowded.load(std::memory_order_relaxed) && somebody_comes()) crowded.store(false, std::memory_order_relaxed);
    return coroutine;
  }

  /// For a thread that has been woken or started. If there is more than it takes, another one follows.
  std::coroutine_handle<> arrive(std::unique_lock<std::mutex>& lock) {
    waking_--;
    if (ready_.size() == 0) return nullptr;
    auto coroutine = pop();
    if (!somebody_comes()) send_somebody(lock);
    return coroutine;
  }

  void wake_one(std::unique_lock<std::mutex>& lock) {
    Semaphore* woken = idle_.back();
    idle_.pop_back();
    waking_++;
    lock.unlock();
    woken->post();
  }

  /// With the first thread. If the system has no room for it, this throws, and the next call tries again.
  void start() {
    idle_.reserve(most_threads);
    threads_ = waking_ = 1;
    starting_ = true;
    start_thread([this] { live(); });
  }

  /// Starts one more thread, if there may be more and there is room for it. One at a time: nobody else may take the
  /// room that a thread has found for its first memory, and by the time it lives, there is often nothing left to do.
  void grow(std::unique_lock<std::mutex>& lock) noexcept {
    if (starting_ || threads_ == most_threads) return;
    starting_ = true;
    threads_++;
    waking_++;
    lock.unlock();
    try {
      start_thread([this] { live(); });
    } catch (...) {
      leave();
    }
  }

  void leave() {
    std::unique_lock lock(mutex_);
    starting_ = false;
    threads_--;
    waking_--;
    // What was queued meanwhile has counted on this thread.
    if (somebody_comes()) return;
    if (!idle_.empty()) return wake_one(lock);
    crowded.store(true, std::memory_order_relaxed);
  }

  void live() {
    never_preempt();
    runs_others = true;
    run(take_first());
    for (Semaphore woken;;) run(take(woken));
  }

  std::coroutine_handle<> take_first() {
    std::unique_lock lock(mutex_);
    starting_ = false;
    return arrive(lock);
  }

  std::coroutine_handle<> take(Semaphore& woken) {
    if (in_hand) return take_in_hand();
    std::unique_lock lock(mutex_);
    if (ready_.size() > 0) return pop();
    idle_.push_back(&woken);
    lock.unlock();
    woken.wait();
    lock.lock();
    return arrive(lock);
  }

  static constexpr size_t most_threads = 64, most_waking = 2;

  std::mutex mutex_;
  size_t threads_ = 0;
  bool starting_ = false;  // whether one of them has just been started
  CoroutineQueue ready_;
  std::vector<Semaphore*> idle_;  // of sleeping threads
  size_t waking_ = 0;             // threads that have been woken or started, and haven't looked at the queue yet
};

/// A coroutine that nobody waits for.
struct Detached {
  struct promise_type {
    QueuedCoroutine start{std::coroutine_handle<promise_type>::from_promise(*this)};

    Detached get_return_object() { return {std::coroutine_handle<promise_type>::from_promise(*this)}; }
    std::suspend_always initial_suspend() noexcept { return {}; }
    std::suspend_never final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { std::terminate(); }
  };
  std::coroutine_handle<promise_type> coroutine;
};

Detached run_alone(Async<void> work) {
  try {
    co_await work;
  } catch (...) {
    log_line(Level::Error, "a job ended early: ", std::current_exception());
  }
}

}  // namespace

void BlockedThread::help() {
  current = nullptr;
  helping = this;
  end_of_help_ = std::chrono::steady_clock::now() + 1ms;
  while (in_hand && !has_helped_enough()) run(take_in_hand());
  hurry();
  helping = nullptr;
  current = this;
}

void continue_with(std::coroutine_handle<> coroutine) noexcept { next = coroutine; }

Sleeper::Sleeper(std::coroutine_handle<> coroutine) : coroutine_{coroutine}, home_(BlockedThread::current) {}

void Sleeper::wake(bool can_wait) {
  if (home_)
    home_->wake(coroutine_.coroutine);
  else if (can_wait && runs_others && !in_hand && !crowded.load(std::memory_order_relaxed))
    in_hand = &coroutine_;
  else
    Pool::instance().add(coroutine_);
}

void hurry() {
  if (in_hand) Pool::instance().add(*std::exchange(in_hand, nullptr));
}

bool GiveWay::wanted() noexcept {
  if (BlockedThread::helping && BlockedThread::helping->has_helped_enough()) return true;
  return crowded.load(std::memory_order_relaxed) && !BlockedThread::current;
}

static std::atomic<std::chrono::steady_clock::time_point> blocked_until;

std::chrono::steady_clock::time_point last_blocked() {
  return std::min(blocked_until.load(), std::chrono::steady_clock::now());
}

void run_blocking(std::coroutine_handle<> coroutine, Interrupt interrupt) {
  // Somebody may already block this thread and have the coroutine helped along. He would miss his bell.
  if (runs_others) fault("a coroutine blocks its thread");
  blocked_until = std::chrono::steady_clock::time_point::max();
  BlockedThread thread;
  runs_others = true;
  BlockedThread::current = &thread;
  thread.run_until_done(coroutine, std::move(interrupt));
  BlockedThread::current = nullptr;
  hurry();
  runs_others = false;
  blocked_until = std::chrono::steady_clock::now();
}

bool ready_while_idle(int socket, short events, std::chrono::nanoseconds time) {
  return BlockedThread::helping && BlockedThread::helping->wait_for_socket(socket, events, time);
}

/// Runs a coroutine until it waits, while the one that calls this stands still.
static void run_inside(std::coroutine_handle<> coroutine) {
  auto next_before = std::exchange(next, nullptr);
  auto current_before = std::exchange(BlockedThread::current, nullptr);
  auto held_up_before = std::exchange(holds_up_another, true);
  run(coroutine);
  holds_up_another = held_up_before;
  BlockedThread::current = current_before;
  next = next_before;
}

void let_it_run() {
  if (in_hand) run_inside(take_in_hand());
}

void start(Async<void> work) {
  Pool::instance();  // may fail, and who wakes this work later may not
  run_inside(run_alone(std::move(work)).coroutine);
}

void spawn(Async<void> work) { Pool::instance().add(run_alone(std::move(work)).coroutine.promise().start); }

}  // namespace engine
