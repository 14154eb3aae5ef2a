#pragma once
// From a query by names to one whose names are resolved.

#include "host/nodes.h"
#include "host/server.hpp"

namespace host {

/// Throws `Error` for a name that isn't known.
::Query* analyse(const Query& query);

struct Typed {
  Oid type;
  int32 typmod;
};
/// "numeric(10,2)"
Typed parse_type(const std::string& name);

}  // namespace host
