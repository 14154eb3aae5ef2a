#pragma once
// The hash table behind GROUP BY and DISTINCT: from a key to the states of its group.
//
// Open addressing with linear probing. Such a table lives by its cache misses, so a slot is one word, the address of a
// group with some bits of its hash, and the key lies behind the group's states: who has compared it has them at hand.

#include <functional>
#include <source_location>

#include "plan/aggregate/far_groups.hpp"

namespace engine {

class GroupTable {
 public:
  /// A new group's states are a copy of `fresh_states`, a whole number of words. The table starts with the smallest
  /// power of two of slots that is above `expected_groups`.
  GroupTable(std::vector<std::byte> fresh_states, uint64_t expected_groups);

  /// How many groups have a key.
  size_t used() const { return used_; }

  /// Makes room for a block of `incoming` rows beside `used` groups, and logs a growth in the caller's name.
  void resize_hashtable(size_t used, size_t incoming, std::source_location where = std::source_location::current());

  struct Added {
    std::span<const StateAddress> groups;  // one for each row
    std::span<const uint64_t> new_rows;    // those that were the first of their group
  };
  /// Finds or makes the group of each encoded key; there must be room for all. The lists last until the next call.
  Added add_groupkeys(const Column& keys);

  /// The group of the null key, and the only one where there are no keys. It is made when it is first asked for.
  StateAddress keyless_group();

  /// All groups: in the order of their slots, then the keyless one. They never move.
  std::vector<StateAddress> groups() const;
  /// The same, some at a time. It takes no memory, so it serves to clean up when there is none.
  void for_each_run(const std::function<void(std::span<const StateAddress>)>& f) const;
  /// The groups with the keys of some groups of another table. One that is missing is made.
  std::vector<StateAddress> groups_like(const GroupTable& other, std::span<const StateAddress> groups);

 private:
  using Slot = uint64_t;  // 0 if it is empty

  template <class Keys>
  void add_rows(Keys keys, const Bitmap& validity);
  StateAddress find_or_add(std::string_view key, size_t width, uint64_t hash, size_t row);
  StateAddress allocate(size_t size);
  StateAddress new_group(std::string_view key, bool with_length);
  std::string_view key_of(StateAddress group, size_t width) const;
  void fill_slot(uint64_t at, StateAddress group, uint64_t hash);
  void grow(size_t slots);

  std::vector<std::byte> fresh_states_;
  Buffer slots_;
  std::vector<bool> used_pages_;  // of the slots; even reading the others would cost memory
  FarGroups far_;
  size_t mask_, used_ = 0;
  size_t key_width_ = 0;        // 0 where each key has its length before it
  std::vector<Buffer> chunks_;  // the groups; new ones go to the last
  size_t chunk_used_ = 0;
  StateAddress keyless_ = nullptr;

  // For the block at hand.
  std::vector<uint64_t> hashes_, new_rows_;
  std::vector<StateAddress> row_groups_;
};

}  // namespace engine
