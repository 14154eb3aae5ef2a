#pragma once
// What keeps a crowded table of groups from taking quadratic time.
//
// Partial aggregations send their groups in the order of their slots. In a final table that is still too small for all
// of them, they pile up in one row of taken slots, which may be millions long. So a search gives up after a few
// hundred slots and asks here. Each group still gets the slot that walking on would have found: the order of the output
// depends on that. Where the crowd gets large, the table grows early.

#include <boost/unordered/unordered_flat_map.hpp>
#include <span>

#include "plan/aggregate/aggfun.hpp"

namespace engine {

/// The groups whose slots lie beyond the reach of a search.
class FarGroups {
 public:
  /// Slots are looked at in stretches of so many. A search reaches to the end of the stretch behind its first one.
  static constexpr size_t stretch = 128;
  static uint64_t reach(uint64_t hash) { return (hash / stretch + 2) * stretch; }

  size_t size() const { return by_key_.size(); }
  /// Null if the key has no group here.
  StateAddress find(std::string_view key) const;
  /// Tells the group's slot: the first empty one beyond the reach of its hash. The key's bytes must stay where they
  /// are.
  size_t add(std::string_view key, StateAddress group, uint64_t hash, std::span<const uint64_t> slots);

 private:
  boost::unordered_flat_map<std::string_view, StateAddress> by_key_;
  std::vector<size_t> skip_to_;  // for each stretch: itself, or a later one if all before that are full
};

}  // namespace engine
