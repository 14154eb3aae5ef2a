/*
 * Merges pairs of runs in pieces that can be worked on independently. get_partitions finds by
 * binary search where to cut both runs of a pair, and a PartitionMerger walks through one
 * partition with readers of its own, handing finished blocks to a MergeResult. At the end
 * merge_and_finalize orders the pieces of all results by pair and position and strings them
 * together as the runs of the next phase.
 */
#include "plan/sort/merge.hpp"

#include "plan/sort/block_merge.hpp"

namespace engine {

MergeState::MergeState(Sort sort, Runs runs) : sort(std::move(sort)) {
  // Five runs give the pairs (4, 3) and (2, 1), and run 0 is left over.
  for (size_t end = runs.size(); end >= 2; end -= 2)
    pairs.push_back({std::move(runs[end - 1]), std::move(runs[end - 2])});
  if (runs.size() % 2 == 1) pairs.push_back({std::move(runs[0]), {}});
}

/// How many of the first `rows` rows of the merged pair come from the left run. It is no fewer than those before
/// `rest.left`, and likewise on the right.
static uint64_t left_share(const RowOrder& order, const MergeState::Pair& pair, const MergePartition& rest,
                           uint64_t rows) {
  RunReader left(pair.left), right(pair.right);
  // What the right run can't supply must come from the left: for 100 rows and a right range ending
  // at 30, at least 70.
  uint64_t low = std::max(rest.left.start, rows - std::min(rows, rest.right.end));
  uint64_t high = std::min(rest.left.end, rows - rest.right.start);
  while (low < high) {
    // Is the next row on the left due before the last one that the right run would give?
    uint64_t share = low + (high - low) / 2;
    // The bounds keep both rows inside `rest`: `share` is below `high`, and `rows - share - 1` is
    // at least `rest.right.start` and below `rest.right.end`.
    size_t left_row = left.seek(share), right_row = right.seek(rows - share - 1);
    // A tie counts for the left. The search ends where no row before the cut sorts after one
    // behind it, on either side.
    if (order.compare_tuple(left.current(), left_row, right.current(), right_row) <= 0)
      low = share + 1;
    else
      high = share;
  }
  return low;
}

std::vector<MergePartition> MergeState::get_partitions(uint64_t part_rows) const {
  RowOrder order(sort);
  std::vector<MergePartition> partitions;
  for (size_t i = 0; i < pairs.size(); i++) {
    MergePartition rest{i, {0, pairs[i].left.total()}, {0, pairs[i].right.total()}};
    while (rest.size() > 0 && rest.position() < sort.limit) {
      // Taking the minimum before adding keeps `whole_pairs` from overflowing the sum.
      uint64_t end = rest.position() + std::min(part_rows, rest.size());
      uint64_t left_end = left_share(order, pairs[i], rest, end), right_end = end - left_end;
      // The last partition may reach past the limit: with parts of 100 rows and a limit of 250, it
      // covers rows 200 to 299 if there are that many.
      partitions.push_back({i, {rest.left.start, left_end}, {rest.right.start, right_end}});
      rest.left.start = left_end;
      rest.right.start = right_end;
    }
  }
  return partitions;
}

void MergeResult::add(size_t pair, uint64_t position, const SortedBlock& block) {
  pieces_.push_back({pair, position, store_->add(block)});
}

Runs MergeResult::merge_and_finalize(std::span<const std::shared_ptr<MergeResult>> results) {
  std::vector<Piece> pieces;
  for (const auto& result : results) pieces.insert(pieces.end(), result->pieces_.begin(), result->pieces_.end());
  // Workers finish blocks in any order, but append numbers the rows of a run by the order in which
  // blocks arrive.
  std::ranges::sort(pieces, {}, [](const Piece& piece) { return std::pair(piece.pair, piece.position); });
  Runs runs;
  for (const Piece& piece : pieces) {
    // Position 0 marks the first piece of a pair, so a new run starts there.
    if (piece.position == 0) runs.emplace_back();
    runs.back().append(piece.location);
  }
  return runs;
}

PartitionMerger::PartitionMerger(const MergeState& state, const MergePartition& partition)
    : sort_(state.sort),
      order_(sort_),
      rest_(partition),
      left_(state.pairs[partition.pair].left),
      right_(state.pairs[partition.pair].right) {}

bool PartitionMerger::done() const { return rest_.size() == 0 || rest_.position() >= sort_.limit; }

/// The rows of the range that lie in its first block.
static BlockRange first_block(RunReader& run, const RunRange& range) {
  // Seek comes first, as it loads the block that current() refers to. That reference holds until a
  // seek loads another block.
  size_t start = run.seek(range.start);
  return {run.current(), start, std::min(run.current().block.num_rows(), start + range.size())};
}

void PartitionMerger::merge_next_block(MergeResult& result) {
  // Taken before the loop, which moves the starts that it is computed from.
  uint64_t position = rest_.position();
  // Room for no more than the rows that remain, so the merger is full by the time both sides are
  // empty.
  BlockMerger merged(sort_, order_, std::min(rest_.size(), sorted_block_rows));
  while (!merged.full()) {
    if (rest_.left.size() == 0) {
      rest_.right.start += merged.append(first_block(right_, rest_.right));
    } else if (rest_.right.size() == 0) {
      rest_.left.start += merged.append(first_block(left_, rest_.left));
    } else {
      // Stops at the end of either block, or earlier; the next round seeks again and so moves on
      // to the following block.
      auto [from_left, from_right] = merged.merge(first_block(left_, rest_.left), first_block(right_, rest_.right));
      rest_.left.start += from_left;
      rest_.right.start += from_right;
    }
  }
  result.add(rest_.pair, position, std::move(merged).finish());
}

}  // namespace engine
