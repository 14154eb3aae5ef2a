#pragma once
// Coroutines on the engine's threads.
//
//   Async<int> rows(Input& input);          a function that may wait without blocking its thread
//   int n = co_await rows(input);           waits for it
//   Job<int> job(rows(input));              runs it beside the caller, who asks for its result later (job.hpp)
//   spawn(work());                          runs it on its own
//   start(work());                          the same, from here and now until it first waits
//   int n = block_on(rows(input));          waits for it on a thread that may block: the host's
//
// The pool starts up to 64 threads as coroutines need them, and none before, because the host forks after it has loaded
// us.
//
// Two faults of g++ 12.2 to keep clear of:
// - A condition that waits, as in `if (co_await f())`, in a function without a variable of its own: nothing of the
//   function runs, and who awaits it waits forever. Write `bool done = co_await f();` or
//   `while (auto item = co_await f())`. A test looks for these.
// - An aggregate that owns memory, built by braces inside a `co_await` expression, as in `co_await f({.name = text})`:
//   it is destroyed twice. Give the type a constructor, or name the object first. So are the captures of a lambda
//   and the object that a `?:` makes there.

#include <chrono>
#include <coroutine>
#include <exception>
#include <optional>
#include <stop_token>
#include <utility>

namespace engine {

/// Has this thread go on with `next` once the coroutine that it runs has suspended. Coroutines never call each other
/// directly, so a loop of a million of them needs no deeper stack than one.
void continue_with(std::coroutine_handle<> next) noexcept;

/// A coroutine that waits for a thread of the pool. This link of their queue lies in the coroutine's own frame:
/// destructors wake coroutines, and so that must not need any memory.
struct QueuedCoroutine {
  std::coroutine_handle<> coroutine;
  QueuedCoroutine* next = nullptr;
};

/// A suspended coroutine and where it goes on: on the pool, or on the thread that blocks for its result.
class Sleeper {
 public:
  explicit Sleeper(std::coroutine_handle<> coroutine);
  Sleeper(const Sleeper&) = delete;
  /// Once awake, the coroutine may destroy this. If it `can_wait` until the one that wakes it waits itself, no other
  /// thread may be needed.
  void wake(bool can_wait = false);

 private:
  QueuedCoroutine coroutine_;
  class BlockedThread* home_;
};

/// What ends the wait of a thread that blocks: `pending` is asked whenever a signal has come, and once it says yes,
/// `give_up` signals. The work has to watch for that.
struct Interrupt {
  bool (*pending)() = nullptr;
  std::stop_source give_up{std::nostopstate};
};

template <class T>
struct AsyncResult {
  std::optional<T> value;
  void return_value(T result) { value.emplace(std::move(result)); }
  T take() { return std::move(*value); }
};
template <>
struct AsyncResult<void> {
  void return_void() {}
  void take() {}
};

/// The future result of a coroutine. It starts when somebody awaits it, and it must then run to its end.
template <class T = void>
class [[nodiscard]] Async {
 public:
  struct promise_type : AsyncResult<T> {
    std::coroutine_handle<> waiter;
    std::exception_ptr failure;

    struct End {
      bool await_ready() noexcept { return false; }
      void await_suspend(std::coroutine_handle<promise_type> ended) noexcept { continue_with(ended.promise().waiter); }
      void await_resume() noexcept {}
    };

    Async get_return_object() { return Async(std::coroutine_handle<promise_type>::from_promise(*this)); }
    std::suspend_always initial_suspend() noexcept { return {}; }
    End final_suspend() noexcept { return {}; }
    void unhandled_exception() noexcept { failure = std::current_exception(); }
  };

  Async(Async&& other) noexcept : coroutine_(std::exchange(other.coroutine_, nullptr)) {}
  Async& operator=(Async&& other) noexcept {
    std::swap(coroutine_, other.coroutine_);
    return *this;
  }
  ~Async() {
    if (coroutine_) coroutine_.destroy();
  }

  bool await_ready() noexcept { return false; }
  void await_suspend(std::coroutine_handle<> waiter) noexcept {
    coroutine_.promise().waiter = waiter;
    continue_with(coroutine_);
  }
  T await_resume() {
    if (coroutine_.promise().failure) std::rethrow_exception(std::move(coroutine_.promise().failure));
    return coroutine_.promise().take();
  }

 private:
  template <class U>
  friend U block_on(Async<U> work, Interrupt interrupt);

  explicit Async(std::coroutine_handle<promise_type> coroutine) : coroutine_(coroutine) {}

  std::coroutine_handle<promise_type> coroutine_;
};

/// Runs `work` on the pool; nobody waits for it. A failure that it lets out is logged.
void spawn(Async<void> work);
/// The same, but it begins here and now. For work that soon waits.
void start(Async<void> work);

/// Runs the coroutine that the caller has just woken until it waits. For who wakes many, none of which has much to do.
void let_it_run();

/// For a coroutine that goes on after it has woken another one: that one then gets a thread of its own.
void hurry();

/// `co_await GiveWay()` goes to the end of the queue if coroutines wait there and no thread is left for them. Every
/// use of a channel does so, so only long work without one has to.
class GiveWay {
 public:
  static bool wanted() noexcept;
  bool await_ready() const noexcept { return !wanted(); }
  void await_suspend(std::coroutine_handle<> coroutine) { sleeper_.emplace(coroutine).wake(); }
  void await_resume() const noexcept {}

 private:
  std::optional<Sleeper> sleeper_;
};

/// Runs a coroutine on this thread, which sleeps whenever the coroutine waits, until it has ended.
void run_blocking(std::coroutine_handle<> coroutine, Interrupt interrupt);

/// When a thread last blocked for a result; now, if one does. Between queries, the host's thread doesn't.
std::chrono::steady_clock::time_point last_blocked();

/// Whether a socket becomes ready for one of the events of poll(2) within `time`, and before this thread has anything
/// else to do. Only a thread that blocks waits for that.
bool ready_while_idle(int socket, short events, std::chrono::nanoseconds time);

/// Runs `work` on this thread and waits for its result. Not for coroutines.
template <class T>
T block_on(Async<T> work, Interrupt interrupt = {}) {
  run_blocking(work.coroutine_, std::move(interrupt));
  return work.await_resume();
}

Async<void> sleep_for(std::chrono::nanoseconds duration);

}  // namespace engine
