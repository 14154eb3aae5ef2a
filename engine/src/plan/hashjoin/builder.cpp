/*
 * Spreads the inner side of a hash join over concurrent workers: one task reads the child and
 * deals out its blocks, and each worker runs the shared join's build on what it gets.
 */
#include "plan/hashjoin/builder.hpp"

#include "plan/workers.hpp"

namespace engine {

Async<void> HJBuilderWorker::build_concurrent(PlanExecuteContext& ctx, std::shared_ptr<HybridHashJoin> join,
                                              std::shared_ptr<const HashJoinState> state) {
  Workers& workers =
      Workers::start(ctx, Workers::Silent, "HJ build worker ", ctx.config->hashjoin_concurrency, [&](size_t i) {
        auto node = std::make_unique<HJBuilderWorker>();
        // The workers share one join and one state, so this number is what tells them apart in
        // build.
        node->worker = i;
        *node->hybrid_hashjoin = join;
        *node->state = state;
        *node->collations = lookup_collations(state->collations);
        return node;
      });
  Input inner = co_await start_child(ctx, {.child = inner_side});
  while (auto block = co_await next_block(ctx, inner)) co_await workers.deal(std::move(*block));
  co_await workers.finish();
}

Async<void> HJBuilderWorker::execute(PlanExecuteContext& ctx) const {
  return (*hybrid_hashjoin)->build(ctx, worker, (*state)->hashclauses, *collations);
}

}  // namespace engine
