#include "column/buffer.hpp"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

namespace engine {

Buffer::~Buffer() { std::free(data_); }

/// Memory of `size` bytes, a multiple of the alignment.
static uint8_t* allocate_lines(size_t size) {
  // Our allocator aligns whole lines anyway, but serves large blocks from the thread's own cache only when nobody asks
  // for an alignment.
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
  size_t lines = (capacity + alignment - 1) / alignment * alignment;
  if (lines < capacity) throw std::bad_alloc();
  uint8_t* data = allocate_lines(lines);
  if (size_ > 0) std::memcpy(data, data_, size_);
  std::free(data_);
  data_ = data;
  capacity_ = lines;
}

}  // namespace engine
