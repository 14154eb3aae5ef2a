#include "collation/tables.hpp"

// clang-format off
#define TABLE(type, name, offset, count)                                                \
  __asm__(".pushsection .rodata; .balign 64;"                                           \
          ".globl collation_table_" #name "; .hidden collation_table_" #name ";"        \
          "collation_table_" #name ":"                                                  \
          ".incbin \"tables.bin\", " #offset ", " #count " * " SIZE_OF_##type ";"       \
          ".popsection");
// clang-format on
#define SIZE_OF_char "1"
#define SIZE_OF_uint16_t "2"
#define SIZE_OF_uint32_t "4"
#include "collation/tables/tables.inc"
