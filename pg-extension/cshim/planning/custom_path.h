#pragma once
// Custom paths of any kind, and the plans that are made of them.

#include "cshim/lists.h"

// `CustomNode` has these two for its kind.

CustomPath* make_custom_path(const Path& model, List* children, const CustomPathMethods* methods);
CustomScan* make_custom_plan(PlannerInfo* root, CustomPath* path, List* tlist, Plan* outer, Plan* inner,
                             const CustomScanMethods* methods);

/// Has EXPLAIN call the columns of a finished plan by their names.
void show_names(CustomScan* plan);

inline CustomPath* as_custom(Path* path) {
  Assert(IsA(path, CustomPath));
  return reinterpret_cast<CustomPath*>(path);
}
/// `add_path` frees the paths that lose, so a path is in one list only, and one that is built on is in none that grows.
inline Path* copy_custom_path(Path* path) { return &flat_copy(as_custom(path))->path; }
inline Path* only_subpath(Path* path) { return linitial_node(Path, as_custom(path)->custom_paths); }

/// The one plan below a node. The host puts conditions that are the same for every row into a Result above the plan of
/// each path of a relation. A custom path of the relation over another one gets its own, so the one below can go.
Plan* only_subplan(CustomPath* path, List* children);
