#pragma once

#include <gtest/gtest.h>

#include "error.hpp"
#include "host/host.h"
#include "src/sys/setjump.hpp"

/// A test that makes values and nodes of the server. Each has memory of its own, as a statement has.
class Backend : public testing::Test {
 protected:
  Backend() {
    memory_ = AllocSetContextCreate(CurrentMemoryContext, "test", ALLOCSET_DEFAULT_SIZES);
    before_ = MemoryContextSwitchTo(memory_);
  }
  ~Backend() {
    MemoryContextSwitchTo(before_);
    MemoryContextDelete(memory_);
  }

 private:
  MemoryContext before_, memory_;
};

/// The ERROR that a call ends with, "22003 too big" with " @" and its context if it has one; or "none".
template <class Call>
std::string error_of(Call call) {
  MemoryContext context = CurrentMemoryContext;
  try {
    engine::host_call(call);
    return "none";
  } catch (const engine::JumpContext&) {
  }
  MemoryContextSwitchTo(context);
  const ErrorData* error = CopyErrorData();
  FlushErrorState();
  std::string text = std::string(unpack_sql_state(error->sqlerrcode)) + " " + error->message;
  return error->context ? text + " @" + error->context : text;
}
