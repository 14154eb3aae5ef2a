#pragma once

#include "column/column.hpp"

/// The row numbers of a table in the order of some of its columns: ascending, NaN behind the numbers, nulls last.
/// Rows with equal keys keep their order.
class SortedIndex {
 public:
  struct KeyColumn {
    engine::Column values;
    const collation::CHARSET_INFO* collation;  // null orders text by its bytes
  };
  /// Positions in the index; `end` is the first one behind them.
  struct Entries {
    size_t begin, end;
  };

  explicit SortedIndex(std::vector<KeyColumn> columns);

  size_t key_count() const { return columns_.size(); }
  Entries all() const { return {0, columns_[0].values.len()}; }
  std::span<const uint64_t> rows(Entries entries) const {
    return {rows_.as<uint64_t>() + entries.begin, entries.end - entries.begin};
  }
  /// Whether each entry is the row of its own number, as a node delivers them for a primary key.
  bool in_table_order() const { return in_table_order_; }
  /// A column of the key, in the order of the index.
  const engine::Column& key_values(size_t i) const { return columns_[i].values; }

  /// Those of the entries that begin with the key; without any, the place where they would be. A value may be of
  /// another width than its column, or a date against a timestamp: it is compared exactly.
  Entries find(std::span<const std::optional<engine::Value>> key, Entries within) const;

 private:
  engine::Buffer rows_;
  std::vector<KeyColumn> columns_;  // in the order of the index, so that a search reads nothing else
  bool in_table_order_;
};
