/*
 * Declares the node that scans such a subquery; it shares its state and its start with the
 * projection node.
 */
#pragma once
// A subquery in FROM whose rows the engine has: filtered and projected there too.

#include "cshim/custom_project.h"

using CustomSubqueryState = CustomProjectState;

struct CustomSubqueryScan {
  static constexpr const char* name = "CustomSubqueryScan";
  static constexpr const char* recheck = "custom_subquery_recheck";
  using State = CustomSubqueryState;
  static Plan* create_plan(PlannerInfo* root, RelOptInfo* rel, CustomPath* path, List* tlist, List* clauses,
                           List* children);
  static void begin(State* state) { CustomProject::begin(state); }
};

// Starts from the host's own subquery scan and cuts both costs to 0.8, so 100 becomes 80. The
// caller adds the path.
CustomPath* create_custom_subquery_path(PlannerInfo* root, RelOptInfo* rel, Path* subpath, List* pathkeys,
                                        Relids required_outer);

void register_set_subquery_pathlist_hook();
