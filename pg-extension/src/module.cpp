// What the host calls when it loads the module. It forks afterwards: nothing here may start a thread.

#include "cshim/plugin.h"
#include "datadir.hpp"
#include "exports.h"
#include "log.hpp"
#include "src/sys/guard.hpp"

using namespace engine;

const Pg_magic_struct* Pg_magic_func() {
  static constexpr Pg_magic_struct magic = {
      sizeof(Pg_magic_struct), 1100, FUNC_MAX_ARGS, INDEX_MAX_KEYS, NAMEDATALEN, 1, 1};
  return &magic;
}

void _PG_init() {
  guarded([] { log_enabled(); });  // reads the log's settings from the environment
  PG_init_body();
}

bool set_datadir(const char* path) {
  return guarded([&] { return set_engine_datadir(path); });
}
