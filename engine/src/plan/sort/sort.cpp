/*
 * Lays out the sort entry: `SortItem::of` sets the width of each key's slot, and `Sort::of` adds
 * the widths up and notes which keys are held only in part.
 */
#include "plan/sort/sort.hpp"

#include "collation/ctype_lib.hpp"

namespace engine {

/// How much of a decimal or a text its slot holds.
constexpr size_t prefix_bytes = 15;

SortItem SortItem::of(uint64_t col_idx, ColumnType type, SortDirection direction, bool nullfirst,
                      std::optional<std::string> collation) {
  bool whole = kind_of(type) != Kind::Bytes;
  // With the one byte in front, a BOOL takes 2 bytes and a text or decimal 16.
  size_t value_bytes = !whole ? prefix_bytes : type == ColumnType::BOOL ? 1 : width_of(type);
  return {col_idx, type, direction, nullfirst, std::move(collation), whole, 1 + value_bytes};
}

const collation::CHARSET_INFO* SortItem::find_collation() const {
  return collation ? collation::get_collation_by_name(*collation) : nullptr;
}

Sort Sort::of(std::vector<SortItem> items, std::optional<ExprList> adjusted_input, uint64_t limit) {
  Sort sort{std::move(adjusted_input), std::move(items), {}, 0, limit};
  for (size_t i = 0; i < sort.sort_columns.size(); i++) {
    const SortItem& item = sort.sort_columns[i];
    // The position among the keys, not the key's `col_idx`.
    if (kind_of(item.col_type) == Kind::Bytes) sort.variant_columns.push_back(i);
    sort.entry_size += item.prefix_size;
  }
  return sort;
}

}  // namespace engine
