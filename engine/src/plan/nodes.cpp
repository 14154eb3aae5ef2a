/*
 * Ties the concrete node types to the registry of their common base, so that other code can deal
 * in PlanNode alone. Some headers above supply several of the types.
 */
#include "plan/aggregate/hashagg.hpp"
#include "plan/append.hpp"
#include "plan/hashjoin/builder.hpp"
#include "plan/hashjoin/prober.hpp"
#include "plan/indexscan/indexscan.hpp"
#include "plan/limit.hpp"
#include "plan/motion.hpp"
#include "plan/nestloop/nestloop.hpp"
#include "plan/project.hpp"
#include "plan/remotescan.hpp"
#include "plan/seqscan.hpp"
#include "plan/series.hpp"
#include "plan/sort/merge_sort.hpp"
#include "plan/sort/workers.hpp"
#include "plan/unique.hpp"

namespace engine {

/// Every kind of plan node that can travel.
void PlanNode::wire_register(wire::Registry<PlanNode>& types) {
  // A new kind of node needs its own line here, besides the header that defines it. The lines are
  // sorted by name regardless of case, which puts HashJoin before HJBuilderWorker.
  types.add<Append>();
  types.add<FinalHashAggregation>();
  types.add<GlobalSort>();
  types.add<HashAggWorker>();
  types.add<HashJoin>();
  types.add<HJBuilderWorker>();
  types.add<HJProbeWorker>();
  types.add<IndexScan>();
  types.add<Limit>();
  types.add<LocalSort>();
  types.add<MergeSort>();
  types.add<Motion>();
  types.add<Nestloop>();
  types.add<PartialHashAggregation>();
  types.add<PartitionedHashAggregation>();
  types.add<Projection>();
  types.add<RemoteScan>();
  types.add<SeqScan>();
  types.add<Series>();
  types.add<SimpleHashAggregation>();
  types.add<Unique>();
}

}  // namespace engine
