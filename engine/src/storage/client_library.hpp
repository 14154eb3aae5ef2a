#pragma once

namespace engine {

/// Starts the client library of the storage nodes; false if it can't. That takes a while, as it loads others. So
/// whoever forks does it before, and else the first connection does.
bool start_client_library();

}  // namespace engine
