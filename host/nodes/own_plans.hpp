#pragma once
// The plan nodes that no extension looks into.

#include "host/executor.h"

namespace host {

/// A node that orders its whole input. Its keys are SortGroupClauses whose reference is a column of the input, from 1.
struct OrderingPlan {
  Plan plan;
  List* keys;
};
using Sort = OrderingPlan;
using Unique = OrderingPlan;
using Agg = OrderingPlan;  // its qual is HAVING; without keys all rows are one group, even none

struct Limit {
  Plan plan;
  Node *limitOffset, *limitCount;
};

/// One level of a partitioned table below an Append. The maps go by the position of a partition; -1 is none.
struct PartitionedRelPruneInfo {
  NodeTag type;
  Oid reloid;
  List* subplan_map;            // its place among the Append's plans
  List* subpart_map;            // its own level
  List* initial_pruning_steps;  // need the caller's parameters
  List* exec_pruning_steps;     // need those of the plan too
};

}  // namespace host
