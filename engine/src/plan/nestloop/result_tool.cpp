#include "plan/nestloop/result_tool.hpp"

#include "plan/evaluate.hpp"

namespace engine {

void shrink(OuterIndex& outer_index, const Column& passed) {
  size_t kept = 0;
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

bool NlJoinResultTool::check_and_cache(DataBlock outer, DataBlock inner, OuterIndex* outer_index) {
  if (join_.join_clauses) {
    Column passed = evaluate_quals(*join_.join_clauses, scalar_state(ctx_, SlotJoinColumns{outer, inner}));
    outer.shrink_unordered(passed);
    inner.shrink_unordered(passed);
    if (outer_index) shrink(*outer_index, passed);
  }
  if (outer.num_rows() == 0) return false;
  append(outer_builders_, std::move(outer.columns));
  if (!inner_types_.empty()) append(inner_builders_, std::move(inner.columns));
  return true;
}

bool NlJoinResultTool::any_match(const DataBlock& outer, size_t row, const DataBlock& inner) const {
  if (inner.num_rows() == 0) return false;
  if (!join_.join_clauses) return true;
  Column passed = evaluate_quals(*join_.join_clauses, scalar_state(ctx_, SlotSemiAntiColumns{outer, row, inner}));
  return passed.typed_array<bool>().unset() < passed.len();
}

void NlJoinResultTool::finish_inner_scan(const DataBlock& outer, size_t row, bool matched) {
  if (matched ? join_.jointype != JoinType::Semi : !keeps_unmatched(join_.jointype)) return;
  if (outer_builders_.empty())
    for (const Column& column : outer.columns) outer_builders_.emplace_back(column.atttype);
  for (size_t i = 0; i < outer_builders_.size(); i++) outer_builders_[i].extend_column_range(outer.column(i), row, 1);
  if (!matched) cache_nulls(1);
}

void NlJoinResultTool::cache_unmatched(DataBlock outer) {
  if (outer.num_rows() == 0) return;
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
  builders.clear();
  return rows;
}

Async<void> NlJoinResultTool::flush() {
  if (pending() == 0) co_return;
  DataBlock result = join_result(ctx_, join_.jointype, join_.other_clauses, join_.target_list,
                                 take_rows(outer_builders_), take_rows(inner_builders_));
  co_await send(ctx_, std::move(result));
}

}  // namespace engine
