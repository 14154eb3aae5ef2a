#pragma once

#include "column/block_text.hpp"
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

  // For inner and left joins.

  /// Adds the outer row beside each inner one that meets the join clauses, and says whether there were any. It flushes
  /// by itself: the row may hold long texts, and is repeated only for matches.
  Async<bool> join_row(const DataBlock& outer, size_t row, DataBlock inner);
  /// Adds the pairs of inner rows and the outer ones that they were read for, if they meet the join clauses, and leaves
  /// `outer_index` with their entries.
  void check_and_cache(const DataBlock& outer, DataBlock inner, OuterIndex& outer_index);

  /// For semi and anti joins: whether some inner row matches the outer one.
  bool any_match(const DataBlock& outer, size_t row, const DataBlock& inner) const;
  /// Adds what an outer row gives by itself, once it is known whether it has a match.
  void finish_inner_scan(const DataBlock& outer, size_t row, bool matched);
  /// Adds outer rows of a left join that have no match.
  void cache_unmatched(DataBlock outer);

  bool full() const {
    return pending() > flush_above || full_of_text(outer_builders_) || full_of_text(inner_builders_);
  }
  /// Sends the rows that were added, filtered and projected, even if the filter leaves none.
  Async<void> flush();

 private:
  static constexpr size_t flush_above = 1024;

  size_t pending() const { return outer_builders_.empty() ? 0 : outer_builders_[0].len(); }
  Column passing(const DataBlock& outer, size_t row, const DataBlock& inner) const;
  void cache(std::vector<Column> outer, std::vector<Column> inner);
  void cache_nulls(size_t rows);

  PlanExecuteContext& ctx_;
  const Nestloop& join_;
  std::vector<ColumnType> inner_types_;
  std::vector<MutableColumn> outer_builders_, inner_builders_;  // none while no row is pending
};

}  // namespace engine
