#pragma once

#include "plan/hashjoin/algorithm.hpp"

namespace engine {

/// Puts the inner rows that are dealt to it into the buckets of a join. It sends nothing, and it can't travel.
struct HJBuilderWorker final : Node<HJBuilderWorker> {
  uint64_t worker = 0;
  wire::Runtime<std::shared_ptr<HybridHashJoin>> hybrid_hashjoin;
  wire::Runtime<std::shared_ptr<const HashJoinState>> state;
  wire::Runtime<Collations> collations;
  WIRE(HJBuilderWorker, worker, hybrid_hashjoin, state, collations)

  /// Has build workers read the inner child of the join that runs in `ctx`. A cancel ends the reading, and no more.
  static Async<void> build_concurrent(PlanExecuteContext& ctx, std::shared_ptr<HybridHashJoin> join,
                                      std::shared_ptr<const HashJoinState> state);

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
