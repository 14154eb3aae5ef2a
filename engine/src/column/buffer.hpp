#pragma once
// Memory for the rows of columns and for hash tables: aligned for vector instructions, growable while it has one
// owner, and on huge pages where it is large.

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>

namespace engine {

/// The memory is a whole number of 64-byte lines, so that loops can load whole words up to the end.
class Buffer {
 public:
  static constexpr size_t alignment = 64;

  Buffer() = default;
  explicit Buffer(size_t size) { resize(size); }
  Buffer(Buffer&& other) noexcept { swap(other); }
  Buffer& operator=(Buffer&& other) noexcept {
    swap(other);
    return *this;
  }
  ~Buffer();
  /// Filled with zeros. Of a large one, what is never touched costs no memory.
  static Buffer zeroed(size_t size);
  /// The same for one that may be touched only here and there: it stays on small pages, or each touch would cost 2 MiB.
  static Buffer sparse(size_t size);

  uint8_t* data() { return data_; }
  const uint8_t* data() const { return data_; }
  size_t size() const { return size_; }

  /// The content as elements of a type.
  template <class T>
  T* as() {
    return reinterpret_cast<T*>(data_);
  }
  template <class T>
  const T* as() const {
    return reinterpret_cast<const T*>(data_);
  }

  void reserve(size_t capacity) {
    if (capacity > capacity_) grow(capacity);
  }
  /// New bytes are left as they are.
  void resize(size_t size) {
    reserve(size);
    size_ = size;
  }
  /// Makes room for `more` bytes at the end and returns their place.
  uint8_t* extend(size_t more) {
    size_t end = size_;
    resize(size_ + more);
    return data_ + end;
  }
  void append(const void* bytes, size_t count) {
    if (count > 0) std::memcpy(extend(count), bytes, count);
  }

 private:
  void grow(size_t capacity);
  void swap(Buffer& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(capacity_, other.capacity_);
  }

  uint8_t* data_ = nullptr;
  size_t size_ = 0, capacity_ = 0;
};

/// A buffer that nobody changes any more.
using SharedBuffer = std::shared_ptr<const Buffer>;

inline SharedBuffer share(Buffer buffer) { return std::make_shared<Buffer>(std::move(buffer)); }

/// Whether nobody but this pointer holds what it points to, so that it may be changed again.
template <class T>
bool unshared(const std::shared_ptr<T>& pointer) {
  if (pointer.use_count() > 1) return false;
#ifdef __SANITIZE_THREAD__
  std::shared_ptr<T>(pointer).reset();  // it knows no fences, but sees the count go up and down
#else
  // The last other holder may have read on another thread until just now.
  std::atomic_thread_fence(std::memory_order_acquire);
#endif
  return true;
}

/// The buffer behind an unshared pointer, for writing.
inline Buffer take_back(SharedBuffer buffer) { return buffer ? std::move(const_cast<Buffer&>(*buffer)) : Buffer(); }

}  // namespace engine
