#pragma once
// Where the server's ERRORs become C++ exceptions.

#include "host/server.hpp"

namespace host {

void protect(void (*body)(void* argument), void* argument);

/// Calls `body` and throws `Error` for an ERROR in it. The ERROR jumps: nothing that it passes may own anything.
template <typename Body>
void protect(Body&& body) {
  protect([](void* argument) { (*static_cast<std::remove_reference_t<Body>*>(argument))(); }, &body);
}

}  // namespace host
