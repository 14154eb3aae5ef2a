#pragma once
// The temporaries of one unit of work, given back together.

#include <sanitizer/asan_interface.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>

namespace engine {

/// Memory for the plain data that one block of rows needs while it is worked on: take it freely, and call `reset`
/// when the block is done. After a few blocks nothing reaches the system's allocator any more.
/// What was taken is gone with the reset; the address sanitizer reports whoever still reads it. One thread at a time.
class Scope {
 public:
  Scope();
  ~Scope();
  Scope(const Scope&) = delete;
  Scope& operator=(const Scope&) = delete;

  void* allocate(size_t size, size_t alignment) {
    if (void* place = take(inline_area_, inline_free_, size, alignment)) return place;
    return allocate_in_arena(size, alignment);
  }

  template <class T>
  std::span<T> list(size_t length) {
    static_assert(std::is_trivially_destructible_v<T>, "nothing is destroyed at a reset");
    return {static_cast<T*>(allocate(length * sizeof(T), alignof(T))), length};
  }

  /// A buffer filled with one byte. It leaves the small area inside the scope to short lists.
  std::span<uint8_t> buffer(size_t length, uint8_t fill);

  void reset() {
    if (used_) reset_arena();
    inline_free_ = sizeof inline_area_;
    ASAN_POISON_MEMORY_REGION(inline_area_, sizeof inline_area_);
  }

  /// Whether anything since the last reset needed more than the small area inside the scope.
  bool used() const { return used_; }
  size_t inline_free() const { return inline_free_; }
  /// Bytes in all buckets.
  size_t capacity() const { return capacity_; }

 private:
  struct Bucket;

  /// Cuts a piece off the top of the free bytes behind `start`, or gives null where they don't suffice.
  static void* take(std::byte* start, size_t& free, size_t size, size_t alignment) {
    if (size > free) return nullptr;
    size_t offset = free - size;
    size_t misaligned = reinterpret_cast<uintptr_t>(start + offset) & (alignment - 1);
    if (misaligned > offset) return nullptr;
    free = offset - misaligned;
    ASAN_UNPOISON_MEMORY_REGION(start + free, size);
    return start + free;
  }

  void* allocate_in_arena(size_t size, size_t alignment);
  void reset_arena();
  void add_bucket(size_t size);
  void free_buckets(Bucket* first);

  alignas(8) std::byte inline_area_[512] = {};
  size_t inline_free_ = sizeof inline_area_;
  Bucket* newest_ = nullptr;
  size_t capacity_ = 0;
  bool used_ = false;
};

/// Lets a standard container live in a scope: `std::vector<int, ScopeAllocator<int>> list(scope)`.
template <class T>
struct ScopeAllocator {
  using value_type = T;

  ScopeAllocator(Scope& scope) : scope(&scope) {}
  template <class U>
  ScopeAllocator(const ScopeAllocator<U>& other) : scope(other.scope) {}

  T* allocate(size_t length) { return scope->list<T>(length).data(); }
  void deallocate(T*, size_t) {}
  bool operator==(const ScopeAllocator&) const = default;

  Scope* scope;
};

}  // namespace engine
