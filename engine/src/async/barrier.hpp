#pragma once

#include "async/condvar.hpp"

namespace engine {

/// Where workers wait until each of them has done its share. They join one by one, at any time; when the last one has
/// left, all go on and the barrier can be used again. A worker that goes without waiting has failed: its share is
/// missing, so the barrier is poisoned, and the others learn it instead of waiting forever.
class Barrier {
 public:
  class Guard {
   public:
    const uint32_t position;  // how many were attached before

    Guard(Guard&& other) noexcept : position(other.position), barrier_(std::exchange(other.barrier_, nullptr)) {}
    ~Guard();

    /// Fails if the barrier was poisoned.
    Async<void> detach_and_wait();

   private:
    friend Barrier;
    Guard(Barrier* barrier, uint32_t position) : position(position), barrier_(barrier) {}

    Barrier* barrier_;
  };

  /// Fails if the barrier was poisoned.
  Guard attach();

 private:
  void check() const;
  void detach(std::unique_lock<std::mutex>& lock);

  std::mutex mutex_;
  Condvar everybody_left_;
  uint32_t count_ = 0;   // attached now
  uint64_t rounds_ = 0;  // how often everybody has left
  bool poisoned_ = false;
};

}  // namespace engine
