#pragma once
// A subquery in FROM, or a leaf of a union, whose rows the engine has: filtered and projected there too.

#include "cshim/kinds/custom_project.h"

using CustomSubqueryState = CustomProjectState;

struct CustomSubqueryScan {
  static constexpr const char* name = "CustomSubqueryScan";
  static constexpr const char* recheck = "custom_subquery_recheck";
  using Private = ProjectPrivate;
  using State = CustomSubqueryState;
  static PlanBuilder create_plan;
};

/// Offers a scan over each path by which the engine can run the relation's subquery, next to a shard or here.
void add_custom_subquery_paths(PlannerInfo* root, RelOptInfo* rel);

void register_set_subquery_pathlist_hook();
