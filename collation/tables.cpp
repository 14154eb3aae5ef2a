#include "collation/tables.hpp"

// The assembler takes the tables in as they are: the compiler would read as many numbers for seconds.
// clang-format off
#define TABLE(type, name, count, start, size)                                      \
  static_assert(sizeof collation::tables::name == size);                           \
  __asm__(".pushsection .rodata; .balign 64;"                                      \
          ".globl collation_table_" #name "; .hidden collation_table_" #name ";"   \
          "collation_table_" #name ": .incbin \"tables.bin\", " #start ", " #size  \
          "; .popsection");
// clang-format on
#include "collation/tables/tables.inc"
