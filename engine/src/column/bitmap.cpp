/*
 * Cuts, joins and grows bitmaps. A view is a first 64-bit word plus a shift below 64, so a slice
 * shares its buffer and only the zeros are counted anew. The builder packs bits into whole words,
 * and finish() hands these over as an immutable view.
 */
#include "column/bitmap.hpp"

#include "error.hpp"

#include "clones.hpp"

namespace engine {

ALSO_FOR("popcnt") static size_t count_set(const Bitmap& bits) {
  size_t set = 0;
  for (size_t i = 0; i < bits.words(); i++) set += std::popcount(bits.word(i));
  return set;
}

Bitmap::Bitmap(SharedBuffer bytes, size_t offset, size_t size)
    : bytes_(std::move(bytes)), first_(bytes_->as<uint64_t>() + offset / 64), offset_(offset % 64), size_(size) {
  if (offset + size > bytes_->size() * 8) fault("bitmap reaches behind its buffer");
  unset_ = size_ - count_set(*this);
}

Bitmap Bitmap::slice(size_t offset, size_t size) const {
  if (!bytes_) return {};
  // Turns the place back into a bit number of the whole buffer: 2 words in, offset_ 5 and offset
  // 70 make 128 + 5 + 70 = 203, which the constructor splits into word 3, bit 11.
  return Bitmap(bytes_, (first_ - bytes_->as<uint64_t>()) * 64 + offset_ + offset, size);
}

Bitmap both_set(const Bitmap& a, const Bitmap& b) {
  if (!a || !b) return a ? a : b;
  if (a.offset() + b.offset() == 0) {
    auto *x = reinterpret_cast<const uint64_t*>(a.bytes()), *y = reinterpret_cast<const uint64_t*>(b.bytes());
    return make_bitmap(std::min(a.size(), b.size()), [=](size_t i) { return x[i] & y[i]; });
  }
  return make_bitmap(std::min(a.size(), b.size()), [&](size_t i) { return a.word(i) & b.word(i); });
}

BitmapBuilder::BitmapBuilder(Bitmap bits) {
  if (!bits) return;
  if (bits.offset_ == 0 && bits.first_ == bits.bytes_->as<uint64_t>() && unshared(bits.bytes_)) {
    size_ = bits.size_;
    // word() clears the bits behind the end. This matters because push and append_word only OR
    // into a begun word, where stray ones would stay.
    uint64_t last = size_ % 64 ? bits.word(size_ / 64) : 0;
    words_ = take_back(std::move(bits.bytes_));
    words_.resize((size_ + 63) / 64 * 8);
    if (size_ % 64) words_.as<uint64_t>()[size_ / 64] = last;
  } else {
    append(bits, 0, bits.size());
  }
}

void BitmapBuilder::append_equal(size_t count, bool bit) {
  reserve(size_ + count);
  uint64_t word = bit ? ~uint64_t(0) : 0;
  for (; count > 64; count -= 64) append_word(word, 64);
  append_word(word, count);
}

void BitmapBuilder::append(const Bitmap& bits, size_t from, size_t count) {
  reserve(size_ + count);
  for (size_t i = 0; i < count; i += 64) append_word(bits.bits_from(from + i), std::min<size_t>(64, count - i));
}

Bitmap BitmapBuilder::finish() {
  Bitmap done(share(std::move(words_)), 0, size_);
  size_ = 0;
  return done;
}

}  // namespace engine
