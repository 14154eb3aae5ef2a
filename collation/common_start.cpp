#include "collation/common_start.hpp"

#include <emmintrin.h>

#include "collation/utf8.hpp"

namespace collation {
namespace {

using Block [[gnu::vector_size(16)]] = uint8_t;

Block load(const uint8_t* s) {
  Block bytes;
  std::memcpy(&bytes, s, sizeof bytes);
  return bytes;
}

/// Whether each of sixteen bytes may stand behind the three before it. Gives up where not all continuing bytes may
/// follow a first byte, which is rare.
bool is_plainly_well_formed(const uint8_t* s) {
  Block bytes = load(s);
  auto continues = (bytes & 0xC0) == 0x80;
  auto expected = (load(s - 1) >= 0xC0) | (load(s - 2) >= 0xE0) | (load(s - 3) >= 0xF0);
  auto rare = ((bytes & 0xEF) == 0xE0) | ((bytes & 0xFE) == 0xC0) | (bytes == 0xED) | (bytes >= 0xF4);
  return _mm_movemask_epi8(__m128i((continues ^ expected) | rare)) == 0;
}

}  // namespace

size_t well_formed_length(const uint8_t* s, size_t size) {
  const uint8_t *at = s, *end = s + size, *next_blocks = s + 3;
  char32_t code;
  for (int length; (length = mb_wc(code, at, end)) > 0;) {
    at += length;
    if (at < next_blocks || end - at < 16) continue;
    while (end - at >= 16 && is_plainly_well_formed(at)) at += 16;
    next_blocks = at + 16;
    do at--;  // to the start of the last character, which may go on
    while ((*at & 0xC0) == 0x80);
  }
  return size_t(at - s);
}

}  // namespace collation
