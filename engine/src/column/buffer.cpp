#include "column/buffer.hpp"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

namespace engine {

Buffer::~Buffer() { std::free(data_); }

// Page faults are dear, and so are the misses of address translation when a large table is read at random.
static constexpr size_t large_size = 1 << 20, huge_page = 2 << 20;

/// Memory of `size` bytes, a multiple of the huge page.
static uint8_t* allocate_huge_pages(size_t size) {
  void* data = std::aligned_alloc(huge_page, size);
  if (!data) throw std::bad_alloc();
  madvise(data, size, MADV_HUGEPAGE);  // a wish: small pages do as well
  return static_cast<uint8_t*>(data);
}

/// Memory of `size` bytes, a multiple of the alignment.
static uint8_t* allocate_lines(size_t size) {
  // jemalloc aligns whole lines anyway, and serves more of them from the thread's own cache if nobody asks for that.
  // The server's own malloc, which the module uses, aligns less.
  void* data = std::malloc(size);
  if (reinterpret_cast<uintptr_t>(data) % Buffer::alignment != 0) {
    std::free(data);
    data = std::aligned_alloc(Buffer::alignment, size);
  }
  if (!data) throw std::bad_alloc();
  return static_cast<uint8_t*>(data);
}

void Buffer::grow(size_t capacity) {
  capacity = std::max(capacity, 2 * capacity_);
  bool large = capacity >= large_size;
  size_t unit = large ? huge_page : alignment;
  size_t rounded = (capacity + unit - 1) & ~(unit - 1);
  if (rounded < capacity) throw std::bad_alloc();
  uint8_t* data = large ? allocate_huge_pages(rounded) : allocate_lines(rounded);
  if (size_ > 0) std::memcpy(data, data_, size_);
  std::free(data_);
  data_ = data;
  capacity_ = rounded;
}

Buffer Buffer::zeroed(size_t size) {
  Buffer buffer(size);
  // Pages that are given back to the system come again as zeros, when they are first touched.
  bool given_back = size >= large_size && madvise(buffer.data_, buffer.capacity_, MADV_DONTNEED) == 0;
  if (!given_back && size > 0) std::memset(buffer.data_, 0, size);
  return buffer;
}

Buffer Buffer::sparse(size_t size) {
  Buffer buffer = zeroed(size);
  if (size >= large_size) madvise(buffer.data_, buffer.capacity_, MADV_NOHUGEPAGE);
  return buffer;
}

}  // namespace engine
