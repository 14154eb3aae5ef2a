/*
 * Evaluates a node's expressions over a block: quals become a bitmap that shrinks the block,
 * target lists become the columns of a new one. The parameters of the run reach each expression
 * through scalar_state. Before a projection, the constant texts in the target list decide how many
 * rows are projected together, and send_projected then goes through the parts in order.
 */
#include "plan/evaluate.hpp"

#include "column/block_text.hpp"
#include "plan/node.hpp"
#include "scalar/boolexpr.hpp"

namespace engine {

ScalarExecState scalar_state(const PlanExecuteContext& ctx, InputSlot input) {
  return {input, &ctx.params.exec_params, ctx.params.extern_params, {}};
}

std::vector<Column> evaluate(const ExprList& expressions, const ScalarExecState& state) {
  std::vector<Column> columns;
  columns.reserve(expressions.size());
  for (const Expr& expression : expressions) columns.push_back(expression->vectorized_eval(state, {}));
  return columns;
}

/// Those of the open rows for which the quals are true.
static Bitmap passing_rows(const Expr& quals, const ScalarExecState& state, Bitmap open) {
  auto* clauses = dynamic_cast<const ScalarBool*>(quals.get());
  // The recursion takes nested ANDs apart. Anything else, also an AND without clauses, is
  // evaluated as a whole.
  if (!clauses || clauses->ty != BoolType::AND || clauses->input.empty()) {
    Column truths = quals->vectorized_eval(state, open);
    // A null counts as not passed, because its validity bit is unset. The last mask drops whatever
    // the evaluation left in rows that weren't asked for.
    return both_set(both_set(truths.typed_array<bool>(), truths.validity()), open);
  }
  for (const Expr& clause : clauses->input) {
    open = passing_rows(clause, state, std::move(open));
    // With no row left, later clauses aren't evaluated at all.
    if (open.unset() == open.size()) break;
  }
  return open;
}

Column evaluate_quals(const Expr& quals, const ScalarExecState& state) {
  return Column::of_bits(passing_rows(quals, state, {}), {});
}

void filter(const PlanExecuteContext& ctx, const std::optional<Expr>& quals, DataBlock& block) {
  if (quals) block.shrink_unordered(evaluate_quals(*quals, scalar_state(ctx, SlotColumns{block})));
}

/// The length of the longest text that the expression may give to every row.
static size_t common_text(const ScalarNode& expression, const ScalarExecState& state) {
  if (kind_of(expression.typ()) != Kind::Bytes) return 0;
  size_t longest = 0;
  scalar_tree_walk(expression, [&](const ScalarNode& node) {
    // Only constants count, as they can be evaluated here without any input rows. Texts that come
    // from columns are not part of the estimate.
    if (kind_of(node.typ()) != Kind::Bytes || !node.is_constant(state)) return;
    if (auto text = node.eval(state)) longest = std::max(longest, std::get<std::string>(text->payload).size());
  });
  return longest;
}

size_t rows_at_once(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist, size_t rows) {
  if (!targetlist) return rows;
  const ScalarExecState state = scalar_state(ctx);
  size_t row_text = 0;
  // Targets add up, as a row holds them all: longest texts of 1000 and 500 bytes make 1500, so
  // 4096 rows are weighed as 6144000 bytes.
  for (const Expr& target : *targetlist) row_text += common_text(*target, state);
  return rows_that_fit(rows, [&](size_t count) { return count * row_text; });
}

std::vector<DataBlock> in_parts(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist,
                                DataBlock block) {
  const size_t rows = block.num_rows(), most_rows = rows_at_once(ctx, targetlist, rows);
  std::vector<DataBlock> parts;
  if (most_rows == rows) {
    parts.push_back(std::move(block));
    return parts;
  }
  // The last part takes what remains: 10 rows with at most 4 at a time give parts of 4, 4 and 2.
  for (size_t start = 0; start < rows; start += most_rows)
    parts.push_back(block.slice(start, std::min(most_rows, rows - start)));
  return parts;
}

DataBlock project(const PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist, DataBlock block) {
  if (!targetlist) return block;
  return DataBlock::from_columns(evaluate(*targetlist, scalar_state(ctx, SlotColumns{block})));
}

// The coroutine keeps references to the context and the target list, so both must outlive it. The
// block is its own.
Async<void> send_projected(PlanExecuteContext& ctx, const std::optional<ExprList>& targetlist, DataBlock block) {
  std::vector<DataBlock> parts = in_parts(ctx, targetlist, std::move(block));
  for (DataBlock& part : parts) co_await send(ctx, project(ctx, targetlist, std::move(part)));
}

}  // namespace engine
