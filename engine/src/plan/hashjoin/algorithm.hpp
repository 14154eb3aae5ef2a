#pragma once
// The hybrid hash join. The build workers divide the inner side into buckets, and bucket 0 becomes a table. The probe
// workers divide the outer side in the same way and join its bucket 0 as it comes. Then each takes one pair of spilled
// buckets after the other, makes a table of the inner one, and joins the outer one with it.

#include "column/row_keys.hpp"
#include "plan/hashjoin/hashtable_prober.hpp"
#include "plan/hashjoin/inner_buckets.hpp"
#include "plan/hashjoin/probe_barrier.hpp"

namespace engine {

/// What the workers of one run of a join share, and what they do. Each of the three steps starts when the one before
/// it has ended everywhere.
class HybridHashJoin {
 public:
  HybridHashJoin(std::shared_ptr<const HashJoinState> state, size_t requested_buckets, size_t concurrency);

  /// The work of one build worker.
  Async<void> build(PlanExecuteContext& ctx, size_t worker, const ExprList& keys, const Collations& collations);
  /// For when all build workers are done.
  bool has_inner_rows();
  Async<void> prepare_probe_once(PlanExecuteContext& ctx);
  /// The work of one probe worker.
  Async<void> probe(PlanExecuteContext& ctx, size_t worker, HashTableProber& prober, ProbeBarrier& barrier);

 private:
  Async<void> split_and_probe_bucket0(PlanExecuteContext& ctx, HashTableProber& prober);

  const std::shared_ptr<const HashJoinState> state_;
  const ChunkTypes outer_types_;
  InnerBuckets inner_buckets_;
  Buckets outer_buckets_;
  HashTables bucket0_table_;
  std::atomic<size_t> next_bucket_ = 1;  // the first spilled one that no worker has taken
};

}  // namespace engine
