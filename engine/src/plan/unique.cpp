/*
 * Gathers the distinct keys of the whole input in `Deduplication` before anything is sent. `quals`
 * and `targetlist` are then applied to the distinct rows, not to those of the input.
 */
#include "plan/unique.hpp"

#include "plan/aggregate/hash_deduplication.hpp"
#include "plan/evaluate.hpp"

namespace engine {

Async<void> Unique::execute(PlanExecuteContext& ctx) const {
  Input input = co_await start_child(ctx);
  Deduplication distinct(unique_clauses, collations, ndistinct, ctx.output.on_close());
  while (auto block = co_await next_block(ctx, input)) distinct.put(scalar_state(ctx, SlotColumns{*block}));
  std::vector<DataBlock> blocks = std::move(distinct).values();
  for (DataBlock& block : blocks) {
    filter(ctx, quals, block);
    co_await send_projected(ctx, targetlist, std::move(block));
  }
}

}  // namespace engine
