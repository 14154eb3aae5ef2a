#include "plan/limit.hpp"

#include "plan/evaluate.hpp"

namespace engine {

namespace {

constexpr uint64_t all_rows = UINT64_MAX;

/// The rows of the input that pass, and how far the input has come.
struct RowRange {
  uint64_t first, end;
  uint64_t seen = 0;

  /// What passes of the input's next block; none while the input hasn't come to the range.
  std::optional<DataBlock> cut(const DataBlock& block) {
    uint64_t start = std::exchange(seen, seen + block.num_rows());
    if (seen <= first) return std::nullopt;
    uint64_t from = std::max(first, start), to = std::min(end, seen);
    return block.slice(from - start, to - from);
  }
  bool complete() const { return seen >= end; }
};

/// The value of the clause "LIMIT" or "OFFSET". NaN counts as no rows.
uint64_t row_count(const Value& value, const std::string& clause) {
  if (as_integer(value).value_or(0) < 0 || as_float(value).value_or(0) < 0)
    throw Error::internal(clause + " must not be negative");
  if (auto rows = as_integer(value)) return *rows;
  if (auto rows = as_float(value)) return *rows >= 0x1p64 ? all_rows : *rows > 0 ? uint64_t(*rows) : 0;
  fault("internal error: entered unreachable code: invalid limit/offset value: " + debug_text(value));
}

RowRange evaluate_range(const Limit& node, const PlanExecuteContext& ctx) {
  auto evaluate = [state = scalar_state(ctx)](const std::optional<Expr>& expr, const char* clause, uint64_t if_null) {
    std::optional<MatValue> value = expr ? (*expr)->eval(state) : std::nullopt;
    return value ? row_count(lend(*value), clause) : if_null;
  };
  uint64_t offset = evaluate(node.offset, "OFFSET", 0), limit = evaluate(node.limit, "LIMIT", all_rows);
  return {.first = offset, .end = offset + std::min(limit, all_rows - offset)};
}

}  // namespace

Async<void> Limit::execute(PlanExecuteContext& ctx) const {
  RowRange range = evaluate_range(*this, ctx);
  Input input = co_await start_child(ctx, {.row_limit = range.end});
  while (auto block = co_await next_block(ctx, input)) {
    if (auto part = range.cut(*block)) co_await send_projected(ctx, targetlist, std::move(*part));
    if (range.complete()) break;  // dropping the input ends the child
  }
}

}  // namespace engine
