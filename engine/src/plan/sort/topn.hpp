#pragma once

#include <deque>

#include "column/mutable_column.hpp"
#include "plan/node.hpp"
#include "plan/sort/block_merge.hpp"

namespace engine {

/// Picks the first `sort.limit` rows of its input, in memory.
///
/// It collects some thousand rows at most, or fewer long ones, and sorts them into a run. Runs of about equal length
/// are merged, block by block, and no run keeps more rows than are wanted. The last row of one that has as many is the
/// cutoff: from then on only rows that come before it are collected, and soon these are few.
class TopNSort {
 public:
  /// The context and the sort must outlive this.
  TopNSort(const PlanExecuteContext& ctx, const Sort& sort, const ColumnTypes& types);

  Async<void> add(DataBlock block);
  /// The rows that are wanted, in sort order.
  Async<std::vector<DataBlock>> finalize();

 private:
  /// A sorted run in memory. No block is empty.
  struct Run {
    std::deque<SortedBlock> blocks;
    size_t rows = 0;
    size_t start = 0;  // the rows of the first block that are dropped

    void append(SortedBlock block);
    /// The first rows: those that lie in one block.
    BlockRange front() const;
    void drop_front(size_t count);
  };

  void collect_before_cutoff(const DataBlock& block);
  void collect(const DataBlock& block, std::span<const uint64_t> rows);
  void sort_collected();
  Async<void> merge_last_runs();
  SortedBlock merge_block(Run& earlier, Run& later, size_t most_rows) const;
  void hold(Run run);

  const PlanExecuteContext& ctx_;
  const Sort& sort_;
  RowOrder order_;
  std::vector<MutableColumn> collected_;
  std::deque<Run> runs_;              // in the order of the input; each has at most half the rows of the one before
  std::optional<KeyedBlock> cutoff_;  // one row
};

}  // namespace engine
