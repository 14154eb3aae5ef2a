#pragma once
// Calls into the host. Its errors don't unwind: they jump to the last place that asked for it. So that engine code is
// never jumped over, every call that may raise one goes through here.

#include <type_traits>

#include "host/host.h"

namespace engine {

/// Runs `call(argument)`. If the host raises an ERROR in it, throws `JumpContext`; the host keeps the error.
void trap(void (*call)(void* argument), void* argument);

/// `call()`, trapped. Whatever is alive in it during a call of the host may be jumped over: no object there may own
/// anything.
template <class Call>
auto host_call(Call call) {
  using Result = decltype(call());
  static_assert(std::is_trivially_destructible_v<Call>, "capture by reference");
  if constexpr (std::is_void_v<Result>) {
    trap([](void* argument) { (*static_cast<Call*>(argument))(); }, &call);
  } else {
    static_assert(std::is_trivially_destructible_v<Result>);
    struct {
      Call& call;
      Result result;
    } frame{call, {}};
    trap(
        [](void* argument) {
          auto& frame_of_call = *static_cast<decltype(frame)*>(argument);
          frame_of_call.result = frame_of_call.call();
        },
        &frame);
    return frame.result;
  }
}

}  // namespace engine
