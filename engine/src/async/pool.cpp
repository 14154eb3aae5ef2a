// The threads that run coroutines.
//
// There are none before the first coroutine, and then as many as have been needed at once, up to 64: the host has a
// process for each of its users, and many of them run but one query.
//
// They share one queue. Waking a sleeping thread takes longer than many coroutines run between two waits, so no more
// threads are on their way than coroutines are queued. Two that talk to each other mostly stay on one thread: it takes
// up the second before another thread is awake.

#include <immintrin.h>
#include <poll.h>
#include <sched.h>
#include <semaphore.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <mutex>

#include "async/async.hpp"
#include "async/thread.hpp"
#include "error.hpp"
#include "log.hpp"

namespace engine {

namespace {

/// Going to sleep and being woken costs both sides more than light work on a block. So a few threads at a time keep
/// looking for about that long.
template <class Woken>
bool happens_soon(Woken woken) {
  constexpr int most_spinning = 2;
  constexpr std::chrono::microseconds patience(20);
  static std::atomic<int> spinning = 0;
  bool happened = false;
  if (spinning++ < most_spinning)
    for (auto end = std::chrono::steady_clock::now() + patience; !happened && std::chrono::steady_clock::now() < end;) {
      _mm_pause();
      happened = woken();
    }
  spinning--;
  return happened;
}

/// Where a thread of the pool sleeps.
class Semaphore {
 public:
  Semaphore() { sem_init(&semaphore_, 0, 0); }
  void post() { sem_post(&semaphore_); }
  void wait() {
    if (happens_soon([this] { return sem_trywait(&semaphore_) == 0; })) return;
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
    if (happens_soon([this] { return has_rung(); })) return true;
    // Signals get through only while we sleep: one that came between the question and the sleep would be missed.
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    pollfd rung = {event_, POLLIN, 0};
    while (!(interrupted && interrupted()) && ppoll(&rung, 1, nullptr, &before) <= 0) {
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return has_rung();
  }

 private:
  Bell() {
    if (event_ < 0) throw std::system_error(errno, std::generic_category(), "no room for a descriptor");
  }
  ~Bell() { close(event_); }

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

}  // namespace

class BlockedThread {
 public:
  void run_until_done(std::coroutine_handle<> coroutine, Interrupt interrupt) {
    for (run(coroutine); !coroutine.done(); run(ready_)) {
      if (bell_.wait(interrupt.pending)) continue;
      interrupt.give_up.request_stop();
      bell_.wait(interrupt.pending = nullptr);
    }
  }

  void wake(std::coroutine_handle<> ready) {
    ready_ = ready;
    bell_.ring();
  }

 private:
  std::atomic<std::coroutine_handle<>> ready_;
  const Bell& bell_ = Bell::of_this_thread();
};

namespace {

thread_local BlockedThread* this_blocked = nullptr;

/// Whether a coroutine is queued that no thread is on its way to. It has a cache line to itself: everybody reads it.
alignas(64) std::atomic<bool> crowded = false;

/// A thread that is woken would otherwise take the processor from the one that woke it. That one is often dealing
/// blocks, and then all its workers take turns on one core while the others idle.
void never_preempt() {
  sched_param no_priority{};
  if (sched_getscheduler(0) == SCHED_OTHER) sched_setscheduler(0, SCHED_BATCH, &no_priority);  // a wish
}

/// Has the allocator set this thread up. Its memory for that takes 2 to 4 MiB of addresses, and jemalloc crashes if it
/// finds no room for them. So this looks first, and returns false if there is too little.
bool claim_first_memory() {
  constexpr size_t ample = 8 << 20;
  void* room = mmap(nullptr, ample, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (room == MAP_FAILED) return false;
  munmap(room, ample);
  void* volatile first = std::malloc(1);  // or the compiler would leave it out
  std::free(first);
  return true;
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
    if (waking_ >= ready_.size()) return;
    if (idle_.empty()) {
      crowded.store(true, std::memory_order_relaxed);
      return grow(lock);
    }
    wake_one(lock);
  }

 private:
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
    std::promise<bool> has_memory;
    threads_ = waking_ = 1;
    starting_ = true;
    start_thread([&] { live(&has_memory); });
    if (!has_memory.get_future().get())
      throw std::system_error(std::make_error_code(std::errc::not_enough_memory), "could not start a thread");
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
      start_thread([this] { live(nullptr); });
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
    if (ready_.size() > waking_ && !idle_.empty()) wake_one(lock);
  }

  void live(std::promise<bool>* says_whether_it_has_memory) {
    never_preempt();
    bool has_memory = claim_first_memory();
    if (!has_memory) leave();  // first: who hears that there is no thread may start another at once
    if (says_whether_it_has_memory) says_whether_it_has_memory->set_value(has_memory);
    if (!has_memory) return;
    {
      std::unique_lock lock(mutex_);
      starting_ = false;
      waking_--;
      if (ready_.size() > waking_ + 1) grow(lock);
    }
    for (Semaphore woken;;) run(take(woken));
  }

  std::coroutine_handle<> take(Semaphore& woken) {
    std::unique_lock lock(mutex_);
    while (ready_.size() == 0) {
      idle_.push_back(&woken);
      lock.unlock();
      woken.wait();
      lock.lock();
      waking_--;
    }
    if (ready_.size() <= waking_ + 1 && crowded.load(std::memory_order_relaxed))
      crowded.store(false, std::memory_order_relaxed);
    return ready_.pop();
  }

  static constexpr size_t most_threads = 64;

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

void continue_with(std::coroutine_handle<> coroutine) noexcept { next = coroutine; }

Sleeper::Sleeper(std::coroutine_handle<> coroutine) : coroutine_{coroutine}, home_(this_blocked) {}

void Sleeper::wake() {
  if (home_)
    home_->wake(coroutine_.coroutine);
  else
    Pool::instance().add(coroutine_);
}

bool GiveWay::await_ready() const noexcept { return !crowded.load(std::memory_order_relaxed) || this_blocked; }

void run_blocking(std::coroutine_handle<> coroutine, Interrupt interrupt) {
  BlockedThread thread;
  auto blocked_before = std::exchange(this_blocked, &thread);
  auto next_before = std::exchange(next, nullptr);
  thread.run_until_done(coroutine, std::move(interrupt));
  next = next_before;
  this_blocked = blocked_before;
}

void spawn(Async<void> work) { Pool::instance().add(run_alone(std::move(work)).coroutine.promise().start); }

}  // namespace engine
