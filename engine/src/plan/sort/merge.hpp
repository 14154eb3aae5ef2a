#pragma once
// One phase of merging: the runs are paired, the pairs cut into partitions, and each partition is merged on its own.

#include "plan/sort/block_mgr.hpp"
#include "plan/sort/row_order.hpp"

namespace engine {

/// The rows `start` to `end - 1` of a run.
struct RunRange {
  uint64_t start, end;

  uint64_t size() const { return end - start; }
};

/// Rows of a pair of runs that lie next to each other once the pair is merged.
struct MergePartition {
  size_t pair;
  RunRange left, right;

  /// The number of its first row in the merged run.
  uint64_t position() const { return left.start + right.start; }
  uint64_t size() const { return left.size() + right.size(); }
};

struct MergeState {
  struct Pair {
    SBlocks left, right;
  };
  static constexpr uint64_t whole_pairs = UINT64_MAX;

  Sort sort;
  std::vector<Pair> pairs;

  /// Pairs the runs from the end of the list. An odd one gets a partner without rows, so that it is copied: the store
  /// that it lies in is written over in the next phase.
  MergeState(Sort sort, Runs runs);

  /// Cuts every pair into partitions of `part_rows` rows and a last one with the rest. There are none for rows beyond
  /// the sort's limit.
  std::vector<MergePartition> get_partitions(uint64_t part_rows) const;
};

/// What one worker has merged in a phase.
class MergeResult {
 public:
  explicit MergeResult(std::shared_ptr<BlockMgr> store) : store_(std::move(store)) {}

  /// Stores a block that starts at `position` in the merged run of a pair.
  void add(size_t pair, uint64_t position, const SortedBlock& block);

  /// The runs that the workers of a phase have made together, one for each pair.
  static Runs merge_and_finalize(std::span<const std::shared_ptr<MergeResult>> results);

 private:
  struct Piece {
    size_t pair;
    uint64_t position;
    SBlkLocation location;
  };

  std::shared_ptr<BlockMgr> store_;
  std::vector<Piece> pieces_;
};

/// Merges one partition, block by block.
class PartitionMerger {
 public:
  PartitionMerger(const MergeState& state, const MergePartition& partition);

  /// Whether all rows are merged, or all up to the sort's limit.
  bool done() const;
  void merge_next_block(MergeResult& result);

 private:
  const Sort& sort_;
  RowOrder order_;
  MergePartition rest_;
  RunReader left_, right_;
};

}  // namespace engine
