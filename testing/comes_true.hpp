#pragma once

#include <chrono>
#include <thread>

/// Waits until the condition is true, for half a minute at most. False if it never was.
template <class Condition>
bool comes_true(Condition condition) {
  using namespace std::chrono_literals;
  for (auto end = std::chrono::steady_clock::now() + 30s; !condition(); std::this_thread::sleep_for(20ms))
    if (std::chrono::steady_clock::now() > end) return false;
  return true;
}
