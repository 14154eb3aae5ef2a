/*
 * Cuts the entry into byte ranges once per sort, then compares two rows range by range with
 * `memcmp`. Column values are read only where a range ties and ends in a prefix key, and before
 * any later key is looked at.
 */
#include "plan/sort/row_order.hpp"

#include "collation/ctype_lib.hpp"
#include "typ/decimal.hpp"

namespace engine {

int KeyGroup::compare_values(const DataBlock& left, size_t left_row, const DataBlock& right, size_t right_row) const {
  const Column &left_column = left.columns[variant->col_idx], &right_column = right.columns[variant->col_idx];
  if (!set_or_absent(left_column.validity(), left_row)) return 0;  // both are null, as their slots are equal
  std::string_view a = left_column.typed_array<std::string_view>()[left_row];
  std::string_view b = right_column.typed_array<std::string_view>()[right_row];
  // Comes after the null check, so the direction has no say in where nulls go.
  if (variant->descending()) std::swap(a, b);
  if (variant->col_type == ColumnType::BINARY)
    return collation ? collation::my_strnncoll(collation, a, b) : a.compare(b);
  auto order = Decimal::from_bytes(a) <=> Decimal::from_bytes(b);
  return (order > 0) - (order < 0);
}

RowOrder::RowOrder(const Sort& sort) {
  size_t start = 0, end = 0;
  for (const SortItem& item : sort.sort_columns) {
    end += item.prefix_size;
    if (item.constant_size) continue;
    if (kind_of(item.col_type) != Kind::Bytes) fault("not yet implemented");
    // Slots of 9, 16 and 2 bytes, the second a text, give the groups [0, 25) with the text as
    // variant and, after the loop, [25, 27) without one.
    groups_.push_back({std::exchange(start, end), end, &item, item.find_collation()});
  }
  // A sort without keys gets one empty group, in which all rows tie.
  if (start < end || groups_.empty()) groups_.push_back({start, end, nullptr, nullptr});
}

int RowOrder::compare_tuple(const KeyedBlock& left, size_t left_row, const KeyedBlock& right, size_t right_row) const {
  const uint8_t *a = left.entries[left_row], *b = right.entries[right_row];
  for (const KeyGroup& group : groups_) {
    int order = std::memcmp(a + group.start, b + group.start, group.end - group.start);
    if (order == 0 && group.variant) order = group.compare_values(left.block, left_row, right.block, right_row);
    if (order != 0) return order;
  }
  return 0;
}

}  // namespace engine
