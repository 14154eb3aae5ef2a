#include "plan/join.hpp"

#include "plan/evaluate.hpp"
#include "scalar/variable.hpp"

namespace engine {

void check_join(const PlanExecuteContext& ctx, JoinType type) {
  if (ctx.children.size() != 2) fault("a join needs two children");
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
    if (variable->attrno - 1 < side.size()) side[variable->attrno - 1] = true;  // any other fails when it is read
  });
}

SparseDataBlock as_sparse(DataBlock block) {
  size_t rows = block.num_rows();
  return {{std::move_iterator(block.columns.begin()), std::move_iterator(block.columns.end())}, rows};
}

static DataBlock whole(SparseDataBlock block) {
  return DataBlock::from_columns(unwrap_sparse_columns(std::move(block.columns)));
}

std::vector<DataBlock> join_result(const PlanExecuteContext& ctx, JoinType type,
                                   const std::optional<Expr>& other_clauses, const std::optional<ExprList>& target_list,
                                   SparseDataBlock outer, SparseDataBlock inner) {
  // The rows of a semi or anti join are outer rows, so a variable needn't name its side.
  ScalarExecState state = has_inner_columns(type) ? scalar_state(ctx, SlotJoinSparseColumns{outer, inner})
                                                  : scalar_state(ctx, SlotSparseColumns{outer, &inner});
  if (other_clauses) {
    Column passed = evaluate_quals(*other_clauses, state);
    outer.shrink(passed);
    inner.shrink(passed);
  }
  if (target_list) return project(*target_list, state);
  std::vector<DataBlock> blocks;
  blocks.push_back(has_inner_columns(type) ? DataBlock::from_join(whole(std::move(outer)), whole(std::move(inner)))
                                           : whole(std::move(outer)));
  return blocks;
}

}  // namespace engine
