/*
 * Puts a new target list on a path of the engine, either by wrapping a copy in a projection or by
 * changing the copy's own target. The paths passed in are left as they are, since other lists may
 * still hold them. For paths that the host has already projected, engine_path looks below the
 * host's node and puts the engine's projection in its place. When the plan is made,
 * with_projection stores the target list, in terms of the child's rows, in the node's private
 * data.
 */
#include "cshim/kinds/custom_project.h"

#include "cshim/kinds/custom_agg.h"
#include "cshim/kinds/custom_append.h"
#include "cshim/kinds/custom_union.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/target_list.h"

using Kind = CustomNode<CustomProject>;

Path* create_custom_project_path(RelOptInfo* rel, Path* child, PathTarget* target) {
  CustomPath* path = Kind::path_over(rel, child);
  path->path.pathtarget = target;
  // The flags are read from the child as a custom path, so the child must be one.
  path->flags = as_custom(child)->flags;
  return &path->path;
}

Path* projected(RelOptInfo* rel, Path* path, PathTarget* target) {
  Path* copy = copy_custom_path(path);
  // Only the expressions are compared, in their order. If they match, the copy keeps its own
  // PathTarget, with whatever sort and group labels that carries.
  return equal(path->pathtarget->exprs, target->exprs) ? copy : create_custom_project_path(rel, copy, target);
}

Path* retargeted(RelOptInfo* rel, Path* path, PathTarget* target) {
  // What these deliver is what they do: their children's columns, their keys, their aggregates.
  if (CustomNode<CustomAppend>::is_path(path) || CustomNode<CustomUnique>::is_path(path) ||
      CustomNode<CustomGroupAgg>::is_path(path))
    return projected(rel, path, target);
  Path* copy = copy_custom_path(path);
  copy->pathtarget = target;
  return copy;
}

void copy_remote_custom_path(RelOptInfo* parent, const RelOptInfo* child, PathTarget* target) {
  CustomRemotePaths* copy = remote_pathlist(child) ? make_remote_custom_paths(parent) : nullptr;
  if (!copy) return;
  *copy = {};
  for (Path* path : each<Path>(remote_pathlist(child)))
    copy->pathlists = lappend(copy->pathlists, projected(parent, path, target));
  // This has to follow the loop: the cheapest can be chosen only once the list is complete.
  set_remote_cheapest(copy);
}

Path* below_projection(Path* path) {
  if (!IsA(path, ProjectionPath)) return nullptr;
  Path* subpath = reinterpret_cast<ProjectionPath*>(path)->subpath;
  return IsA(subpath, CustomPath) && custom_support_targets(path->pathtarget) ? subpath : nullptr;
}

bool can_build_on(PlannerInfo* root, const Path* custom) {
  return !has_pseudoconstant_clauses(root, custom->parent->baserestrictinfo) &&
         custom_support_targets(custom->pathtarget);
}

Path* engine_path(PlannerInfo* root, RelOptInfo* rel, Path* path) {
  Path* custom = IsA(path, CustomPath) ? path : below_projection(path);
  // The check is made on the custom path, not on the host's projection above it, whose target
  // below_projection has already checked.
  if (!custom || !can_build_on(root, custom)) return nullptr;
  return custom == path ? path : create_custom_project_path(rel, custom, path->pathtarget);
}

Plan* with_projection(CustomScan* plan) {
  plan->custom_private = encode_private(ProjectPrivate{over_children(plan->custom_scan_tlist, plan)});
  return &plan->scan.plan;
}

Plan* CustomProject::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List*, List* children) {
  Plan* child = only_subplan(path, children);
  Assert(IsA(child, CustomScan));
  return with_projection(Kind::new_plan(root, path, tlist, child));
}
