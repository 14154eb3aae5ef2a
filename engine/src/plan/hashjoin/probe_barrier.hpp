#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "async/barrier.hpp"

namespace engine {

/// One probe worker's handle on the point where all of them wait for each other. A handle that is dropped without
/// having waited counts as arrived and poisons the barrier. That is logged as an error: its worker has failed.
class ProbeBarrier {
 public:
  static std::vector<std::shared_ptr<ProbeBarrier>> create(size_t participants);

  ProbeBarrier(const ProbeBarrier&) = delete;
  ~ProbeBarrier();

  /// Waits, once, until everybody has arrived. False if the barrier is poisoned.
  Async<bool> wait();
  /// For a worker that stops because nobody wants its rows any more: if it poisons the barrier, that is no error.
  void excuse() { excused_ = true; }

 private:
  struct Inner {
    Barrier barrier;
    std::atomic<size_t> remain = 0;  // for the log
  };
  explicit ProbeBarrier(std::shared_ptr<Inner> inner);

  std::shared_ptr<Inner> inner_;
  Barrier::Guard guard_;
  bool consumed_ = false, excused_ = false;
};

}  // namespace engine
