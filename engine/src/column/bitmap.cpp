#include "column/bitmap.hpp"

#include "error.hpp"

namespace engine {

Bitmap::Bitmap(SharedBuffer bytes, size_t offset, size_t size)
    : bytes_(std::move(bytes)), first_(bytes_->data() + offset / 8), offset_(offset % 8), size_(size) {
  if (offset + size > bytes_->size() * 8) fault("bitmap reaches behind its buffer");
  size_t set = 0;
  for (size_t i = 0; i < words(); i++) set += std::popcount(word(i));
  unset_ = size_ - set;
}

Bitmap Bitmap::filled(size_t size, bool bit) {
  return make_bitmap(size, [=](size_t) { return bit ? ~uint64_t(0) : 0; });
}

Bitmap Bitmap::slice(size_t offset, size_t size) const {
  if (!bytes_) return {};
  return Bitmap(bytes_, (first_ - bytes_->data()) * 8 + offset_ + offset, size);
}

Bitmap both_set(const Bitmap& a, const Bitmap& b) {
  if (!a || !b) return a ? a : b;
  return make_bitmap(std::min(a.size(), b.size()), [&](size_t i) { return a.word(i) & b.word(i); });
}

BitmapBuilder::BitmapBuilder(Bitmap bits) {
  if (!bits) return;
  if (bits.offset_ == 0 && bits.first_ == bits.bytes_->data() && bits.bytes_.use_count() == 1) {
    size_ = bits.size_;
    unset_ = bits.unset_;
    uint64_t last = size_ % 64 ? bits.word(size_ / 64) : 0;
    words_ = take_or_copy(std::move(bits.bytes_));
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
  if (count == 0) return;
  reserve(size_ + count);
  Bitmap part = bits.slice(from, count);
  for (size_t i = 0; i < part.words(); i++) append_word(part.word(i), std::min<size_t>(64, count - i * 64));
}

Bitmap BitmapBuilder::finish() {
  Bitmap done;
  done.bytes_ = share(std::move(words_));
  done.first_ = done.bytes_->data();
  done.size_ = size_;
  done.unset_ = unset_;
  *this = BitmapBuilder();
  return done;
}

}  // namespace engine
