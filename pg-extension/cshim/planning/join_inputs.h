#pragma once
// What the hash join and the nested loop have in common when they are planned.

#include "cshim/planning/remote_paths.h"

/// One call of the planner's hook: a way to make a join of two relations.
struct JoinInputs {
  PlannerInfo* root;
  RelOptInfo *joinrel, *outerrel, *innerrel;
  JoinType jointype;
  JoinPathExtraData* extra;

  /// Whether the engine can do this join. If so, the inputs' cheapest remote paths are chosen.
  bool prepare() const;
  /// Whether one shard has both inputs. If so, it becomes the join's.
  bool meet_on_a_shard() const;

  bool semi_or_anti() const { return jointype == JOIN_SEMI || jointype == JOIN_ANTI; }
};

/// Whether the path needs values of the relation, or of the table that this is a partition of.
bool parameterized_by(const Path* path, const RelOptInfo* rel);
