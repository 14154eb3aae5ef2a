#pragma once

#include <cstdint>
#include <string_view>

namespace engine {

/// Bytes of any length that a state owns: inside it while they fit, on the heap from then on. States are plain memory,
/// so zeroes make an empty one, and its owner must call `release`.
template <size_t inline_size>
class StateBytes {
 public:
  std::string_view view() const { return {heap_size_ ? heap_ : inline_, size_}; }

  void assign(std::string_view bytes) {
    if (bytes.size() > (heap_size_ ? heap_size_ : inline_size)) {
      char* larger = new char[bytes.size()];
      release();
      heap_ = larger;
      heap_size_ = uint32_t(bytes.size());
    }
    size_ = uint32_t(bytes.copy(heap_size_ ? heap_ : inline_, bytes.size()));
  }

  void release() {
    if (heap_size_) delete[] heap_;
    size_ = heap_size_ = 0;
  }

 private:
  uint32_t size_, heap_size_;  // no value of a column is longer
  union {
    char inline_[inline_size];
    char* heap_;
  };
};

}  // namespace engine
