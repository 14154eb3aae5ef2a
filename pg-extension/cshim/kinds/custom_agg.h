#pragma once
// Grouping and aggregation, next to a shard or here, in three shapes: in one phase; a partial phase below a final one;
// and a partial phase for each partition, below an append and the final one.

#include "cshim/custom_node.h"

struct GroupAggPrivate {
  AggSplit aggsplit;
  List* groupby_clauses;  // the expressions
  List* having_clauses;
  List* distinct_extras;  // for each DISTINCT aggregate two integers: its place in the query's text, its distinct rows
  bool auto_partition;    // parallel workers share the groups
  List* target_list;      // of a plan
  auto cells() {
    return std::tie(aggsplit, groupby_clauses, having_clauses, distinct_extras, auto_partition, target_list);
  }
};

struct CustomGroupAggState : CustomNodeState, GroupAggPrivate {};

struct CustomGroupAgg {
  static constexpr const char* name = "Pipelined aggregate";
  using Private = GroupAggPrivate;
  using State = CustomGroupAggState;
  static PlanBuilder create_plan;
};

void register_create_upper_paths_hook();
