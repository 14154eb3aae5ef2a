#include "plan/sort/topn.hpp"

#include <numeric>

#include "clones.hpp"
#include "column/block_text.hpp"
#include "plan/sort/block_sort.hpp"

namespace engine {

/// Longer runs would spare phases of merging, but so many collated texts take 20 ms to sort, and a cancel waits for
/// that.
static constexpr size_t first_run_rows = 4 * sorted_block_rows;

static std::vector<uint64_t> all_rows(size_t count) {
  std::vector<uint64_t> rows(count);
  std::iota(rows.begin(), rows.end(), 0);
  return rows;
}

/// Lists the rows that are null, or whose value isn't `behind` the cutoff. Neither is a NaN, and nothing is behind a
/// NaN. `rows` must have room for all: this may not throw (clones.hpp).
template <class T, class Behind>
ALSO_FOR("avx2")
static void list_rows_not_behind(std::span<const T> values, const Bitmap& validity, T cutoff, Behind behind,
                                 std::vector<uint64_t>& rows) {
  constexpr size_t stretch = 64;
  for (size_t start = 0; start < values.size(); start += stretch) {
    // In nearly every stretch all rows are behind, and counting them is a loop that is vectorised.
    size_t end = std::min(values.size(), start + stretch), behind_count = 0;
    for (size_t i = start; i < end; i++) behind_count += behind(values[i], cutoff);
    uint64_t valid = word_or_ones(validity, start / stretch);
    if (behind_count == stretch && valid == UINT64_MAX) continue;
    for (size_t i = start; i < end; i++)
      if (!behind(values[i], cutoff) || !(valid >> i % stretch & 1)) rows.push_back(i);
  }
}

/// The rows that the first key doesn't rule out at a glance. No entries have to be made for the others.
static std::vector<uint64_t> candidates(const Sort& sort, const DataBlock& block, const DataBlock& cutoff) {
  if (sort.sort_columns.empty()) return {};
  const SortItem& key = sort.sort_columns[0];
  const Column &column = block.column(key.col_idx), &bound = cutoff.column(key.col_idx);
  return visit(kind_of(key.col_type), [&]<class T>() {
    if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) {
      std::span<const T> values = column.typed_array<T>();
      T value = bound.typed_array<T>()[0];
      if (bound.null_count() == 0) {
        std::vector<uint64_t> rows;
        rows.reserve(values.size());
        if (key.descending())
          list_rows_not_behind(values, column.validity(), value, std::less<T>(), rows);
        else
          list_rows_not_behind(values, column.validity(), value, std::greater<T>(), rows);
        return rows;
      }
    }
    return all_rows(column.len());
  });
}

void TopNSort::Run::append(SortedBlock block) {
  rows += block.block.num_rows();
  blocks.push_back(std::move(block));
}

BlockRange TopNSort::Run::front() const { return {blocks[0], start, blocks[0].block.num_rows()}; }

void TopNSort::Run::drop_front(size_t count) {
  rows -= count;
  start += count;
  if (start < blocks[0].block.num_rows()) return;
  blocks.pop_front();
  start = 0;
}

TopNSort::TopNSort(const PlanExecuteContext& ctx, const Sort& sort, const ColumnTypes& types)
    : ctx_(ctx), sort_(sort), order_(sort), collected_(types->begin(), types->end()) {}

Async<void> TopNSort::add(DataBlock block) {
  if (sort_.limit == 0 || collected_.empty()) co_return;
  // A remote executor's aggregation may send all its groups in one block.
  for (size_t start = 0, count; start < block.num_rows(); start += count) {
    if (start > 0) co_await give_way(ctx_);
    count = part_rows(block, start, block.num_rows() - start);
    collect_before_cutoff(block.slice(start, count));

    if (collected_[0].len() >= std::min(sort_.limit, first_run_rows) || full_of_text(collected_)) sort_collected();
    while (runs_.size() > 1 && 2 * runs_.back().rows > runs_[runs_.size() - 2].rows) co_await merge_last_runs();
  }
}

void TopNSort::collect_before_cutoff(const DataBlock& block) {
  if (!cutoff_) return collect(block, all_rows(block.num_rows()));

  std::vector<uint64_t> rows = candidates(sort_, block, cutoff_->block);
  if (rows.empty()) return;
  KeyedBlock keyed = with_entries(sort_, rows.size() < block.num_rows() ? block.permute(rows) : block);
  rows.clear();
  for (size_t i = 0; i < keyed.block.num_rows(); i++)
    if (order_.compare_tuple(keyed, i, *cutoff_, 0) < 0) rows.push_back(i);
  collect(keyed.block, rows);
}

void TopNSort::collect(const DataBlock& block, std::span<const uint64_t> rows) {
  for (size_t i = 0; i < collected_.size(); i++) collected_[i].extend_indexed_column(block.column(i), rows);
}

void TopNSort::sort_collected() {
  KeyedBlock collected = with_entries(sort_, DataBlock::from_builders(collected_));
  std::vector<uint64_t> wanted = sort_common(sort_, collected);
  Run run;
  for (std::span<const uint64_t> part : in_blocks(wanted)) run.append(reorder_data(sort_, collected, part));
  hold(std::move(run));
}

Async<void> TopNSort::merge_last_runs() {
  Run &earlier = runs_[runs_.size() - 2], &later = runs_.back(), merged;
  for (size_t rows = std::min(sort_.limit, earlier.rows + later.rows); merged.rows < rows;) {
    if (merged.rows > 0) co_await give_way(ctx_);
    merged.append(merge_block(earlier, later, std::min(sorted_block_rows, rows - merged.rows)));
  }
  runs_.resize(runs_.size() - 2);
  hold(std::move(merged));
}

/// Takes the next rows out of the two runs. Of equal rows the earlier comes first.
SortedBlock TopNSort::merge_block(Run& earlier, Run& later, size_t most_rows) const {
  BlockMerger merged(sort_, order_, most_rows);
  while (!merged.full()) {
    if (earlier.rows == 0 || later.rows == 0) {
      Run& rest = earlier.rows == 0 ? later : earlier;
      rest.drop_front(merged.append(rest.front()));
    } else {
      BlockMerger::Taken taken = merged.merge(later.front(), earlier.front());
      later.drop_front(taken.left);
      earlier.drop_front(taken.right);
    }
  }
  return std::move(merged).finish();
}

void TopNSort::hold(Run run) {
  if (run.rows == sort_.limit) {
    uint64_t last = run.blocks.back().block.num_rows() - 1;
    cutoff_ = reorder_data(sort_, run.blocks.back(), {&last, 1});
  }
  runs_.push_back(std::move(run));
}

Async<std::vector<DataBlock>> TopNSort::finalize() {
  if (!collected_.empty() && collected_[0].len() > 0) sort_collected();
  while (runs_.size() > 1) co_await merge_last_runs();
  std::vector<DataBlock> blocks;
  for (Run& run : runs_)
    for (SortedBlock& sorted : run.blocks) blocks.push_back(std::move(sorted.block));
  co_return blocks;
}

}  // namespace engine
