#pragma once

#include "plan/hashjoin/algorithm.hpp"

namespace engine {

/// Joins the outer rows that are dealt to it, and then spilled buckets. It sends on the join's output, and it can't
/// travel.
struct HJProbeWorker final : Node<HJProbeWorker> {
  uint64_t worker = 0;
  wire::Runtime<std::shared_ptr<const HashJoinState>> state;
  wire::Runtime<std::shared_ptr<HybridHashJoin>> hybrid_hashjoin;
  wire::Runtime<std::shared_ptr<ProbeBarrier>> barrier;
  wire::IdSet paramset;  // always empty
  WIRE(HJProbeWorker, worker, state, hybrid_hashjoin, barrier, paramset)

  /// Has probe workers read the outer child of the join that runs in `ctx`. They work on when its last block is dealt.
  static Async<void> probe_concurrent(PlanExecuteContext& ctx, std::shared_ptr<HybridHashJoin> join,
                                      std::shared_ptr<const HashJoinState> state);

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
