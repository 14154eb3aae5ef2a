/*
 * Backs a scope with a chain of buckets for what the inline area can't hold. Pieces are cut from
 * the newest bucket, and when one doesn't fit, a bucket at least twice as large goes in front. A
 * reset keeps just the newest, which is thus the largest, so that repeated work settles in one
 * bucket.
 */
#include "scope.hpp"

#include <algorithm>
#include <cstring>
#include <new>

#include "error.hpp"

namespace engine {

/// The head of a piece of memory; its bytes follow.
struct Scope::Bucket {
  Bucket* older;
  size_t size, free;

  void* take(size_t wanted, size_t alignment) {
    return Scope::take(reinterpret_cast<std::byte*>(this + 1), free, wanted, alignment);
  }
};

Scope::Scope() {
  ASAN_POISON_MEMORY_REGION(inline_area_, sizeof inline_area_);
  add_bucket(256);
}

Scope::~Scope() {
  // This memory goes back to the scope's owner, who may reuse it.
  ASAN_UNPOISON_MEMORY_REGION(inline_area_, sizeof inline_area_);
  free_buckets(newest_);
}

std::span<uint8_t> Scope::buffer(size_t length, uint8_t fill) {
  void* bytes = allocate_in_arena(length, 1);
  std::memset(bytes, fill, length);
  return {static_cast<uint8_t*>(bytes), length};
}

void* Scope::allocate_in_arena(size_t size, size_t alignment) {
  used_ = true;
  if (void* place = newest_->take(size, alignment)) return place;
  // Keeps the sum below from wrapping. The added alignment leaves room for rounding down: after a
  // 256-byte bucket, 1000 bytes aligned to 8 get max(1008, 512) = 1008.
  if (size > SIZE_MAX / 2) throw std::bad_alloc();
  add_bucket(std::max(size + alignment, 2 * newest_->size));
  void* place = newest_->take(size, alignment);
  if (!place) fault("Allocation from new bucket must succeed");
  return place;
}

void Scope::add_bucket(size_t size) {
  auto* bucket = static_cast<Bucket*>(::operator new(sizeof(Bucket) + size));
  *bucket = {newest_, size, size};
  newest_ = bucket;
  capacity_ += size;
  ASAN_POISON_MEMORY_REGION(bucket + 1, size);
}

void Scope::reset_arena() {
  free_buckets(newest_->older);
  newest_->older = nullptr;
  newest_->free = newest_->size;
  ASAN_POISON_MEMORY_REGION(newest_ + 1, newest_->size);
  capacity_ = newest_->size;
  used_ = false;
}

void Scope::free_buckets(Bucket* first) {
  while (first) {
    Bucket* older = first->older;
    ::operator delete(first);
    first = older;
  }
}

}  // namespace engine
