#pragma once
// The collations there are: their names, families and parameters.

#include "collation/ctype_lib.hpp"

namespace collation {

/// The record with this very name, or null. Complete but for `uca_info`.
CHARSET_INFO* find_record(std::string_view name);

}  // namespace collation
