#pragma once
// The order of two rows. Their entries decide, except where the prefixes of decimals or texts tie.

#include "plan/sort/entries.hpp"

namespace engine {

/// Keys whose slots can be compared in one go: all up to the next one that has only a prefix there.
struct KeyGroup {
  size_t start, end;                         // the bytes of an entry
  const SortItem* variant;                   // that last key; null if the group ends with the sort's keys instead
  const collation::CHARSET_INFO* collation;  // of the variant key

  /// The order of two rows whose bytes are equal in this group, by the values of the variant key.
  int compare_values(const DataBlock& left, size_t left_row, const DataBlock& right, size_t right_row) const;
};

/// Lives no longer than the sort that it is made from.
class RowOrder {
 public:
  explicit RowOrder(const Sort& sort);

  /// At least one.
  std::span<const KeyGroup> key_groups() const { return groups_; }

  /// Negative, zero or positive as the left row comes before the right one, ties with it or comes after it.
  int compare_tuple(const KeyedBlock& left, size_t left_row, const KeyedBlock& right, size_t right_row) const;

 private:
  std::vector<KeyGroup> groups_;
};

}  // namespace engine
