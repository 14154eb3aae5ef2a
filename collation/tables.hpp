#pragma once
// The generated tables: read-only data of the program file, so all processes share one copy.
// collation/tools/make_tables.py makes them and says what they hold.

#include <cstdint>

namespace collation::tables {

#define TABLE(type, name, offset, count) \
  extern const type name[count] __asm__("collation_table_" #name) __attribute__((visibility("hidden")));
#include "collation/tables/tables.inc"
#undef TABLE

}  // namespace collation::tables
