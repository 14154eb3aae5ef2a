#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace engine {

/// The port of the remote executor beside the storage node of this URL. Each node is asked once, on this thread, which
/// waits for the answer until `unwanted` says yes.
int32_t executor_port(const std::string& url, std::function<bool()> unwanted);

}  // namespace engine
