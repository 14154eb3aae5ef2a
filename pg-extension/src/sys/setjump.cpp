/*
 * Turns the host's jump on an ERROR into a C++ exception. `completes` makes itself the target of
 * the jump for the time of the call, and `HostErrorStacks` restores the previous target however
 * the call ends.
 */
#include "src/sys/setjump.hpp"

#include "error.hpp"

namespace engine {

namespace {

struct HostErrorStacks {
  sigjmp_buf* exceptions = PG_exception_stack;
  ErrorContextCallback* contexts = error_context_stack;

  ~HostErrorStacks() {
    PG_exception_stack = exceptions;
    error_context_stack = contexts;
  }
};

/// False if the host has raised an ERROR.
[[gnu::noinline]] bool completes(void (*call)(void*), void* argument) {
  HostErrorStacks saved;
  sigjmp_buf here;
  // An ERROR arrives here as a value other than 0. `saved` was filled before and hasn't changed
  // since, so it still holds after the jump.
  if (sigsetjmp(here, 0) != 0) return false;
  PG_exception_stack = &here;
  call(argument);
  return true;
}

}  // namespace

void trap(void (*call)(void*), void* argument) {
  if (!completes(call, argument)) throw JumpContext();
}

}  // namespace engine
