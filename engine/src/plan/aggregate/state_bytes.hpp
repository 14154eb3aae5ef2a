#pragma once

#include <algorithm>
#include <string_view>

#include "plan/aggregate/stat_allocator.hpp"

namespace engine {

/// Bytes of any length that a state keeps: inside it while they fit, in the table's memory from then on. States are
/// plain memory, so zeroes make an empty one.
template <size_t inline_size>
class StateBytes {
 public:
  std::string_view view() const { return {outside_size_ ? outside_ : inline_, size_}; }

  void assign(std::string_view bytes, StatAllocator& memory) {
    if (bytes.size() > (outside_size_ ? outside_size_ : inline_size)) {
      // The old place is lost until the end. Doubling keeps all that is lost below what is used.
      outside_size_ = std::max(uint32_t(bytes.size()), 2 * outside_size_);
      outside_ = reinterpret_cast<char*>(memory.allocate(outside_size_));
    }
    size_ = uint32_t(bytes.copy(outside_size_ ? outside_ : inline_, bytes.size()));
  }

 private:
  uint32_t size_, outside_size_;  // no value of a column is longer
  union {
    char inline_[inline_size];
    char* outside_;
  };
};

}  // namespace engine
