#pragma once
// The append: the rows of all partitions of a table, or of all sides of a union. The host's own append stands below it
// in the plan, for its children and for what it knows about pruning them; it never runs.

#include "cshim/kinds/custom_project.h"

using CustomAppendState = CustomProjectState;

struct CustomAppend {
  static constexpr const char* name = "CustomAppend";
  using Private = ProjectPrivate;
  using State = CustomAppendState;
  static PlanBuilder create_plan;
};

/// Offers the relation every append that the engine can make of the paths of these children, here and next to a shard
/// that has them all.
void add_custom_paths_to_append_rel(PlannerInfo* root, RelOptInfo* rel, List* children);

/// Null if the engine can't evaluate the join clauses that come with the outer relations.
Path* create_custom_append_path(PlannerInfo* root, RelOptInfo* rel, List* subpaths, Relids required_outer,
                                List* partitioned_rels);

/// A relation that only holds paths for others to build on: the planner doesn't know of it.
RelOptInfo* make_internal_grouping_rel(PlannerInfo* root, const RelOptInfo* input_rel, PathTarget* target);

void register_set_rel_append_pathlist_hook();
void register_restore_appends_hook();
