#include "plan/hashjoin/hashjoin.hpp"

#include "log.hpp"
#include "plan/hashjoin/builder.hpp"
#include "plan/hashjoin/prober.hpp"

namespace engine {

/// Many buckets are slow to fill, so more than these are made only when the rows prove to need them.
static constexpr int64_t max_planned_buckets = 128;

HashJoin::HashJoin(HashJoinState join, int32_t num_buckets, int32_t num_batches)
    : state(std::make_shared<HashJoinState>(std::move(join))), num_buckets(num_buckets), num_batches(num_batches) {
  const ExprList &inner = state->hashclauses, &outer = state->probeclauses;
  for (size_t i = 0; i < std::min(inner.size(), outer.size()); i++)
    if (inner[i]->typ() != outer[i]->typ())
      fault("the keys of a hash join differ in type: " + wire::debug(inner) + " and " + wire::debug(outer));
}

Async<void> HashJoin::execute(PlanExecuteContext& ctx) const {
  check_join(ctx, state->jointype);
  size_t workers = ctx.config->hashjoin_concurrency;
  // Every bucket but the first is spilled, so this is whether the join spills from the start.
  size_t buckets = num_batches == 1 ? 1 : std::min(std::max<int64_t>(workers, num_batches), max_planned_buckets);

  log_line(Level::Debug, "创建哈希表");  // "create the hash table"; both texts are fixed
  auto join = std::make_shared<HybridHashJoin>(state, buckets, workers);
  co_await HJBuilderWorker::build_concurrent(ctx, join, state);
  if (!join->has_inner_rows() && !keeps_unmatched(state->jointype)) co_return;  // whatever the outer rows are
  co_await join->prepare_probe_once(ctx);
  log_line(Level::Debug, "探测哈希表哈希表");  // "probe the hash table"
  co_await HJProbeWorker::probe_concurrent(ctx, join, state);
}

}  // namespace engine
