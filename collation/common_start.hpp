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

/// Whether eight bytes are ASCII from the space to "~".
inline bool is_printable(uint64_t bytes) {
  return !((bytes | (bytes - each_byte(0x20)) | (bytes + each_byte(1))) & high_bits);
}

/// Bits that differ.
inline uint64_t unlike_bytes(uint64_t a, uint64_t b) { return a ^ b; }

/// Bits that differ or aren't ASCII, but for the bit that tells small letters from capitals.
inline uint64_t unlike_letters(uint64_t a, uint64_t b) {
  if (a == b) return a & high_bits;
  uint64_t small = a | each_byte(0x20);
  uint64_t letters = (small + each_byte(0x80 - 'a')) & ~(small + each_byte(0x7F - 'z')) & high_bits;
  return ((a | b) & high_bits) | ((a ^ b) & ~(letters >> 2));
}

/// How many of the first `size` bytes are alike, eight at a time.
template <uint64_t (*unlike)(uint64_t, uint64_t)>
inline size_t alike(const uint8_t* a, const uint8_t* b, size_t size) {
  auto difference = [&](auto part, size_t at) {  // `part` is an integer of the size to look at
    auto x = part, y = part;
    std::memcpy(&x, a + at, sizeof x);
    std::memcpy(&y, b + at, sizeof y);
    return unlike(x, y);
  };
  auto place = [](uint64_t bits) { return size_t(std::countr_zero(bits)) / 8; };
  size_t i = 0;
  for (; i + 8 <= size; i += 8) {
    if (uint64_t bits = difference(uint64_t(), i)) return i + place(bits);
  }
  // The rest overlaps what is known to be alike.
  if (i == size) return size;
  if (size >= 8) {
    uint64_t bits = difference(uint64_t(), size - 8);
    return bits ? size - 8 + place(bits) : size;
  }
  if (size >= 4) {
    if (uint64_t bits = difference(uint32_t(), 0)) return place(bits);
    uint64_t bits = difference(uint32_t(), size - 4);
    return bits ? size - 4 + place(bits) : size;
  }
  while (i < size && !difference(uint8_t(), i)) i++;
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
