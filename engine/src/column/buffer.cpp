#include "column/buffer.hpp"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "column/free_memory.hpp"

namespace engine {

Buffer::~Buffer() { free_memory::give(data_, capacity_); }

// Page faults are dear, and so are the misses of address translation when a large table is read at random.
static constexpr size_t huge_page = 2 << 20;
static bool is_large(size_t size) { return size > huge_page / 2; }

// New memory from the system's allocator, or null.

/// `size` is a multiple of the huge page.
static void* allocate_huge_pages(size_t size) {
  void* data = std::aligned_alloc(huge_page, size);
  if (data) madvise(data, size, MADV_HUGEPAGE);  // a wish: small pages do as well
  return data;
}

/// `size` is a multiple of the alignment.
static void* allocate_lines(size_t size) {
  // jemalloc aligns whole lines anyway, and serves more of them from the thread's own cache if nobody asks for that.
  // The server's own malloc, which the module uses, aligns less.
  void* data = std::malloc(size);
  if (reinterpret_cast<uintptr_t>(data) % Buffer::alignment == 0) return data;
  std::free(data);
  return std::aligned_alloc(Buffer::alignment, size);
}

void Buffer::grow(size_t capacity) {
  capacity = free_memory::block_size(std::max(capacity, 2 * capacity_));
  bool large = is_large(capacity);
  size_t unit = large ? huge_page : alignment;
  size_t rounded = (capacity + unit - 1) & ~(unit - 1);
  if (rounded < capacity) throw std::bad_alloc();
  void* data = free_memory::take(rounded);
  auto allocate = large ? allocate_huge_pages : allocate_lines;
  if (!data) data = allocate(rounded);
  if (!data && free_memory::release()) data = allocate(rounded);
  if (!data) throw std::bad_alloc();
  if (size_ > 0) std::memcpy(data, data_, size_);
  free_memory::give(data_, capacity_);
  data_ = static_cast<uint8_t*>(data);
  capacity_ = rounded;
}

Buffer Buffer::zeroed(size_t size) {
  Buffer buffer(size);
  // Pages that are given back to the system come again as zeros, when they are first touched.
  bool given_back = is_large(size) && madvise(buffer.data_, buffer.capacity_, MADV_DONTNEED) == 0;
  if (!given_back && size > 0) std::memset(buffer.data_, 0, size);
  return buffer;
}

Buffer Buffer::sparse(size_t size) {
  Buffer buffer = zeroed(size);
  if (is_large(size)) madvise(buffer.data_, buffer.capacity_, MADV_NOHUGEPAGE);
  return buffer;
}

}  // namespace engine
