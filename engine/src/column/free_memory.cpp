#include "column/free_memory.hpp"

#include <sched.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>

namespace engine::free_memory {

namespace {

/// Blocks of one size.
class FreeList {
 public:
  void put(void* memory) noexcept {
    std::lock_guard lock(mutex_);
    first_ = new (memory) Block{first_};
    length_++;
  }

  void* take() noexcept {
    std::lock_guard lock(mutex_);
    if (length_ == 0) return nullptr;
    unneeded_ = std::min(unneeded_, --length_);
    return std::exchange(first_, first_->next);
  }

  /// How many there have been at any time since the last call.
  size_t count_unneeded() {
    std::lock_guard lock(mutex_);
    return std::exchange(unneeded_, length_);
  }

 private:
  struct Block {
    Block* next;
  };

  std::mutex mutex_;
  Block* first_ = nullptr;
  size_t length_ = 0, unneeded_ = 0;
};

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool enabled = false;  // they find who uses a buffer that is gone, as long as its memory is gone too
#else
constexpr bool enabled = true;
#endif

// Most columns of a full block take 8 KiB or more. What is larger than 4 MiB, the system maps anew at little cost.
constexpr size_t smallest = 8 << 10, largest = 4 << 20;
bool is_kept(size_t size) { return enabled && size >= smallest && size <= largest; }

// A processor looks first for what it has freed itself: that may still be in its cache. Beyond 64, they share lists.
constexpr size_t processors = 64;
using Lists = std::array<FreeList, processors>;
constinit std::array<Lists, std::countr_zero(largest / smallest) + 1> lists_by_size;

Lists& lists_of(size_t size) { return lists_by_size[std::countr_zero(size / smallest)]; }

size_t this_processor() { return size_t(sched_getcpu()) % processors; }

}  // namespace

size_t block_size(size_t size) { return is_kept(size) ? std::bit_ceil(size) : size; }

void* take(size_t size) {
  if (!is_kept(size)) return nullptr;
  Lists& lists = lists_of(size);
  for (size_t i = 0, here = this_processor(); i < processors; i++)
    if (void* memory = lists[(here + i) % processors].take()) return memory;
  return nullptr;
}

void give(void* memory, size_t size) noexcept {
  if (is_kept(size))
    lists_of(size)[this_processor()].put(memory);
  else
    std::free(memory);
}

void trim() {
  for (Lists& lists : lists_by_size)
    for (FreeList& list : lists)
      for (size_t unneeded = list.count_unneeded(); unneeded > 0; unneeded--) std::free(list.take());
}

bool release() {
  bool any = false;
  for (Lists& lists : lists_by_size)
    for (FreeList& list : lists)
      while (void* memory = list.take()) {
        std::free(memory);
        any = true;
      }
  return any;
}

}  // namespace engine::free_memory
