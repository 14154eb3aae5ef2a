/*
 * Counts workers in and out under one mutex and ends a round when the count falls to zero. Waiters
 * watch the number of rounds, not the count, since new workers may attach before they wake.
 */
#include "async/barrier.hpp"

#include "error.hpp"

namespace engine {

void Barrier::check() const {
  if (poisoned_) throw Error::internal("Barrier was poisoned");
}

/// May release the lock.
void Barrier::detach(std::unique_lock<std::mutex>& lock) {
  if (--count_ > 0) return;
  rounds_++;
  everybody_left_.notify_all(lock);
}

Barrier::Guard Barrier::attach() {
  std::lock_guard lock(mutex_);
  check();
  return {this, count_++};
}

Async<void> Barrier::Guard::detach_and_wait() {
  // Emptied first, so that the guard's destructor doesn't poison the barrier.
  Barrier& barrier = *std::exchange(barrier_, nullptr);
  std::unique_lock lock(barrier.mutex_);
  uint64_t round = barrier.rounds_;
  barrier.detach(lock);
  if (!lock) lock.lock();
  while (barrier.rounds_ == round) co_await barrier.everybody_left_.wait(lock);
  barrier.check();
}

Barrier::Guard::~Guard() {
  if (!barrier_) return;
  std::unique_lock lock(barrier_->mutex_);
  // Set before detaching, so that those whom it wakes find it.
  barrier_->poisoned_ = true;
  barrier_->detach(lock);
}

}  // namespace engine
