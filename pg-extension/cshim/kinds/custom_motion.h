#pragma once
// The motion: has the executor next to a shard run the plan below it, and brings the rows here.

#include "cshim/custom_node.h"
#include "cshim/execution/shard.h"
#include "cshim/planning/remote_paths.h"

struct MotionPrivate {
  Oid shard;
  List* target_list;  // of a plan
  auto cells() { return std::tie(shard, target_list); }
};

struct CustomMotionState : CustomNodeState, MotionPrivate {
  ShardNode source;
};

struct CustomMotion {
  static constexpr const char* name = "Pipelined motion";
  using Private = MotionPrivate;
  using State = CustomMotionState;
  static PlanBuilder create_plan;
  static void begin(State* state) { state->source = resolve_shard(state->shard); }
};

/// Offers the host a motion over a copy of the path, unless its plan would be too deep for an executor to read.
void create_custom_motion_path(RelOptInfo* rel, Path* child, Oid shard);
Oid get_custom_motion_source_shard(Path* motion);

/// Offers a motion over each of the relation's remote paths that is of the kind.
template <class Kind>
void add_motions(RelOptInfo* rel) {
  for (Path* path : each<Path>(remote_pathlist(rel)))
    if (CustomNode<Kind>::is_path(path)) create_custom_motion_path(rel, path, rel->relshardid);
}
