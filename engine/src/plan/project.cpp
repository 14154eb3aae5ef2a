#include "plan/project.hpp"

#include "plan/evaluate.hpp"

namespace engine {

Async<void> Projection::execute(PlanExecuteContext& ctx) const {
  // A filter drops rows, so behind one nobody knows how many it takes to fill the limit.
  Input input = co_await start_child(ctx, {.row_limit = quals ? std::nullopt : ctx.row_limit});
  while (auto block = co_await next_block(ctx, input)) {
    filter(ctx, quals, *block);
    co_await send_projected(ctx, targetlist, std::move(*block));
  }
}

}  // namespace engine
