#pragma once
// The sort of ORDER BY, next to a shard or here.

#include "cshim/custom_node.h"
#include "cshim/planning/remote_paths.h"

struct SortPrivate {
  // Integers, one for each key.
  List* sortcolidxs;  // its place in the sorted rows, from 0
  List *collations, *nullfirsts, *strategies;
  List* adjusted_child_tlist;  // the child's columns and the keys that it lacks; none if it lacks none
  List* targetlist;
  auto cells() { return std::tie(sortcolidxs, collations, nullfirsts, strategies, adjusted_child_tlist, targetlist); }
};

struct CustomSortState : CustomNodeState, SortPrivate {
  uint64 work_mem_bytes;
};

struct CustomSort {
  static constexpr const char* name = "Pipelined sort";
  using Private = SortPrivate;
  using State = CustomSortState;
  static PlanBuilder create_plan;
  static void begin(State* state) { state->work_mem_bytes = uint64(work_mem) * 1024; }
};

/// Whether the engine can put the rows of the relation into the query's order.
bool check_sort_operator(PlannerInfo* root, RelOptInfo* rel);

inline constexpr double no_limit_tuples = -1;
void add_custom_sort_path(PlannerInfo* root, RelOptInfo* rel, Path* input, PathTarget* target, double limit_tuples,
                          Side side);

void register_create_sort_paths_hook();
/// These note what the others have offered, for a sort to be built on: they are to be the last ones.
void register_keep_paths_hooks();
