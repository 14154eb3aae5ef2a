#pragma once

#include "column/mutable_column.hpp"
#include "plan/sort/row_order.hpp"

namespace engine {

/// Picks the first `sort.limit` rows of its input, in memory.
///
/// It collects rows, and whenever there are twice as many as are wanted it sorts them and drops the later half. The
/// last row that stays is the cutoff: from then on only rows that come before it are collected, and soon these are few.
class TopNSort {
 public:
  /// The sort must outlive this.
  TopNSort(const Sort& sort, const ColumnTypes& types);

  void add(const DataBlock& block);
  /// The rows that are wanted, in sort order.
  std::vector<DataBlock> finalize() &&;

 private:
  void add_part(const DataBlock& block);
  void collect(const DataBlock& block, std::span<const uint64_t> rows);
  void cut();

  const Sort& sort_;
  RowOrder order_;
  std::vector<MutableColumn> collected_;
  std::optional<KeyedBlock> cutoff_;  // one row
};

}  // namespace engine
