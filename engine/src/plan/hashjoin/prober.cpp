#include "plan/hashjoin/prober.hpp"

#include "plan/workers.hpp"

namespace engine {

Async<void> HJProbeWorker::probe_concurrent(PlanExecuteContext& ctx, std::shared_ptr<HybridHashJoin> join,
                                            std::shared_ptr<const HashJoinState> state) {
  auto barrier = ProbeBarrier::create(ctx.config->hashjoin_concurrency);
  Workers& workers = Workers::start(ctx, Workers::Sending, "HJ probe worker ", barrier.size(), [&](size_t i) {
    auto node = std::make_unique<HJProbeWorker>();
    node->worker = i;
    *node->state = state;
    *node->hybrid_hashjoin = join;
    *node->barrier = std::move(barrier[i]);  // it must go with its worker, or the others would wait for one that failed
    return node;
  });
  Input outer = co_await start_child(ctx, {.child = outer_side});
  while (auto item = co_await next_output(ctx, outer)) {
    if (ctx.session->canceled()) throw Error::internal("task canceld");
    co_await workers.deal(block_of(std::move(*item)).block);
  }
}

Async<void> HJProbeWorker::execute(PlanExecuteContext& ctx) const {
  HashTableProber prober(ctx, **state);
  try {
    co_await (*hybrid_hashjoin)->probe(ctx, worker, prober, **barrier);
  } catch (const Error&) {
    if (ctx.output.closed()) (*barrier)->excuse();  // as after a LIMIT, a cancel or a rescan
    throw;
  }
}

}  // namespace engine
