/*
 * Holds the steps that joins share around their search for pairs. Joined rows come as two sparse
 * halves, where row i of one belongs to row i of the other, so whatever filters or cuts one half
 * must do the same to the other. send_join_result filters the halves, splits them if there are too
 * many rows for one block, and projects and sends each piece.
 */
#include "plan/join.hpp"

#include "plan/evaluate.hpp"
#include "plan/node.hpp"
#include "scalar/variable.hpp"

namespace engine {

void check_join(const PlanExecuteContext& ctx, JoinType type) {
  if (ctx.children.size() != 2) fault("a join needs two children");
  // This relies on Anti being the last enumerator, since a JoinType can hold any number that was
  // read.
  if (type > JoinType::Anti) fault("no join has the type " + wire::debug(type));
}

void MatchedRows::mark(std::span<const uint64_t> rows) {
  uint8_t* matched = matched_.data();
  for (uint64_t row : rows) matched[row] = true;
}

std::vector<uint64_t> MatchedRows::unmatched(size_t first, size_t end) const {
  std::vector<uint64_t> rows(end - first);
  size_t count = 0;
  for (size_t row = first; row < end; row++) {
    // Each row is written, but the count moves on only past an unmatched one, so the next row
    // overwrites a matched one. With rows 1 and 2 of 0 to 3 matched, 0 stays in the first slot,
    // the second takes 1, 2 and then 3, and the result is 0 and 3.
    rows[count] = row;
    count += !matched_[row];
  }
  rows.resize(count);
  return rows;
}

void mark_read_columns(const Expr& expression, std::vector<bool>& outer, std::vector<bool>& inner) {
  scalar_tree_walk(*expression, [&](const ScalarNode& node) {
    auto* variable = dynamic_cast<const Variable*>(&node);
    if (!variable) return;
    std::vector<bool>& side = variable->varno == VarKind::InnerVar ? inner : outer;
    // Column numbers count from 1. A 0 wraps round to a huge index, which the size check turns
    // away.
    if (variable->attrno - 1 < side.size()) side[variable->attrno - 1] = true;  // any other fails when it is read
  });
}

SparseDataBlock as_sparse(DataBlock block) {
  // The count is taken before the columns are moved out of the block.
  size_t rows = block.num_rows();
  return {{std::move_iterator(block.columns.begin()), std::move_iterator(block.columns.end())}, rows};
}

static DataBlock whole(SparseDataBlock block) {
  return DataBlock::from_columns(unwrap_sparse_columns(std::move(block.columns)));
}

/// The rows of a semi or anti join are outer rows, so a variable needn't name its side.
static ScalarExecState state_of(const PlanExecuteContext& ctx, JoinType type, const SparseDataBlock& outer,
                                const SparseDataBlock& inner) {
  return has_inner_columns(type) ? scalar_state(ctx, SlotJoinSparseColumns{outer, inner})
                                 : scalar_state(ctx, SlotSparseColumns{outer, &inner});
}

static DataBlock project_joined(const PlanExecuteContext& ctx, JoinType type,
                                const std::optional<ExprList>& target_list, SparseDataBlock outer,
                                SparseDataBlock inner) {
  // The target list may read the inner half even for semi and anti joins. Without a list, those
  // joins put out the outer columns alone.
  if (target_list) return DataBlock::from_columns(evaluate(*target_list, state_of(ctx, type, outer, inner)));
  return has_inner_columns(type) ? DataBlock::from_join(whole(std::move(outer)), whole(std::move(inner)))
                                 : whole(std::move(outer));
}

static SparseDataBlock slice(const SparseDataBlock& block, size_t start, size_t count) {
  SparseDataBlock part{block.columns, count};
  // Columns that are absent from the sparse block stay absent in the part.
  for (std::optional<Column>& column : part.columns)
    if (column) column = column->slice(start, count);
  return part;
}

Async<void> send_join_result(PlanExecuteContext& ctx, JoinType type, const std::optional<Expr>& other_clauses,
                             const std::optional<ExprList>& target_list, SparseDataBlock outer, SparseDataBlock inner) {
  if (other_clauses) {
    Column passed = evaluate_quals(*other_clauses, state_of(ctx, type, outer, inner));
    outer.shrink(passed);
    inner.shrink(passed);
  }
  // The rows are counted after the filter, so the split goes by what is really sent.
  const size_t rows = outer.tuples, most_rows = rows_at_once(ctx, target_list, rows);
  if (most_rows == rows)
    co_return co_await send(ctx, project_joined(ctx, type, target_list, std::move(outer), std::move(inner)));
  // With 10 rows and at most 4 at once, the pieces have 4, 4 and 2 rows. The halves are sliced
  // rather than moved, because later pieces still need them.
  for (size_t start = 0; start < rows; start += most_rows) {
    const size_t count = std::min(most_rows, rows - start);
    co_await send(ctx, project_joined(ctx, type, target_list, slice(outer, start, count), slice(inner, start, count)));
  }
}

}  // namespace engine
