/*
 * Keeps far groups by key in a hash map, and finds each its slot with a union-find over stretches,
 * where a full stretch points to the next.
 */
#include "plan/aggregate/far_groups.hpp"

#include <algorithm>
#include <numeric>

namespace engine {

StateAddress FarGroups::find(std::string_view key) const {
  auto found = by_key_.find(key);
  return found == by_key_.end() ? nullptr : found->second;
}

size_t FarGroups::add(std::string_view key, StateAddress group, uint64_t hash, std::span<const uint64_t> slots) {
  if (skip_to_.empty()) {
    skip_to_.resize(slots.size() / stretch);
    std::iota(skip_to_.begin(), skip_to_.end(), 0);
  }
  by_key_.emplace(key, group);
  // Hash 300 has the reach (300 / 128 + 2) * 128 = 512, so among 1024 slots its search starts at
  // stretch 4.
  for (size_t at = reach(hash) % slots.size() / stretch;;) {
    while (skip_to_[at] != at) at = skip_to_[at] = skip_to_[skip_to_[at]];  // which halves the way for the next one
    auto part = slots.subspan(at * stretch, stretch);
    if (auto empty = std::ranges::find(part, 0); empty != part.end()) return &*empty - slots.data();
    // The last stretch leads round to the first. The loop ends only at an empty slot, so the
    // caller must see that there is one.
    skip_to_[at] = (at + 1) % skip_to_.size();
  }
}

}  // namespace engine
