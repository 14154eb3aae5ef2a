/*
 * Hands messages to the host's ereport, which doesn't return for ERROR or above.
 */
#include "cshim/execution/report.h"

#include "host/host.h"

void pgx_ereport(int level, int code, const char* message, const char* file, int lineno, int colno) {
  // The text is passed as an argument, so percent signs in it stay as they are.
  ereport(level, (errcode(code), errmsg("%s", message), errcontext("%s:%d:%d", file, lineno, colno)));
}
