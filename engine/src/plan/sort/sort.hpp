#pragma once
// What an ORDER BY asks for.

#include "column/data_block.hpp"
#include "scalar/scalar.hpp"

namespace engine {

enum class SortDirection : uint8_t { SortbyDesc, SortbyAsc };
WIRE_NAMES(SortDirection, "SortbyDesc", "SortbyAsc")

/// One key of a sort.
struct SortItem {
  uint64_t col_idx = 0;
  ColumnType col_type = ColumnType::BOOL;
  SortDirection direction = SortDirection::SortbyAsc;
  bool nullfirst = false;                // in both directions
  std::optional<std::string> collation;  // without one, or with an unknown one, text sorts by its bytes
  bool constant_size = true;             // whether the key's slot of a sort entry holds the whole value
  uint64_t prefix_size = 0;              // the bytes of that slot
  WIRE(SortItem, col_idx, col_type, direction, nullfirst, collation, constant_size, prefix_size)

  /// A key with the slot that its type needs.
  static SortItem of(uint64_t col_idx, ColumnType type, SortDirection direction, bool nullfirst,
                     std::optional<std::string> collation = {});

  bool descending() const { return direction == SortDirection::SortbyDesc; }
  /// Null if text sorts by its bytes.
  const collation::CHARSET_INFO* find_collation() const;
};

struct Sort {
  static constexpr uint64_t no_limit = UINT64_MAX;

  std::optional<ExprList> adjusted_input;  // makes the rows that are sorted from those of the input
  std::vector<SortItem> sort_columns;      // the most significant first
  std::vector<uint64_t> variant_columns;   // the positions of the keys whose slot holds only a prefix
  uint64_t entry_size = 0;                 // all slots together
  uint64_t limit = no_limit;               // nobody reads more rows than this
  WIRE(Sort, adjusted_input, sort_columns, variant_columns, entry_size, limit)

  static Sort of(std::vector<SortItem> items, std::optional<ExprList> adjusted_input = {}, uint64_t limit = no_limit);
};

/// The most rows in a block that a sort puts together.
constexpr size_t sorted_block_rows = 4096;

}  // namespace engine
