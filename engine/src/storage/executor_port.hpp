#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace engine {

/// The port of the remote executor beside the storage node of this URL. Each node is asked once, on this thread, which
/// calls `meanwhile` now and then while it waits. What that throws ends the wait.
int32_t executor_port(const std::string& url, const std::function<void()>& meanwhile);

}  // namespace engine
