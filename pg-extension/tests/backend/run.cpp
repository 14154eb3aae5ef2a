// What backend_test.cpp has the server call.

#include <gtest/gtest.h>

#include "host/host.h"

#pragma GCC visibility push(default)
extern "C" {
PG_FUNCTION_INFO_V1(run_tests);
Datum run_tests(PG_FUNCTION_ARGS);
}
#pragma GCC visibility pop

/// Whether all tests of this library pass.
Datum run_tests(FunctionCallInfo) {
  testing::InitGoogleTest();
  PG_RETURN_BOOL(RUN_ALL_TESTS() == 0);
}
