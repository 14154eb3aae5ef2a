#pragma once
// One bit per row: which rows are valid, which are true, which are asked for. Least significant bit first.

#include <algorithm>
#include <bit>
#include <cstring>

#include "column/buffer.hpp"

namespace engine {

/// An immutable view of bits. An absent bitmap (the default) says the same of every row: as validity, that no
/// row is null; as a mask, that every row is asked for.
class Bitmap {
 public:
  Bitmap() = default;
  /// The `size` bits of `bytes` from `offset` on.
  Bitmap(SharedBuffer bytes, size_t offset, size_t size);

  explicit operator bool() const { return bytes_ != nullptr; }
  size_t size() const { return size_; }
  /// How many bits are 0. Counted once, when the bitmap is made.
  size_t unset() const { return unset_; }
  bool all_set() const { return unset_ == 0; }

  bool operator[](size_t i) const { return first_[(offset_ + i) / 64] >> (offset_ + i) % 64 & 1; }

  size_t words() const { return (size_ + 63) / 64; }
  /// Bits 64 i to 64 i + 63; those behind the end are 0.
  [[gnu::always_inline]] uint64_t word(size_t i) const {
    uint64_t bits = bits_from(i * 64);
    size_t left = size_ - i * 64;
    return left < 64 ? bits & ~(~uint64_t(0) << left) : bits;
  }
  /// The 64 bits from bit `i` on; those behind the end may be anything.
  [[gnu::always_inline]] uint64_t bits_from(size_t i) const {
    size_t word = (offset_ + i) / 64, shift = (offset_ + i) % 64;
    uint64_t bits = first_[word] >> shift;
    if (shift > 0 && (word + 1) * 64 < offset_ + size_) bits |= first_[word + 1] << (64 - shift);
    return bits;
  }

  Bitmap slice(size_t offset, size_t size) const;

  /// Where the bits lie: `offset()` bits behind `bytes()`.
  const uint8_t* bytes() const { return reinterpret_cast<const uint8_t*>(first_); }
  size_t offset() const { return offset_; }

 private:
  friend class BitmapBuilder;
  SharedBuffer bytes_;
  const uint64_t* first_ = nullptr;
  size_t offset_ = 0;  // below 64
  size_t size_ = 0, unset_ = 0;
};

/// Bits 64 i to 64 i + 63 of a bitmap that may be absent: then all are 1.
inline uint64_t word_or_ones(const Bitmap& bits, size_t i) { return bits ? bits.word(i) : ~uint64_t(0); }
/// Whether a row is valid, or asked for, by a bitmap that may be absent.
inline bool set_or_absent(const Bitmap& bits, size_t i) { return !bits || bits[i]; }

/// Calls `f(start, count)` for each run of set bits, in ascending order.
template <class F>
void for_each_run(const Bitmap& bits, F f) {
  size_t start = 0;
  for (size_t i = 0; i < bits.words(); i++)
    for (uint64_t gaps = ~bits.word(i); gaps != 0; gaps &= gaps - 1) {
      size_t gap = i * 64 + std::countr_zero(gaps);  // those behind the end count too
      if (gap > start) f(start, gap - start);
      start = gap + 1;
    }
  if (start < bits.size()) f(start, bits.size() - start);
}

/// Calls `f(i)` for each set bit i, in ascending order.
template <class F>
void for_each_set(const Bitmap& bits, F f) {
  size_t words = bits.words();
  if (bits.unset() >= bits.size() / 8) {
    for (size_t i = 0; i < words; i++)
      for (uint64_t word = bits.word(i); word != 0; word &= word - 1) f(i * 64 + std::countr_zero(word));
    return;
  }
  // Mostly long runs: a plain loop over each, which the compiler can vectorise.
  for_each_run(bits, [&](size_t start, size_t count) {
    for (size_t i = start; i < start + count; i++) f(i);
  });
}

/// Where both are set; absent if both are absent.
Bitmap both_set(const Bitmap& a, const Bitmap& b);

/// Makes a bitmap of `size` bits, 64 at a time: `word(i)` gives bits 64 i to 64 i + 63.
template <class Word>
Bitmap make_bitmap(size_t size, Word word) {
  Buffer bytes((size + 63) / 64 * 8);
  auto* out = bytes.as<uint64_t>();
  for (size_t i = 0; i < (size + 63) / 64; i++) out[i] = word(i);
  if (size % 64) out[size / 64] &= ~(~uint64_t(0) << size % 64);
  return Bitmap(share(std::move(bytes)), 0, size);
}

/// A growing bitmap.
class BitmapBuilder {
 public:
  BitmapBuilder() = default;
  /// Goes on where `bits` ends; takes its memory over if nobody else holds it.
  explicit BitmapBuilder(Bitmap bits);

  size_t size() const { return size_; }
  void reserve(size_t size) { words_.reserve((size + 63) / 64 * 8); }

  void push(bool bit) {
    if (size_ % 64 == 0)
      new_word(bit);
    else
      words_.as<uint64_t>()[size_ / 64] |= uint64_t(bit) << size_ % 64;
    size_++;
  }
  /// Appends the lowest `count` bits, 64 at most.
  void append_word(uint64_t bits, size_t count) {
    if (count == 0) return;
    bits &= ~uint64_t(0) >> (64 - count);
    size_t used = size_ % 64;
    if (used == 0) {
      new_word(bits);
    } else {
      words_.as<uint64_t>()[size_ / 64] |= bits << used;
      if (used + count > 64) new_word(bits >> (64 - used));
    }
    size_ += count;
  }
  void append_equal(size_t count, bool bit);
  void append(const Bitmap& bits, size_t from, size_t count);

  /// Leaves the builder empty.
  Bitmap finish();

 private:
  void new_word(uint64_t word) { std::memcpy(words_.extend(8), &word, 8); }

  Buffer words_;  // bits behind the end are 0
  size_t size_ = 0;
};

}  // namespace engine
