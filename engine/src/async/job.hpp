#pragma once

#include "async/channel.hpp"

namespace engine {

/// A coroutine that runs beside the one that started it.
///
///   Job<int> job(count_rows(table));
///   int rows = co_await job.result();
///
/// A job that is dropped runs on alone. So its work must own all that it touches: it may outlive a starter that fails.
template <class T = void>
class Job {
 public:
  explicit Job(Async<T> work, void (*begin)(Async<void>) = spawn) {
    Channel<Outcome> channel(1);
    begin(run(std::move(work), std::move(channel.sender)));
    outcome_ = std::move(channel.receiver);
  }

  /// Waits for the result, but not longer than `time` or until `give_up` signals. False if there is none by then.
  Async<bool> ready_within(std::chrono::nanoseconds time, std::stop_token give_up = {}) {
    return outcome_.ready_within(time, std::move(give_up));
  }

  /// Waits until the work has ended and has let go of all that it held. What it has thrown is thrown here. Ask once.
  Async<T> result() {
    std::optional<Outcome> outcome = co_await outcome_.next();
    if (!outcome) fault("the result of a job is gone");
    if (outcome->failure) std::rethrow_exception(outcome->failure);
    co_return outcome->take();
  }

  /// Waits for the same, whatever the result is. If there was no memory to ask, ask again.
  Async<void> ended() { co_await outcome_.next(); }

 private:
  struct Outcome : AsyncResult<T> {
    std::exception_ptr failure;
  };

  static Async<void> run(Async<T> work, Sender<Outcome> starter) {
    Outcome outcome;
    try {
      Async<T> running = std::move(work);  // its arguments go at the end of this block
      if constexpr (std::is_void_v<T>) {
        co_await running;
      } else {
        outcome.return_value(co_await running);
      }
    } catch (...) {
      outcome.failure = std::current_exception();
    }
    starter.try_send(outcome);
  }

  Receiver<Outcome> outcome_;
};

}  // namespace engine
