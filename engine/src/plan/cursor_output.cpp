#include "plan/cursor_output.hpp"

#include "plan/evaluate.hpp"

namespace engine {

Async<void> send_result(PlanExecuteContext& ctx, const std::optional<Expr>& quals,
                        const std::optional<ExprList>& targetlist, DataBlock block) {
  filter(ctx, quals, block);
  DataBlock result = project(ctx, targetlist, std::move(block));
  return result.num_rows() > 0 ? send(ctx, std::move(result)) : give_way(ctx);
}

Async<void> send_results(PlanExecuteContext& ctx, const std::optional<Expr>& quals,
                         const std::optional<ExprList>& targetlist, Job<> reader, Input blocks,
                         std::source_location where) {
  while (auto item = co_await next_output(ctx, blocks)) {
    fail_if_canceled(ctx, scan_canceled, where);
    co_await send_result(ctx, quals, targetlist, block_of(std::move(*item)).block);
  }
  // A reader that breaks down ends its channel too.
  try {
    co_await reader.result();
  } catch (const std::exception& failure) {
    throw Error::internal(failure.what());
  }
}

}  // namespace engine
