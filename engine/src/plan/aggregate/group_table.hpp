#pragma once
// The hash table behind GROUP BY and DISTINCT: from a key to the states of its group.
//
// Open addressing with linear probing. Such a table lives by its cache misses, so a slot is one word, the address of a
// group with some bits of its hash, and the key lies behind the group's states: who has compared it has them at hand.

#include <source_location>
#include <stop_token>

#include "plan/aggregate/far_groups.hpp"

namespace engine {

class GroupTable {
 public:
  /// A new group's states are a copy of `fresh_states`, a whole number of words. The table starts with the smallest
  /// power of two of slots that is above `expected_groups`. Growing takes long, so it fails once `reader_gone` signals;
  /// the table is of no use then.
  GroupTable(std::vector<std::byte> fresh_states, uint64_t expected_groups, std::stop_token reader_gone);

  StatAllocator& memory() { return memory_; }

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

  /// Reads the table out, once: adds groups to the list until it has at least `count`, or there are no more. They come
  /// in the order of their slots, then the keyless one.
  void list_more_groups(std::vector<StateAddress>& groups, size_t count);
  /// The groups with the keys of some groups of another table. One that is missing is made.
  std::vector<StateAddress> groups_like(const GroupTable& other, std::span<const StateAddress> groups);

 private:
  using Slot = uint64_t;  // 0 if it is empty

  struct Slots : Buffer {
    std::vector<bool> used_pages;  // even reading the others would cost memory
    size_t listed_pages = 0;

    explicit Slots(Buffer zeros);
    void list_more_groups(std::vector<StateAddress>& groups, size_t count);
  };

  template <class Keys>
  void add_rows(Keys keys, const Bitmap& validity);
  StateAddress find_or_add(std::string_view key, size_t width, uint64_t hash, size_t row);
  StateAddress new_group(std::string_view key, bool with_length);
  std::string_view key_of(StateAddress group, size_t width) const;
  void fill_slot(uint64_t at, StateAddress group, uint64_t hash);
  bool crowded() const;
  void grow(size_t slots);
  void give_slots(std::span<const StateAddress> moved);

  std::vector<std::byte> fresh_states_;
  std::stop_token reader_gone_;
  size_t mask_, used_ = 0;
  Slots slots_;
  FarGroups far_;
  size_t key_width_ = 0;  // 0 where each key has its length before it
  StatAllocator memory_;
  StateAddress keyless_ = nullptr;
  bool keyless_listed_ = false;

  // For the block at hand.
  std::vector<uint64_t> hashes_, new_rows_;
  std::vector<StateAddress> row_groups_;
};

}  // namespace engine
