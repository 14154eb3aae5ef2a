#pragma once

#include <chrono>

#include "async/async.hpp"

namespace engine {

/// Waits until a socket is ready for one of the `events` of poll(2), but not longer than `time`. False if it isn't by
/// then. One coroutine at a time may wait for a socket.
Async<bool> socket_ready(int socket, short events, std::chrono::nanoseconds time);

}  // namespace engine
