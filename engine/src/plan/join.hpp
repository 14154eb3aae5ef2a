#pragma once
// What the hash join and the nested loop do alike, however they find their pairs.

#include "plan/join_type.hpp"
#include "task.hpp"

namespace engine {

/// The children of a join's task.
enum JoinSide : size_t { outer_side, inner_side };

/// Raises a fault for a join that no planner makes. One that was read from text may be such.
void check_join(const PlanExecuteContext& ctx, JoinType type);

/// Which rows of an outer block have found a match so far.
class MatchedRows {
 public:
  explicit MatchedRows(size_t rows) : matched_(rows) {}

  /// True if this is the row's first match.
  bool mark(uint64_t row) { return !std::exchange(matched_[row], true); }
  void mark(std::span<const uint64_t> rows);
  /// The others from `first` to before `end`, in ascending order.
  std::vector<uint64_t> unmatched(size_t first, size_t end) const;

 private:
  std::vector<uint8_t> matched_;
};

/// Marks the columns that an expression over joined rows reads.
void mark_read_columns(const Expr& expression, std::vector<bool>& outer, std::vector<bool>& inner);

/// A half of joined rows that has all columns of the block.
SparseDataBlock as_sparse(DataBlock block);

/// Filters, projects and sends joined rows, given as their two halves. Anti joins have an inner half too, of nulls: the
/// planner makes them of left joins whose inner key must be null, and the query may still ask for the inner columns.
Async<void> send_join_result(PlanExecuteContext& ctx, JoinType type, const std::optional<Expr>& other_clauses,
                             const std::optional<ExprList>& target_list, SparseDataBlock outer, SparseDataBlock inner);

}  // namespace engine
