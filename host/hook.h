#pragma once

/// Puts a function on one of the server's hooks, behind those that are there.
template <auto function, class... Args>
void put_on(void (*&hook)(Args...)) {
  static void (*previous)(Args...);
  previous = hook;
  hook = [](Args... args) {
    if (previous) previous(args...);
    function(args...);
  };
}
