// The threads that run coroutines.
//
// Waking a sleeping thread takes a few microseconds, and many coroutines run for less between two waits. So a thread
// that is busy with such short turns keeps what they make ready for itself: two coroutines that talk to each other
// share a thread. After a long turn it is worth a thread of its own. Where a short turn was expected and a long one
// came, or one that blocks, a lookout hands on what waits behind it. It looks every 50 microseconds as long as
// something is queued with any thread.

#include <semaphore.h>

#include <array>
#include <atomic>
#include <memory>
#include <mutex>

#include "async/async.hpp"
#include "async/queue.hpp"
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
    while (sem_wait(&semaphore_) != 0) {  // interrupted by a signal of the host
    }
  }

 private:
  sem_t semaphore_;
};

struct Worker {
  std::mutex mutex;
  Queue<std::coroutine_handle<>> queue;
  size_t turns = 0;         // how often the worker has asked for something to do
  size_t turns_before = 0;  // the same when the lookout came by last
  uint64_t turn_began = 0;  // in cycles of the processor
  uint64_t last_turn = 0;   // how many cycles it took
  Semaphore work;
};

thread_local std::coroutine_handle<> next;
thread_local Worker* this_worker = nullptr;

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

class Pool {
 public:
  static Pool& instance() {
    static Pool& pool = []() -> Pool& {
      Pool* pool = new Pool;  // never destroyed: its threads run until the process is gone
      pool->start();
      return *pool;
    }();
    return pool;
  }

  void add(std::coroutine_handle<> ready) {
    Worker* worker = this_worker;
    if (worker && worker->last_turn < short_turn && now() - worker->turn_began < short_turn) {
      {
        std::lock_guard lock(worker->mutex);
        worker->queue.push(ready);
      }
      if (!looking_.load(std::memory_order_relaxed) && !looking_.exchange(true)) look_out_.post();
    } else {
      std::unique_lock lock(mutex_);
      shared_.push(ready);
      wake_one(lock);
    }
  }

 private:
  static constexpr uint64_t short_turn = 10'000;
  static uint64_t now() { return __builtin_ia32_rdtsc(); }

  void start() {
    idle_.reserve(workers_.size());
    for (Worker& worker : workers_) start_thread([this, &worker] { work(worker); });
    start_thread([this] { look_out(); });
  }

  void work(Worker& self) {
    this_worker = &self;
    for (;;) {
      auto task = take(self);
      self.turn_began = now();
      run(task);
      self.last_turn = now() - self.turn_began;
    }
  }

  std::coroutine_handle<> take(Worker& self) {
    {
      std::lock_guard lock(self.mutex);
      // Now and then the others' tasks come first, so that a busy queue of our own can't shut them out.
      if (++self.turns % 64 != 0 && !self.queue.empty()) return self.queue.pop();
    }
    std::unique_lock lock(mutex_);
    while (shared_.empty()) {
      {
        std::lock_guard own(self.mutex);
        if (!self.queue.empty()) return self.queue.pop();
      }
      idle_.push_back(&self);
      lock.unlock();
      self.work.wait();
      lock.lock();
      waking_ = false;
    }
    auto task = shared_.pop();
    wake_one(lock);
    return task;
  }

  /// Wakes a worker for what is left in the shared queue. It will wake the next one if there is more still.
  void wake_one(std::unique_lock<std::mutex>& lock) {
    if (shared_.empty() || waking_ || idle_.empty()) return;
    waking_ = true;
    Worker* worker = idle_.back();
    idle_.pop_back();
    lock.unlock();
    worker->work.post();
  }

  void look_out() {
    for (;;) {
      look_out_.wait();
      do {
        std::this_thread::sleep_for(std::chrono::microseconds(50));
        looking_ = false;  // before the look at the queues: who queues something after it calls again
      } while (hand_on() && !looking_.exchange(true));
    }
  }

  /// Shares out what waits behind a task that has run since the last look. True if anything else is still queued.
  bool hand_on() {
    bool left = false;
    for (Worker& worker : workers_) {
      Queue<std::coroutine_handle<>> late;
      {
        std::lock_guard lock(worker.mutex);
        if (worker.turns == worker.turns_before) std::swap(late, worker.queue);
        worker.turns_before = worker.turns;
        left |= !worker.queue.empty();
      }
      if (late.empty()) continue;
      std::unique_lock lock(mutex_);
      while (!late.empty()) shared_.push(late.pop());
      wake_one(lock);
    }
    return left;
  }

  std::array<Worker, 64> workers_;

  std::mutex mutex_;
  Queue<std::coroutine_handle<>> shared_;
  std::vector<Worker*> idle_;
  bool waking_ = false;  // a worker has been woken and hasn't looked at the shared queue yet

  std::atomic<bool> looking_ = false;
  Semaphore look_out_;
};

/// A coroutine that nobody waits for.
struct Job {
  struct promise_type {
    Job get_return_object() { return {std::coroutine_handle<promise_type>::from_promise(*this)}; }
    std::suspend_always initial_suspend() noexcept { return {}; }
    std::suspend_never final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { std::terminate(); }
  };
  std::coroutine_handle<> coroutine;
};

Job run_alone(Async<void> work) {
  try {
    co_await work;
  } catch (...) {
    log_line(Level::Error, "a job ended early: ", decorate_error(std::current_exception()));
  }
}

}  // namespace

void continue_with(std::coroutine_handle<> coroutine) noexcept { next = coroutine; }

Sleeper::Sleeper(std::coroutine_handle<> coroutine) : coroutine_(coroutine), home_(this_blocked) {}

void Sleeper::wake() const {
  if (home_)
    home_->wake(coroutine_);
  else
    Pool::instance().add(coroutine_);
}

void run_blocking(std::coroutine_handle<> coroutine) {
  BlockedThread thread;
  auto blocked_before = std::exchange(this_blocked, &thread);
  auto worker_before = std::exchange(this_worker, nullptr);  // this thread's queue would wait with it
  auto next_before = std::exchange(next, nullptr);
  thread.run_until_done(coroutine);
  next = next_before;
  this_worker = worker_before;
  this_blocked = blocked_before;
}

void spawn(Async<void> work) { Pool::instance().add(run_alone(std::move(work)).coroutine); }

}  // namespace engine
