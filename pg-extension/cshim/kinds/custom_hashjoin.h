#pragma once
// The hash join of two custom paths: next to a shard that has both, here, or next to the shard of the larger one.

#include "cshim/custom_node.h"

/// In a path the clauses are restrictions, and `joinclauses` are all of them. In a plan they are bare, refer to the
/// children's rows, and each stands in one list.
struct HashJoinPrivate {
  JoinType jointype;
  List* hashclauses;    // outer key = inner key
  List* joinclauses;    // what else a pair must pass to match
  List* other_clauses;  // what the rows of an outer join must pass afterwards
  List* target_list;
  auto cells() { return std::tie(jointype, hashclauses, joinclauses, other_clauses, target_list); }
};

struct HashTableSize {
  int numbuckets, numbatches;
};

struct CustomHashJoinState : CustomNodeState, HashJoinPrivate, HashTableSize {};

struct CustomHashJoin {
  static constexpr const char* name = "Pipelined Hash Join";
  using Private = HashJoinPrivate;
  using State = CustomHashJoinState;
  static PlanBuilder create_plan;
  static void begin(State* state);
  static void explain(const State* state, ExplainState* es);
};

void register_set_hashjoin_pathlist_hook();
