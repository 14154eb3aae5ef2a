#pragma once
// What a family of collations has to do, and the five families.

#include "collation/ctype_lib.hpp"

namespace collation {

/// Functions behind those of the same names in ctype_lib.hpp.
struct CollationHandlerTable {
  const MY_UCA_INFO* (*init)(const CHARSET_INFO&);  // makes the weights; null for families without
  int (*strnncollsp)(const CHARSET_INFO&, std::string_view a, std::string_view b);
  size_t (*strnxfrm)(const CHARSET_INFO&, uint8_t* key, size_t capacity, uint32_t num_codepoints, std::string_view text,
                     uint32_t flags);
  size_t (*strnxfrmlen)(const CHARSET_INFO&, size_t length);
  void (*append_equality_key)(const CHARSET_INFO&, std::string_view text, std::string& key);
};

extern const CollationHandlerTable my_collation_utf8mb4_general_ci_handler;  // general.cpp
extern const CollationHandlerTable my_collation_utf8mb4_bin_handler;         // binary.cpp
extern const CollationHandlerTable my_collation_utf8mb4_0900_bin_handler;
extern const CollationHandlerTable my_collation_uca_900_handler;  // uca.cpp: the weights of Unicode 9.0.0
extern const CollationHandlerTable my_collation_any_uca_handler;  // those of older versions

/// The key length of families that don't know better.
size_t my_strnxfrmlen_simple(const CHARSET_INFO& collation, size_t length);

/// Under collations that ignore trailing spaces, a text that ended compares like one that goes on with spaces:
/// negative if `rest` is less than spaces. Only bytes are looked at.
inline int compare_with_spaces(std::string_view rest) {
  for (uint8_t byte : rest) {
    if (byte != ' ') return byte < ' ' ? -1 : 1;
  }
  return 0;
}

}  // namespace collation
