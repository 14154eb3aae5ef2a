#pragma once

#include <functional>

#include "async/job.hpp"

namespace engine {

/// The port of the remote executor beside the storage node of a URL. Each node is asked once, in the background.
class ExecutorPort {
 public:
  explicit ExecutorPort(std::string url);
  ~ExecutorPort() { unwanted_.request_stop(); }

  /// Waits for the answer, and calls `meanwhile` now and then. What that throws ends the wait.
  int32_t get(const std::function<void()>& meanwhile);

 private:
  std::string url_;
  std::optional<int32_t> port_;  // once it is known
  std::stop_source unwanted_;
  std::optional<Job<int32_t>> answer_;
};

}  // namespace engine
