// The threads that run coroutines.
//
// There are none before the first coroutine, and then as many as have been needed at once, up to 64: the host has a
// process for each of its users, and many of them run but one query.
//
// They share one queue. Waking a sleeping thread takes longer than many coroutines run between two waits, so no more
// threads are on their way than coroutines are queued. Two that talk to each other mostly stay on one thread: it takes
// up the second before another thread is awake.

#include <immintrin.h>
#include <sched.h>
#include <semaphore.h>
#include <sys/mman.h>

#include <atomic>
#include <future>
#include <mutex>

#include "async/async.hpp"
#include "async/thread.hpp"
#include "error.hpp"
#include "log.hpp"

namespace engine {

namespace {

class Semaphore {
 public:
  Semaphore() { sem_init(&semaphore_, 0, 0); }
  void post() { sem_post(&semaphore_); }
  void wait() {
    if (posted_soon()) return;
    while (sem_wait(&semaphore_) != 0) {  // interrupted by a signal of the host
    }
  }

 private:
  /// Going to sleep and being woken costs both sides more than light work on a block. So a few threads at a time keep
  /// looking for about that long.
  bool posted_soon() {
    constexpr int most_spinning = 2;
    constexpr std::chrono::microseconds patience(20);
    static std::atomic<int> spinning = 0;
    bool posted = false;
    if (spinning++ < most_spinning)
      for (auto end = std::chrono::steady_clock::now() + patience; !posted && std::chrono::steady_clock::now() < end;) {
        _mm_pause();
        posted = sem_trywait(&semaphore_) == 0;
      }
    spinning--;
    return posted;
  }

  sem_t semaphore_;
};

thread_local std::coroutine_handle<> next;

void run(std::coroutine_handle<> coroutine) {
  for (next = coroutine; next;) std::exchange(next, nullptr).resume();
}

}  // namespace

class BlockedThread {
 public:
  void run_until_done(std::coroutine_handle<> coroutine) {
    for (run(coroutine); !coroutine.done(); run(ready_)) woken_.wait();
  }

  void wake(std::coroutine_handle<> ready) {
    ready_ = ready;
    woken_.post();
  }

 private:
  std::coroutine_handle<> ready_;
  Semaphore woken_;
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
    Semaphore* woken = idle_.back();
    idle_.pop_back();
    waking_++;
    lock.unlock();
    woken->post();
  }

 private:
  /// With the first thread. If the system has no room for it, this throws, and the next call tries again.
  void start() {
    idle_.reserve(most_threads);
    std::promise<bool> has_memory;
    threads_ = waking_ = 1;
    start_thread([&] { live(&has_memory); });
    if (!has_memory.get_future().get())
      throw std::system_error(std::make_error_code(std::errc::not_enough_memory), "could not start a thread");
  }

  /// Starts one more thread, if there may be more and there is room for it.
  void grow(std::unique_lock<std::mutex>& lock) noexcept {
    std::shared_lock room(room_for_threads, std::try_to_lock);
    if (threads_ == most_threads || !room) return;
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
    std::lock_guard lock(mutex_);
    threads_--;
    waking_--;
  }

  void live(std::promise<bool>* says_whether_it_has_memory) {
    never_preempt();
    static std::mutex claiming;  // one after the other, so that none takes the room that another has found
    std::unique_lock claim(claiming);
    bool has_memory = claim_first_memory();
    claim.unlock();
    if (says_whether_it_has_memory) says_whether_it_has_memory->set_value(has_memory);
    if (!has_memory) return leave();
    std::unique_lock lock(mutex_);
    waking_--;
    lock.unlock();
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

void run_blocking(std::coroutine_handle<> coroutine) {
  BlockedThread thread;
  auto blocked_before = std::exchange(this_blocked, &thread);
  auto next_before = std::exchange(next, nullptr);
  thread.run_until_done(coroutine);
  next = next_before;
  this_blocked = blocked_before;
}

void resume_here(std::coroutine_handle<> coroutine) {
  auto blocked_before = std::exchange(this_blocked, nullptr);
  run(coroutine);
  this_blocked = blocked_before;
}

void spawn_here(Async<void> work) { resume_here(run_alone(std::move(work)).coroutine); }

void spawn(Async<void> work) { Pool::instance().add(run_alone(std::move(work)).coroutine.promise().start); }

}  // namespace engine
