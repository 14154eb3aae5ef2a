#pragma once
// Texts that are compared often begin alike: neighbours in an index, rows of one group. The shared bytes are skipped
// many times faster than characters are weighed.

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace collation {

inline constexpr uint64_t each_byte(uint8_t byte) { return byte * UINT64_C(0x0101010101010101); }
inline constexpr uint64_t high_bits = each_byte(0x80);

/// Bits in which eight bytes differ from eight others.
inline uint64_t unlike_bytes(uint64_t a, uint64_t b) { return a ^ b; }

/// Likewise, without the bit that tells small letters from capitals, but with all bytes outside ASCII.
inline uint64_t unlike_letters(uint64_t a, uint64_t b) {
  uint64_t outside = (a | b) & high_bits;
  if (a == b) return outside;
  uint64_t small = a | each_byte('a' ^ 'A');
  uint64_t letters = (small + each_byte(0x80 - 'a')) & ~(small + each_byte(0x7F - 'z')) & high_bits;
  return outside | ((a ^ b) & ~(letters >> 2));
}

/// How many of the first `size` bytes are alike.
template <uint64_t (*unlike)(uint64_t, uint64_t)>
inline size_t alike(const uint8_t* a, const uint8_t* b, size_t size) {
  auto unlike_from = [&](size_t at) {
    uint64_t x, y;
    std::memcpy(&x, a + at, 8);
    std::memcpy(&y, b + at, 8);
    return unlike(x, y);
  };
  auto alike_before = [](uint64_t bits) { return size_t(std::countr_zero(bits)) / 8; };  // 8 if there are none
  size_t i = 0;
  for (; i + 8 <= size; i += 8) {
    if (uint64_t bits = unlike_from(i)) return i + alike_before(bits);
  }
  if (size >= 8) return size - 8 + alike_before(unlike_from(size - 8));  // the first ones are known to be alike
  while (i < size && !unlike(a[i], b[i])) i++;
  return i;
}

inline size_t equal_bytes(const uint8_t* a, const uint8_t* b, size_t size) { return alike<unlike_bytes>(a, b, size); }

/// Stops at bytes outside ASCII, even if they are the same.
inline size_t equal_letters(const uint8_t* a, const uint8_t* b, size_t size) {
  return alike<unlike_letters>(a, b, size);
}

/// The length of the complete, well-formed characters at the start of `size` bytes.
size_t well_formed_length(const uint8_t* s, size_t size);

}  // namespace collation
