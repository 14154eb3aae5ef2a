#include "plan/aggregate/stat_allocator.hpp"

#include <algorithm>

namespace engine {

// Each chunk is twice the one before, between these sizes.
static constexpr size_t smallest_chunk = 4096, largest_chunk = 4 << 20;

void StatAllocator::add_chunk(size_t least_size) {
  size_t last_size = chunks_.empty() ? 0 : chunks_.back().size();
  Buffer& chunk = chunks_.emplace_back(std::max(least_size, std::clamp(2 * last_size, smallest_chunk, largest_chunk)));
  next_ = chunk.as<std::byte>();
  end_ = next_ + chunk.size();
}

}  // namespace engine
