#include "collation/common_start.hpp"

#include <emmintrin.h>

#include "collation/utf8.hpp"

namespace collation {
namespace {

/// Moves `at` over complete characters until `stop`. False if it meets something else.
bool skip_characters(const uint8_t*& at, const uint8_t* stop, const uint8_t* end) {
  char32_t code;
  while (at < stop) {
    int length = mb_wc(code, at, end);
    if (length <= 0) return false;
    at += length;
  }
  return true;
}

/// Moves `at`, with three bytes of whole characters before it, in steps of sixteen bytes while the first bytes of
/// characters are followed by as many others as they announce.
const uint8_t* skip_blocks(const uint8_t* at, const uint8_t* end) {
  auto load = [](const uint8_t* s) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(s)); };
  auto each = [](int byte) { return _mm_set1_epi8(char(byte)); };
  auto above = [&](__m128i bytes, int limit) { return _mm_subs_epu8(bytes, each(limit)); };  // zero for the others
  for (; end - at >= 16; at += 16) {
    __m128i bytes = load(at);
    __m128i continues = _mm_cmplt_epi8(bytes, each(0xC0));
    __m128i announced =
        _mm_or_si128(above(load(at - 1), 0xBF), _mm_or_si128(above(load(at - 2), 0xDF), above(load(at - 3), 0xEF)));
    __m128i wrong = _mm_cmpeq_epi8(continues, _mm_cmpeq_epi8(announced, each(0)));
    // After these first bytes not all others are allowed. They are rare.
    __m128i special = _mm_or_si128(_mm_cmpeq_epi8(_mm_and_si128(bytes, each(0xEF)), each(0xE0)),
                                   _mm_cmpeq_epi8(_mm_and_si128(bytes, each(0xFE)), each(0xC0)));
    special = _mm_or_si128(special, _mm_or_si128(_mm_cmpeq_epi8(bytes, each(0xED)),
                                                 _mm_cmpeq_epi8(_mm_max_epu8(bytes, each(0xF4)), bytes)));
    if (_mm_movemask_epi8(_mm_or_si128(wrong, special))) break;
  }
  return at;
}

}  // namespace

size_t well_formed_length(const uint8_t* s, size_t size) {
  const uint8_t *at = s, *end = s + size;
  while (end - at >= 32) {
    const uint8_t* start = at;
    if (!skip_characters(at, start + 3, end)) return size_t(at - s);
    at = skip_blocks(at, end);
    while ((*(at - 1) & 0xC0) == 0x80) at--;  // back to the start of a character
    at--;
    if (at < start + 16 && !skip_characters(at, start + 16, end)) return size_t(at - s);
  }
  skip_characters(at, end, end);
  return size_t(at - s);
}

}  // namespace collation
