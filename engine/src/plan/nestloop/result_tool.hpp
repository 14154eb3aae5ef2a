#pragma once

#include "column/mutable_column.hpp"
#include "plan/nestloop/nestloop.hpp"

namespace engine {

/// For each row of an inner block, the outer row that it was read for.
using OuterIndex = std::vector<uint64_t>;
/// Keeps the entries for which the result of `evaluate_quals` is true.
void shrink(OuterIndex& outer_index, const Column& passed);

/// Makes the result of a nested loop. It collects rows until they are worth a block, so that few matches per outer row
/// don't make tiny blocks: whoever adds rows calls `flush` when it is `full`, and at the end.
class NlJoinResultTool {
 public:
  /// Without `inner_types` no column of the inner side is wanted, whatever its blocks hold.
  NlJoinResultTool(PlanExecuteContext& ctx, const Nestloop& join, std::vector<ColumnType> inner_types);

  /// For inner and left joins: adds the pairs of rows at equal positions that meet the join clauses, and says whether
  /// there were any. An `outer_index` is left with their entries.
  bool check_and_cache(DataBlock outer, DataBlock inner, OuterIndex* outer_index = nullptr);
  /// For semi and anti joins: whether some inner row matches the outer one.
  bool any_match(const DataBlock& outer, size_t row, const DataBlock& inner) const;
  /// Adds what an outer row gives by itself, once it is known whether it has a match.
  void finish_inner_scan(const DataBlock& outer, size_t row, bool matched);
  /// Adds outer rows of a left join that have no match.
  void cache_unmatched(DataBlock outer);

  bool full() const { return pending() > flush_above; }
  /// Sends the rows that were added, filtered and projected, even if the filter leaves none.
  Async<void> flush();

 private:
  static constexpr size_t flush_above = 1024;

  size_t pending() const { return outer_builders_.empty() ? 0 : outer_builders_[0].len(); }
  void cache_nulls(size_t rows);

  PlanExecuteContext& ctx_;
  const Nestloop& join_;
  std::vector<ColumnType> inner_types_;
  std::vector<MutableColumn> outer_builders_, inner_builders_;  // none while no row is pending
};

}  // namespace engine
