#pragma once

#include "column/block_text.hpp"
#include "plan/indexscan/indexscan.hpp"

namespace engine {

/// Reads what the keys of a scan ask for, range after range.
class IndexReader {
 public:
  static constexpr size_t rows_per_fetch = 4096;

  /// Takes up the cursor that the task's last run has parked, or opens one.
  static Async<std::unique_ptr<IndexReader>> open(const IndexScan& scan, PlanExecuteContext& ctx);
  IndexReader(const IndexScan& scan, std::unique_ptr<IndexCursor> cursor);
  /// Leaves the cursor to the task's next run. A run that fails doesn't, so the next one gets a new cursor.
  void park(PlanExecuteContext& ctx);

  /// Starts over with the ranges that the keys give for these parameters.
  void seek(const ScalarExecState& state);
  /// The same in two steps. The ranges live in the scope.
  ScanRanges find_ranges(Scope& scope, const ScalarExecState& state) const;
  void seek_ranges(ScanRanges ranges);
  /// Adds at most `max_rows` more rows to the block that is being made, or fewer long ones. Returns how many: 0 at the
  /// end.
  size_t fetch(size_t max_rows = rows_per_fetch);
  /// Whether the texts that were fetched fill a block.
  bool full() const { return full_of_text(builders_); }
  /// The rows that were fetched since the last call.
  DataBlock take_block() { return DataBlock::from_builders(builders_); }

  /// Instead of fetching: has the cursor send the rows. It doesn't look at the plan, so it may outlive that.
  Async<void> scan(uint64_t parallelism, Sender<TaskOutput> output);

 private:
  /// Sets the cursor to the next range, if there is one.
  bool next_range();

  const std::optional<ScanKeys>& keys_;
  std::unique_ptr<IndexCursor> cursor_;
  std::vector<MutableColumn> builders_;
  bool has_texts_ = false;
  Scope scope_;
  ScanRanges ranges_;  // those that the cursor hasn't been set to yet
  bool in_range_ = false;
};

}  // namespace engine
