#pragma once
// Making one sorted block from the rows of others. The entries decide which side each row comes from; the columns then
// follow these choices, one after the other.

#include "column/block_text.hpp"
#include "column/mutable_column.hpp"
#include "plan/sort/row_order.hpp"

namespace engine {

/// The rows `start` to `end - 1` of a block.
struct BlockRange {
  const SortedBlock& sorted;
  size_t start, end;
};

/// How many of `count` rows from `start` on make a block: `sorted_block_rows` at most, or fewer long ones.
size_t part_rows(const DataBlock& block, size_t start, size_t count);

class BlockMerger {
 public:
  struct Taken {
    size_t left, right;
  };

  /// For a block of `rows` rows, `sorted_block_rows` at most. Long rows fill it sooner.
  BlockMerger(const Sort& sort, const RowOrder& order, size_t rows)
      : order_(order), entry_size_(sort.entry_size), rows_(rows), entries_(entry_size_, rows) {}

  bool full() const { return filled_ == rows_ || full_of_text(builders_); }
  /// Takes rows until the block is full or one of the ranges is used up; of long rows, only some. Of equal rows the
  /// right one comes first.
  Taken merge(BlockRange left, BlockRange right);
  /// Takes as many rows as there is room for, and tells how many.
  size_t append(const BlockRange& range);
  SortedBlock finish() &&;

 private:
  template <size_t Words>
  Taken merge_entries(const BlockRange& left, const BlockRange& right, uint8_t* choices);
  std::vector<MutableColumn>& builders_like(const DataBlock& block);

  const RowOrder& order_;
  size_t entry_size_, rows_, filled_ = 0;
  SortEntries entries_;
  std::vector<MutableColumn> builders_;
};

}  // namespace engine
