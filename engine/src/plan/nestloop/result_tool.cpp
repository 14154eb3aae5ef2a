/*
 * Gathers joined rows in two sets of column builders, one for each side, and sends them on as
 * blocks. Pairs come in through `cache`, outer rows by themselves through `finish_inner_scan` or
 * `cache_unmatched`, and `flush` empties both sets. Pending rows are counted on the outer builders
 * alone, so where the result has inner columns, each added outer row needs an inner entry too, if
 * only a null.
 */
#include "plan/nestloop/result_tool.hpp"

#include "plan/evaluate.hpp"

namespace engine {

void shrink(OuterIndex& outer_index, const Column& passed) {
  size_t kept = 0;
  // Filtering in place works because `kept` doesn't overtake `i` while the set bits come in
  // ascending order: entries 4, 4, 7 with bits 1, 0, 1 become 4, 7.
  for_each_set(passed.typed_array<bool>(), [&](size_t i) { outer_index[kept++] = outer_index[i]; });
  outer_index.resize(kept);
}

/// The first columns become the builders, which mostly saves copying them.
static void append(std::vector<MutableColumn>& builders, std::vector<Column> columns) {
  if (builders.empty()) {
    for (Column& column : columns) builders.emplace_back(std::move(column));
  } else {
    for (size_t i = 0; i < builders.size(); i++) builders[i].extend_column(columns.at(i));
  }
}

NlJoinResultTool::NlJoinResultTool(PlanExecuteContext& ctx, const Nestloop& join, std::vector<ColumnType> inner_types)
    : ctx_(ctx), join_(join), inner_types_(std::move(inner_types)) {}

/// The inner rows that meet the join clauses.
Column NlJoinResultTool::passing(const DataBlock& outer, size_t row, const DataBlock& inner) const {
  return evaluate_quals(*join_.join_clauses, scalar_state(ctx_, SlotSemiAntiColumns{outer, row, inner}));
}

void NlJoinResultTool::cache(std::vector<Column> outer, std::vector<Column> inner) {
  append(outer_builders_, std::move(outer));
  // Without wanted types the inner builders stay empty, and the inner columns are dropped here.
  if (!inner_types_.empty()) append(inner_builders_, std::move(inner));
}

Async<bool> NlJoinResultTool::join_row(const DataBlock& outer, size_t row, DataBlock inner) {
  if (join_.join_clauses && inner.num_rows() > 0) inner.shrink_unordered(passing(outer, row, inner));
  const size_t matches = inner.num_rows(), outer_text = text_bytes(outer, row, 1);
  for (size_t start = 0, count; start < matches; start += count) {
    // The outer text counts once per repeated row: 3 rows beside 1000 bytes of outer text and 50
    // bytes of inner text make 3050. The count must be at least 1, or the loop wouldn't advance.
    count =
        rows_that_fit(matches - start, [&](size_t rows) { return rows * outer_text + text_bytes(inner, start, rows); });
    // `count` can equal `matches` only in a first round that takes everything, so the block is
    // moved only when no later round needs it.
    DataBlock part = count < matches ? inner.slice(start, count) : std::move(inner);
    cache(repeat_row_as_columns(outer.columns, row, count), std::move(part.columns));
    if (full()) co_await flush();
  }
  co_return matches > 0;
}

/// The pairs in which the clauses hold. Of the outer rows, only what these read is copied.
static Column matching(const PlanExecuteContext& ctx, const Expr& clauses, const DataBlock& outer,
                       const DataBlock& inner, const OuterIndex& outer_index) {
  std::vector<bool> read(outer.columns.size()), read_inner(inner.columns.size());
  mark_read_columns(clauses, read, read_inner);
  // The number of rows is given separately, because the clauses may read no outer column at all.
  SparseDataBlock pairs{std::vector<std::optional<Column>>(read.size()), outer_index.size()};
  for (size_t i = 0; i < read.size(); i++)
    if (read[i]) pairs.columns[i] = outer.columns[i].permute(outer_index);
  return evaluate_quals(clauses, scalar_state(ctx, SlotJoinSparseColumns{pairs, as_sparse(inner)}));
}

void NlJoinResultTool::check_and_cache(const DataBlock& outer, DataBlock inner, OuterIndex& outer_index) {
  if (join_.join_clauses) {
    Column passed = matching(ctx_, *join_.join_clauses, outer, inner, outer_index);
    // Block and index are filtered by the same result, since entry k has to name the outer row of
    // inner row k.
    inner.shrink_unordered(passed);
    shrink(outer_index, passed);
  }
  if (!outer_index.empty()) cache(outer.permute(outer_index).columns, std::move(inner.columns));
}

bool NlJoinResultTool::any_match(const DataBlock& outer, size_t row, const DataBlock& inner) const {
  if (inner.num_rows() == 0) return false;
  if (!join_.join_clauses) return true;
  Column passed = passing(outer, row, inner);
  // One set entry is enough: 4 unset of 5 is a match, 5 of 5 is none.
  return passed.typed_array<bool>().unset() < passed.len();
}

void NlJoinResultTool::finish_inner_scan(const DataBlock& outer, size_t row, bool matched) {
  // With a match, only a semi join adds the outer row here, as `join_row` has already added the
  // pairs of the others that give any. Without one, the join type decides.
  if (matched ? join_.jointype != JoinType::Semi : !keeps_unmatched(join_.jointype)) return;
  if (outer_builders_.empty())
    for (const Column& column : outer.columns) outer_builders_.emplace_back(column.atttype);
  for (size_t i = 0; i < outer_builders_.size(); i++) outer_builders_[i].extend_column_range(outer.column(i), row, 1);
  if (!matched) cache_nulls(1);
}

void NlJoinResultTool::cache_unmatched(DataBlock outer) {
  if (outer.num_rows() == 0) return;
  // The rows are counted before the next line moves the columns away.
  cache_nulls(outer.num_rows());
  append(outer_builders_, std::move(outer.columns));
}

void NlJoinResultTool::cache_nulls(size_t rows) {
  if (inner_builders_.empty())
    for (ColumnType type : inner_types_) inner_builders_.emplace_back(type);
  for (MutableColumn& builder : inner_builders_) builder.push_nulls(rows);
}

static SparseDataBlock take_rows(std::vector<MutableColumn>& builders) {
  SparseDataBlock rows = as_sparse(DataBlock::from_builders(builders));
  // Empty builders bring `pending` back to 0 and let the next `append` take over its columns
  // whole.
  builders.clear();
  return rows;
}

Async<void> NlJoinResultTool::flush() {
  if (pending() == 0) co_return;
  co_await send_join_result(ctx_, join_.jointype, join_.other_clauses, join_.target_list, take_rows(outer_builders_),
                            take_rows(inner_builders_));
}

}  // namespace engine
