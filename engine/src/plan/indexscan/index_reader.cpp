/*
 * Drives an index cursor through a list of key ranges. After open, seek works out the ranges and
 * sets the cursor to the first; then either fetch collects rows in the builders or scan has the
 * cursor send them. Both move on through next_range, which uses up the list, so another pass needs
 * another seek. Once park has moved the cursor out, the reader can't read any more.
 */
#include "plan/indexscan/index_reader.hpp"

#include "plan/reusable_state.hpp"

namespace engine {

namespace {

struct IndexScanReusableState : PlanResuableState {
  std::unique_ptr<IndexCursor> cursor;
};

Async<std::unique_ptr<IndexCursor>> open_cursor(const IndexScan& scan, const PlanExecuteContext& ctx) {
  if (!INDEX_CURSOR_OPEN) fault("only a remote executor can scan an index");
  const IndexInfo& index = scan.index;
  std::unique_ptr<IndexCursor> cursor = co_await INDEX_CURSOR_OPEN(ctx.session, index.schema, index.table, index.name,
                                                                   scan.index_only, scan.snapshot_donor);
  std::vector<std::string> columns = cursor->key_columns();
  // The cursor may name more columns than belong to the key, so the list is cut before the
  // comparison: (a, b, c) with a key count of 2 is checked as (a, b). The min keeps resize from
  // adding empty names.
  columns.resize(std::min(columns.size(), cursor->key_count()));
  if (columns != index.columns)
    throw Error::internal(wire::debug(index) + "' s definetion is inconsistent with storage");
  cursor->set_read_fields(scan.read_fields);
  co_return cursor;
}

void set_scan_range(IndexCursor& cursor, const OneScanRange& range) {
  // An empty key sets no bound, so without the reset the last range's bound would stay in force on
  // that side.
  cursor.reset_range();
  if (!range.lower.empty()) cursor.set_lower_bound(range.lower, range.lower_inclusive);
  if (!range.upper.empty()) cursor.set_upper_bound(range.upper, range.upper_inclusive);
}

}  // namespace

Async<std::unique_ptr<IndexReader>> IndexReader::open(const IndexScan& scan, PlanExecuteContext& ctx) {
  // The move leaves the task's state without a cursor until park. A parked cursor skips
  // open_cursor, so it keeps the read fields it was first given.
  std::unique_ptr<IndexCursor> cursor = std::move(reusable_state<IndexScanReusableState>(ctx).cursor);
  if (!cursor) cursor = co_await open_cursor(scan, ctx);
  co_return std::make_unique<IndexReader>(scan, std::move(cursor));
}

IndexReader::IndexReader(const IndexScan& scan, std::unique_ptr<IndexCursor> cursor)
    : keys_(scan.scankeys), cursor_(std::move(cursor)) {
  for (const auto& [name, type] : scan.read_fields) {
    builders_.emplace_back(type);
    has_texts_ |= type == ColumnType::BINARY;
  }
}

void IndexReader::park(PlanExecuteContext& ctx) {
  reusable_state<IndexScanReusableState>(ctx).cursor = std::move(cursor_);
}

void IndexReader::seek(const ScalarExecState& state) {
  // This invalidates the ranges of the last seek, which ranges_ may still point to until
  // seek_ranges replaces it.
  scope_.reset();
  seek_ranges(find_ranges(scope_, state));
}

ScanRanges IndexReader::find_ranges(Scope& scope, const ScalarExecState& state) const {
  // A range with two empty keys is open on both sides. It is static because the returned span
  // outlives this call.
  static constexpr OneScanRange whole_index[1] = {};
  return keys_ ? keys_->eval_scan_ranges(scope, state) : whole_index;
}

void IndexReader::seek_ranges(ScanRanges ranges) {
  ranges_ = ranges;
  in_range_ = next_range();
}

bool IndexReader::next_range() {
  if (ranges_.empty()) return false;
  set_scan_range(*cursor_, ranges_.front());
  ranges_ = ranges_.subspan(1);
  return true;
}

size_t IndexReader::fetch(size_t max_rows) {
  // Only the cursor knows how long its next texts are. So it is asked for few at first, and then for as many again.
  constexpr size_t first_texts = 64;
  size_t rows = 0;
  // The size check waits for the first row of this call. Otherwise full builders would make it
  // return 0, which means the end.
  while (in_range_ && rows < max_rows && !(rows > 0 && full())) {
    // With texts and 4096 rows allowed, full fetches ask for 64, 64, 128, 256 and so on.
    const size_t wanted = std::min(max_rows - rows, has_texts_ ? std::max(rows, first_texts) : max_rows);
    const size_t found = cursor_->fetch(builders_, wanted);
    rows += found;
    if (found == 0) in_range_ = next_range();
    // A short fetch ends the call once it has rows, but the range ends only when a fetch finds
    // nothing. With no rows yet, the loop goes on to the next range.
    if (rows > 0 && found < wanted) break;
  }
  return rows;
}

Async<void> IndexReader::scan(uint64_t parallelism, Sender<TaskOutput> output) {
  for (; in_range_ && !output.closed(); in_range_ = next_range()) co_await cursor_->scan(parallelism, output);
}

}  // namespace engine
