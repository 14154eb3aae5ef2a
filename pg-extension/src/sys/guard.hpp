#pragma once
// The way out of the module: no exception may reach the host.

#include <source_location>
#include <type_traits>

namespace engine {

/// Keeps what is being handled, for `raise_failure`.
void keep_failure(std::source_location exported);
/// Raises the ERROR of the host that belongs to it. This jumps, so it is never called while an exception is handled.
[[noreturn]] void raise_failure();

/// The body of an exported function. A failure in it is an ERROR for the host.
template <class Body>
auto guarded(Body body, std::source_location exported = std::source_location::current()) {
  static_assert(std::is_trivially_destructible_v<Body>, "capture by reference");
  try {
    return body();
  } catch (...) {
    keep_failure(exported);
  }
  raise_failure();
}

}  // namespace engine
