#pragma once
// Another target list on top of a custom path, without leaving the engine.

#include "cshim/custom_node.h"

/// The state of nodes that compute their rows from those of one child.
struct CustomProjectState : CustomNodeState {
  List* targetlist;  // refers to the child's rows
};

struct CustomProject {
  static constexpr const char* name = "Pipelined project";
  static constexpr const char* recheck = "custom_scan_recheck";
  using State = CustomProjectState;
  static Plan* create_plan(PlannerInfo* root, RelOptInfo* rel, CustomPath* path, List* tlist, List* clauses,
                           List* children);
  static void begin(State* state);
};

/// The caller adds it to a list of paths.
CustomPath* create_custom_project_path(RelOptInfo* rel, CustomPath* child, PathTarget* target);
