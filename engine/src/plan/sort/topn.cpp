#include "plan/sort/topn.hpp"

#include <numeric>

#include "clones.hpp"
#include "plan/sort/block_sort.hpp"

namespace engine {

static std::vector<uint64_t> all_rows(size_t count) {
  std::vector<uint64_t> rows(count);
  std::iota(rows.begin(), rows.end(), 0);
  return rows;
}

/// The rows that are null, or whose value isn't `behind` the cutoff. Neither is a NaN, and nothing is behind a NaN.
template <class T, class Behind>
ALSO_FOR("avx2")
static std::vector<uint64_t> rows_not_behind(const Column& column, T cutoff, Behind behind) {
  constexpr size_t stretch = 64;
  std::span<const T> values = column.typed_array<T>();
  std::vector<uint64_t> rows;
  for (size_t start = 0; start < values.size(); start += stretch) {
    // In nearly every stretch all rows are behind, and counting them is a loop that is vectorised.
    size_t end = std::min(values.size(), start + stretch), behind_count = 0;
    for (size_t i = start; i < end; i++) behind_count += behind(values[i], cutoff);
    uint64_t valid = word_or_ones(column.validity(), start / stretch);
    if (behind_count == stretch && valid == UINT64_MAX) continue;
    for (size_t i = start; i < end; i++)
      if (!behind(values[i], cutoff) || !(valid >> i % stretch & 1)) rows.push_back(i);
  }
  return rows;
}

/// The rows that the first key doesn't rule out at a glance. No entries have to be made for the others.
static std::vector<uint64_t> candidates(const Sort& sort, const DataBlock& block, const DataBlock& cutoff) {
  if (sort.sort_columns.empty()) return {};
  const SortItem& key = sort.sort_columns[0];
  const Column &column = block.column(key.col_idx), &bound = cutoff.column(key.col_idx);
  return visit(kind_of(key.col_type), [&]<class T>() {
    if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) {
      T value = bound.typed_array<T>()[0];
      if (bound.null_count() == 0)
        return key.descending() ? rows_not_behind(column, value, std::less<T>())
                                : rows_not_behind(column, value, std::greater<T>());
    }
    return all_rows(column.len());
  });
}

TopNSort::TopNSort(const Sort& sort, const ColumnTypes& types) : sort_(sort), order_(sort) {
  for (ColumnType type : *types) collected_.emplace_back(type);
}

void TopNSort::add(const DataBlock& block) {
  if (sort_.limit == 0) return;
  // An aggregation sends all its groups in one block. Taken whole, they would all be collected and sorted.
  for (size_t start = 0, rows = block.num_rows(); start < rows; start += sorted_block_rows)
    add_part(block.slice(start, std::min(sorted_block_rows, rows - start)));
}

void TopNSort::add_part(const DataBlock& block) {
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
  if (!collected_.empty() && collected_[0].len() / 2 >= sort_.limit) cut();
}

void TopNSort::cut() {
  KeyedBlock collected = with_entries(sort_, DataBlock::from_builders(collected_));
  std::vector<uint64_t> wanted = sort_common(sort_, collected);
  cutoff_ = reorder_data(sort_, collected, std::span(wanted).last(1));
  collect(collected.block, wanted);
}

std::vector<DataBlock> TopNSort::finalize() && {
  KeyedBlock collected = with_entries(sort_, DataBlock::from_builders(collected_));
  std::vector<uint64_t> wanted = sort_common(sort_, collected);
  std::vector<DataBlock> blocks;
  for (std::span<const uint64_t> part : in_blocks(wanted)) blocks.push_back(collected.block.permute(part));
  return blocks;
}

}  // namespace engine
