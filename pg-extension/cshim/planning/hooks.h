#pragma once

#include "cshim/variables.h"

/// Puts a provider of paths on one of the planner's hooks. Whoever was there before is called first, and the provider
/// only while the master switch is on.
template <auto provider, class... Args>
void install_hook(void (*&hook)(Args...)) {
  static void (*previous)(Args...);
  previous = hook;
  hook = [](Args... args) {
    if (previous) previous(args...);
    if (enable_custom_planner) provider(args...);
  };
}
