#pragma once

#include <chrono>
#include <string>

namespace engine {

/// A time for the log, exact and in the largest unit that it fills: "2s", "1.5ms", "250ns".
std::string duration_text(std::chrono::nanoseconds duration);

class Stopwatch {
 public:
  /// The time since the watch was made.
  std::string elapsed_text() const { return duration_text(std::chrono::steady_clock::now() - start_); }

 private:
  std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace engine
