/*
 * Merges rows in two passes. The first compares entries, copies the lesser one out and notes the
 * choice as a byte; the second builds the columns from these bytes without comparing again.
 * Successive calls of merge and append fill the same entries and builders, with `filled_` as their
 * common write position. Once the block is full, finish moves the entries out, which ends the use
 * of the merger.
 */
#include "plan/sort/block_merge.hpp"

#include <x86gprintrin.h>

namespace engine {

size_t part_rows(const DataBlock& block, size_t start, size_t count) {
  return rows_that_fit(std::min(sorted_block_rows, count),
                       [&](size_t first) { return text_bytes(block, start, first); });
}

/// Compares the first `Words` words of the entries as one long number, and the whole rows only if these tie and there
/// is more to them. Which side comes next can't be foreseen, so nothing branches on it.
template <size_t Words>
BlockMerger::Taken BlockMerger::merge_entries(const BlockRange& left, const BlockRange& right, uint8_t* choices) {
  const KeyGroup& group = order_.key_groups()[0];
  // The words settle the order alone only if the first key group has no values to compare behind
  // it and fits into them. Otherwise a tie goes to compare_tuple.
  const bool words_decide = !group.variant && group.end <= 8 * Words;
  // Cuts off the bytes behind the group. With `group.end` 13 and two words, the mask keeps 13 - 8
  // = 5 bytes of the second word.
  const uint64_t last_mask = SortEntries::word_mask(group.end - 8 * (Words - 1));
  auto word = [=](const uint8_t* entry, size_t i) {
    return SortEntries::word(entry + 8 * i) & (i == Words - 1 ? last_mask : UINT64_MAX);
  };

  const size_t entry_size = entry_size_, room = rows_ - filled_;
  const size_t left_rows = left.end - left.start, right_rows = right.end - right.start;
  const uint8_t *a = left.sorted.entries[left.start], *b = right.sorted.entries[right.start];
  uint8_t* to = entries_[filled_];
  size_t count = 0, from_left = 0;
  // So many rows can be taken without asking whether a side has run out.
  while (size_t steps = std::min({room - count, left_rows - from_left, right_rows - (count - from_left)})) {
    // With ample room, 10 rows on the left and 30 on the right, the first round takes 10 steps. If
    // 4 of them come from the left, the next round takes min(6, 24) = 6.
    for (size_t end = count + steps; count < end; count++, to += entry_size) {
      uint8_t less = 0;  // the borrow of a - b
      unsigned long long unused;
      // Subtracts from the last word to the first, since the first is the most significant. The
      // final borrow is 1 just when a < b, so a tie leaves 0 and takes the right row.
      for (size_t i = Words; i-- > 0;) less = _subborrow_u64(less, word(a, i), word(b, i), &unused);
      if (!words_decide) {
        uint64_t differences = 0;
        for (size_t i = 0; i < Words; i++) differences |= word(a, i) ^ word(b, i);
        if (differences == 0)
          less = order_.compare_tuple(left.sorted, left.start + from_left, right.sorted,
                                      right.start + count - from_left) < 0;
      }
      choices[count] = less;
      from_left += less;
      SortEntries::copy(to, less ? a : b, entry_size);
      // Negating `less` gives all ones or zero, so `step` is the entry size or 0 and just one of
      // the two pointers advances.
      size_t step = entry_size & -size_t(less);
      a += step;
      b += entry_size - step;
    }
  }
  return {from_left, count - from_left};
}

BlockMerger::Taken BlockMerger::merge(BlockRange left, BlockRange right) {
  // The ranges are copies, so the cut stays in here; the caller must advance its own ranges by the
  // counts returned.
  for (BlockRange* range : {&left, &right})
    range->end = range->start + part_rows(range->sorted.block, range->start, range->end - range->start);
  // Large enough, as at most `rows_ - filled_` choices are made and `rows_` is no more than
  // `sorted_block_rows`.
  uint8_t choices[sorted_block_rows];
  size_t key_bytes = order_.key_groups()[0].end;
  Taken taken = key_bytes <= 8    ? merge_entries<1>(left, right, choices)
                : key_bytes <= 16 ? merge_entries<2>(left, right, choices)
                : key_bytes <= 24 ? merge_entries<3>(left, right, choices)
                                  : merge_entries<4>(left, right, choices);
  size_t count = taken.left + taken.right;
  auto& builders = builders_like(left.sorted.block);
  for (size_t i = 0; i < builders.size(); i++)
    builders[i].merge_column(left.sorted.block.columns[i], left.start, right.sorted.block.columns[i], right.start,
                             {choices, count});
  filled_ += count;
  return taken;
}

size_t BlockMerger::append(const BlockRange& range) {
  size_t count = part_rows(range.sorted.block, range.start, std::min(rows_ - filled_, range.end - range.start));
  std::memcpy(entries_[filled_], range.sorted.entries[range.start], count * entry_size_);
  auto& builders = builders_like(range.sorted.block);
  for (size_t i = 0; i < builders.size(); i++)
    builders[i].extend_column_range(range.sorted.block.columns[i], range.start, count);
  filled_ += count;
  return count;
}

// Made on first use, because the column types are known only from a block.
std::vector<MutableColumn>& BlockMerger::builders_like(const DataBlock& block) {
  if (builders_.empty())
    for (const Column& column : block.columns) builders_.emplace_back(column.atttype, rows_);
  return builders_;
}

SortedBlock BlockMerger::finish() && { return {std::move(entries_), DataBlock::from_builders(builders_)}; }

}  // namespace engine
