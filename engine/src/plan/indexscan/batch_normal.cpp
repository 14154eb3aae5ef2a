// Only the index is read row by row. The inner rows of many outer rows are collected, and then filtered, projected
// and joined together, with the nest parameters as columns beside them.

#include "plan/indexscan/batch.hpp"

namespace engine {

/// With more inner rows than this collected, they are joined.
constexpr size_t join_above = 4096;

namespace {

/// The ranges of one outer row after the other. They are worked out some rows ahead, so that lookups follow each other
/// closely: the processor then waits for the memory of one while it works on the next.
class RangesAhead {
 public:
  explicit RangesAhead(const Lookups& batch) : batch_(batch) {}

  ScanRanges of_row(size_t row) {
    if (row % ranges_.size() == 0) {
      scope_.reset();
      for (size_t i = 0; i < ranges_.size() && row + i < batch_.outer.num_rows(); i++)
        ranges_[i] = batch_.reader.find_ranges(scope_, batch_.nest_values.state_of_row(row + i));
    }
    return ranges_[row % ranges_.size()];
  }

 private:
  const Lookups& batch_;
  Scope scope_;
  std::array<ScanRanges, 32> ranges_;
};

}  // namespace

/// Joins inner rows with the outer rows that they were read for, and notes which of those have found a match.
static void join_rows(const Lookups& batch, DataBlock inner, OuterIndex outer_index, MatchedRows& matched) {
  inner = batch_project(batch.scan, std::move(inner), batch.nest_values.of_rows(outer_index), &outer_index);
  if (outer_index.empty()) return;
  batch.results.check_and_cache(batch.outer, std::move(inner), outer_index);
  if (batch.join.jointype == JoinType::Left) matched.mark(outer_index);
}

/// Joins the rows that the reader holds: all at once, unless the outer rows are too long to be repeated so often.
static Async<void> join_accumulated_rows(const Lookups& batch, OuterIndex& outer_index, MatchedRows& matched) {
  DataBlock inner = batch.reader.take_block();
  for (size_t start = 0, count; start < outer_index.size(); start += count) {
    std::span rest = std::span(outer_index).subspan(start);
    count = rows_that_fit(rest.size(), [&](size_t first) { return text_bytes(batch.outer, rest.first(first)); });
    DataBlock part = count < outer_index.size() ? inner.slice(start, count) : std::move(inner);
    join_rows(batch, std::move(part), OuterIndex(rest.begin(), rest.begin() + count), matched);
    if (batch.results.full()) co_await batch.results.flush();
    co_await give_way(batch.ctx);
  }
  outer_index.clear();
}

Async<void> execute_batch_normal_join(const Lookups& batch) {
  RangesAhead ranges(batch);
  OuterIndex outer_index;
  size_t rows = batch.outer.num_rows();
  MatchedRows matched(rows);
  for (size_t row = 0; row < rows; row++) {
    if ((row + 1) % lookups_per_turn == 0) co_await give_way(batch.ctx);
    batch.reader.seek_ranges(ranges.of_row(row));
    while (size_t found = batch.reader.fetch()) {
      while (found-- > 0) outer_index.push_back(row);
      if (outer_index.size() <= join_above && !batch.reader.full()) continue;
      fail_if_canceled(batch.ctx, "Task canceled");
      co_await join_accumulated_rows(batch, outer_index, matched);
    }
  }
  co_await join_accumulated_rows(batch, outer_index, matched);
  if (batch.join.jointype == JoinType::Left)
    batch.results.cache_unmatched(batch.outer.permute(matched.unmatched(0, rows)));
}

}  // namespace engine
