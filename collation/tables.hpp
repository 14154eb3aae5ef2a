#pragma once
// The generated tables: read-only data of the program file, so all processes share one copy.
// collation/tools/make_tables.py makes them and says what they hold.

#include <array>
#include <cstdint>

namespace collation::tables {

/// A character that is composed of up to four others.
struct Decomposition {
  char32_t code;
  std::array<char32_t, 4> parts;
};

struct CombiningMark {
  char32_t code;
  uint32_t combining_class;
};

#define TABLE(type, name, count, start, size) \
  extern const type name[count] __asm__("collation_table_" #name) __attribute__((visibility("hidden")));
#include "collation/tables/tables.inc"
#undef TABLE

}  // namespace collation::tables
