/*
 * Puts a projection over a custom path, with a target of its own. The plan's private list is
 * nothing but the target list, rewritten to refer to the child's rows, and the node picks it up
 * from there when it begins.
 */
#include "cshim/custom_project.h"

#include "cshim/target_list.h"

CustomPath* create_custom_project_path(RelOptInfo* rel, CustomPath* child, PathTarget* target) {
  // The child is both the model and the path below, so rows, costs and order are its own and the
  // projection counts as free.
  CustomPath* path = make_custom_path(rel, &child->path, &child->path, &CustomNode<CustomProject>::path_methods);
  path->path.pathtarget = target;
  path->flags = child->flags;
  return path;
}

Plan* CustomProject::create_plan(PlannerInfo* root, RelOptInfo* rel, CustomPath* path, List* tlist, List*,
                                 List* children) {
  Assert(list_length(children) == 1);
  Plan* child = static_cast<Plan*>(linitial(children));
  if (static_cast<Path*>(linitial(path->custom_paths))->parent == rel) child = without_gate(child);
  Assert(IsA(child, CustomScan));
  CustomScan* plan = make_custom_plan_over(root, path, tlist, child, &CustomNode<CustomProject>::scan_methods);
  // The host looks for parameters in these expressions, and not in the private list.
  plan->custom_exprs = list_make1(extract_custom_params(reinterpret_cast<Node*>(plan->scan.plan.targetlist), NIL));
  plan->custom_private = fix_custom_expr_refs(plan->custom_scan_tlist, &plan->scan.plan);
  return &plan->scan.plan;
}

void CustomProject::begin(State* state) {
  state->targetlist = reinterpret_cast<CustomScan*>(state->ss.ps.plan)->custom_private;
}
