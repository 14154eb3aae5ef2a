// Preloaded into a server, it has one allocation fail, be it within a library:
//
//   CREATE FUNCTION fail_allocation(int) RETURNS bool LANGUAGE c AS '.../scarce_memory'
//   SELECT fail_allocation(3)    the third one from now on; whether the last such call had one fail

#include <cerrno>
#include <utility>

extern "C" {
#include <postgres.h>

#include <fmgr.h>
}

static int until_failure;

static bool fails() {
  if (until_failure <= 0 || --until_failure > 0) return false;
  errno = ENOMEM;
  return true;
}

extern "C" {
PG_MODULE_MAGIC;
PG_FUNCTION_INFO_V1(fail_allocation);
Datum fail_allocation(PG_FUNCTION_ARGS) { PG_RETURN_BOOL(std::exchange(until_failure, PG_GETARG_INT32(0)) == 0); }

void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* memory, size_t size);
void* malloc(size_t size) { return fails() ? nullptr : __libc_malloc(size); }
void* calloc(size_t count, size_t size) { return fails() ? nullptr : __libc_calloc(count, size); }
void* realloc(void* memory, size_t size) { return fails() ? nullptr : __libc_realloc(memory, size); }
}
