#pragma once

#include <utility>
#include <vector>

#include "column/buffer.hpp"

namespace engine {

/// The memory of a table's groups: their states, their keys, and the texts that states keep. It is given back all at
/// once, in a few large pieces. Freeing the texts of millions of groups one by one would hold up a cancel for seconds.
class StatAllocator {
 public:
  /// The bytes are aligned to a word, and never move.
  std::byte* allocate(size_t size) {
    size = (size + sizeof(uint64_t) - 1) / sizeof(uint64_t) * sizeof(uint64_t);
    if (size > size_t(end_ - next_)) add_chunk(size);
    return std::exchange(next_, next_ + size);
  }

 private:
  void add_chunk(size_t least_size);

  std::vector<Buffer> chunks_;
  std::byte *next_ = nullptr, *end_ = nullptr;  // what is free in the last one
};

}  // namespace engine
