// What the host calls when it loads the module. It forks afterwards: nothing here may start a thread.

#include "cshim/plugin.h"
#include "datadir.hpp"
#include "error.hpp"
#include "exports.h"
#include "log.hpp"
#include "scalar/function_register.hpp"
#include "src/sys/guard.hpp"
#include "storage/client_library.hpp"

using namespace engine;

#pragma GCC visibility push(default)
extern "C" {
PG_MODULE_MAGIC;
}
#pragma GCC visibility pop

void _PG_init() {
  guarded([] {
    log_enabled();  // reads the log's settings from the environment
    start_client_library();
    make_function_tables();
    // The first one reads the debug information of all libraries. That can take 0.2 s and 30 MB.
    Backtrace::capture().text();
  });
  PG_init_body();
}

bool set_datadir(const char* path) {
  return guarded([&] { return set_engine_datadir(path); });
}
