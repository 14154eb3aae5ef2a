/*
 * Filters by a BOOL column: it becomes one bitmap, and the rows whose bit is set are copied into a
 * replacement column.
 */
#include "column/data_block.hpp"
#include "column/mutable_column.hpp"

namespace engine {

/// The rows for which the filter is valid and true.
static Bitmap kept_rows(const Column& filter) { return both_set(filter.typed_array<bool>(), filter.validity()); }

static void keep_rows(Column& column, const Bitmap& keep) {
  if (keep.all_set()) return;
  MutableColumn kept(column.atttype);
  kept.extend_filtered_column(column, keep);
  column = kept.task_as_column();
}

void Column::shrink(const Column& filter) { keep_rows(*this, kept_rows(filter)); }

void DataBlock::shrink_unordered(const Column& filter) {
  // Worked out before a column is replaced, since the filter may be one of this block's own
  // columns.
  Bitmap keep = kept_rows(filter);
  for (Column& column : columns) keep_rows(column, keep);
}

void SparseDataBlock::shrink(const Column& filter) {
  Bitmap keep = kept_rows(filter);
  if (keep.all_set()) return;
  for (auto& column : columns)
    if (column) keep_rows(*column, keep);
  // 10 rows with 3 unset bits leave 7.
  tuples = keep.size() - keep.unset();
}

}  // namespace engine
