#pragma once
// The server's interface for extensions. No file can include it beside <mysql.h>, whose lists have the same names.

#include "host/planner.h"

/// What an extension's `Pg_magic_func` returns a pointer to; it must equal the server's own.
struct Pg_magic_struct {
  int32 len;
  int32 version;
  int32 funcmaxargs;
  int32 indexmaxkeys;
  int32 namedatalen;
  int32 float4byval;
  int32 float8byval;
};
