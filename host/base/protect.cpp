/*
 * Runs a callback under a jump target of its own and turns an ERROR that lands there into a C++
 * exception; the handler, context stack and memory context found on entry are put back on return
 * and on throw.
 */
#include "host/base/protect.hpp"

#include "host/base.h"

namespace host {
namespace {

struct Saved {
  sigjmp_buf* exception_stack = PG_exception_stack;
  ErrorContextCallback* context_stack = error_context_stack;
  MemoryContext memory = CurrentMemoryContext;

  ~Saved() {
    PG_exception_stack = exception_stack;
    error_context_stack = context_stack;
    CurrentMemoryContext = memory;
  }
};

std::string sqlstate_text(int code) {
  std::string text;
  // Five characters of six bits each, lowest bits first: 132 is 4 + (2 << 6) and gives "42000".
  for (int i = 0; i < 5; i++) text += static_cast<char>((code >> 6 * i & 0x3f) + '0');
  return text;
}

Error take_error() {
  const ErrorData* data = CopyErrorData();
  auto text = [](const char* field) { return std::string(field ? field : ""); };
  Error error(sqlstate_text(data->sqlerrcode), text(data->message));
  error.detail = text(data->detail);
  error.context = text(data->context);
  FlushErrorState();
  return error;
}

}  // namespace

void protect(void (*body)(void*), void* argument) {
  Saved saved;
  sigjmp_buf here;
  if (sigsetjmp(here, 0) == 0) {
    PG_exception_stack = &here;
    body(argument);
    return;
  }
  // The ERROR may arrive in another memory context, and CopyErrorData allocates in the current
  // one.
  CurrentMemoryContext = saved.memory;
  throw take_error();
}

}  // namespace host
