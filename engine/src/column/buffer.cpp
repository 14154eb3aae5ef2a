#include "column/buffer.hpp"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <new>

namespace engine {

static constexpr size_t readable_behind_end = 8;

Buffer::~Buffer() { std::free(data_); }

void Buffer::grow(size_t capacity) {
  capacity = std::max(capacity, 2 * capacity_);
  size_t bytes = (capacity + readable_behind_end + alignment - 1) / alignment * alignment;
  auto* data = bytes > capacity ? static_cast<uint8_t*>(std::aligned_alloc(alignment, bytes)) : nullptr;
  if (!data) throw std::bad_alloc();
  if (size_ > 0) std::memcpy(data, data_, size_);
  std::free(data_);
  data_ = data;
  capacity_ = bytes - readable_behind_end;
}

void Buffer::append(const void* bytes, size_t count) {
  if (count > 0) std::memcpy(extend(count), bytes, count);
}

Buffer take_or_copy(SharedBuffer buffer) {
  if (!buffer) return {};
  if (buffer.use_count() == 1) {
    // The last other holder may have read on another thread until just now.
    std::atomic_thread_fence(std::memory_order_acquire);
    return std::move(const_cast<Buffer&>(*buffer));
  }
  Buffer copy(buffer->size());
  if (buffer->size() > 0) std::memcpy(copy.data(), buffer->data(), buffer->size());
  return copy;
}

}  // namespace engine
