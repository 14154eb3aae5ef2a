#pragma once

#include <mutex>

#include "error.hpp"

namespace engine {

/// Data behind a mutex. A fault may leave it half changed; from then on nobody gets at it any more.
///
///   int rows = entry.with([](Entry& entry) { return entry.rows; });
template <class T>
class Poisonable {
 public:
  template <class... Args>
  explicit Poisonable(Args&&... args) : value_(std::forward<Args>(args)...) {}

  template <class F>
  decltype(auto) with(F use) {
    std::lock_guard lock(mutex_);
    if (poisoned_) fault("PoisonError { .. }");
    try {
      return use(value_);
    } catch (const Error&) {
      throw;
    } catch (...) {
      poisoned_ = true;
      throw;
    }
  }

 private:
  std::mutex mutex_;
  bool poisoned_ = false;
  T value_;
};

}  // namespace engine
