#pragma once
// The collations' decoder of UTF-8. What it rejects ends a text for most of them.

#include <cstdint>
#include <string>

namespace collation {

/// Decodes the character at `s`. Returns its length, 0 for an ill-formed sequence, -101 when nothing is left,
/// or -102, -103, -104 when the first byte announces more bytes than are left.
inline int mb_wc(char32_t& code, const uint8_t* s, const uint8_t* end) {
  // One branch for each length, and another one for all errors: the next character can be read before this one is done.
  auto follows = [&](int i) { return (s[i] & 0xC0) == 0x80; };
  if (s >= end) return -101;
  const uint8_t first = s[0];
  if (first < 0x80) {
    code = first;
    return 1;
  }
  if (first < 0xC2) return 0;
  if (first < 0xE0) {
    if (end - s < 2) return -102;
    code = (first & 0x1F) << 6 | (s[1] & 0x3F);
    if (!follows(1)) [[unlikely]]
      return 0;
    return 2;
  }
  if (first < 0xF0) {
    if (end - s < 3) return -103;
    code = (first & 0x0F) << 12 | (s[1] & 0x3F) << 6 | (s[2] & 0x3F);
    bool surrogate = code - 0xD800 < 0x800;
    if (!(follows(1) & follows(2) & (code >= 0x800) & !surrogate)) [[unlikely]]
      return 0;
    return 3;
  }
  if (end - s < 4) return -104;
  code = (first & 0x07) << 18 | (s[1] & 0x3F) << 12 | (s[2] & 0x3F) << 6 | (s[3] & 0x3F);
  bool in_range = first < 0xF8 && code - 0x10000 < 0x100000;
  if (!(follows(1) & follows(2) & follows(3) & in_range)) [[unlikely]]
    return 0;
  return 4;
}

/// The character that ends at `end`, where well-formed text lies before it.
inline char32_t character_before(const uint8_t* end) {
  const uint8_t* s = end - 1;
  while ((*s & 0xC0) == 0x80) s--;
  char32_t code = 0;
  mb_wc(code, s, end);
  return code;
}

inline void append_utf8(std::string& text, char32_t code) {
  if (code < 0x80) {
    text += char(code);
  } else if (code < 0x800) {
    text += {char(0xC0 | code >> 6), char(0x80 | (code & 0x3F))};
  } else if (code < 0x10000) {
    text += {char(0xE0 | code >> 12), char(0x80 | (code >> 6 & 0x3F)), char(0x80 | (code & 0x3F))};
  } else {
    text += {char(0xF0 | code >> 18), char(0x80 | (code >> 12 & 0x3F)), char(0x80 | (code >> 6 & 0x3F)),
             char(0x80 | (code & 0x3F))};
  }
}

}  // namespace collation
