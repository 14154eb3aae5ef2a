// Preloaded into a server, it has one allocation fail, be it within a library:
//
//   CREATE FUNCTION fail_allocation(int) RETURNS bool LANGUAGE c AS 'scarce_memory'
//   SELECT fail_allocation(3)    the third one from now on; whether the last such call had one fail

#include "testing/scarce_memory.hpp"

extern "C" {
#include <postgres.h>

#include <fmgr.h>

PG_MODULE_MAGIC;
PG_FUNCTION_INFO_V1(fail_allocation);
Datum fail_allocation(PG_FUNCTION_ARGS) { PG_RETURN_BOOL(until_failure.exchange(PG_GETARG_INT32(0)) <= 0); }
}
