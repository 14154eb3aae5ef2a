#pragma once

#include <memory>
#include <vector>

#include "async/condvar.hpp"

namespace engine {

/// One probe worker's handle on the point where all of them wait for each other. A handle that is dropped without
/// having waited counts as arrived and poisons the barrier: its worker has failed.
class ProbeBarrier {
 public:
  static std::vector<std::shared_ptr<ProbeBarrier>> create(size_t participants);

  ProbeBarrier(const ProbeBarrier&) = delete;
  ~ProbeBarrier();

  /// Waits, once, until everybody has arrived. False if the barrier is poisoned; some may then still be on their way.
  Async<bool> wait();

 private:
  struct Inner {
    std::mutex mutex;
    Condvar complete;
    size_t remain = 0;
    bool poisoned = false;
  };
  explicit ProbeBarrier(std::shared_ptr<Inner> inner) : inner_(std::move(inner)) {}

  std::shared_ptr<Inner> inner_;
  bool consumed_ = false;
};

}  // namespace engine
