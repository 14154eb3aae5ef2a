#include "cshim/planning/custom_path.h"

#include "cshim/planning/target_list.h"

CustomPath* make_custom_path(const Path& model, List* children, const CustomPathMethods* methods) {
  CustomPath* path = makeNode(CustomPath);
  path->path = model;
  path->path.type = T_CustomPath;
  path->path.pathtype = T_CustomScan;
  path->path.parallel_aware = path->path.parallel_safe = false;
  path->path.parallel_workers = 0;
  path->custom_paths = children;
  path->flags = CUSTOMPATH_SUPPORT_PROJECTION;
  path->methods = methods;
  return path;
}

CustomScan* make_custom_plan(PlannerInfo* root, CustomPath* path, List* tlist, Plan* outer, Plan* inner,
                             const CustomScanMethods* methods) {
  if (!tlist) tlist = build_path_tlist(root, &path->path);
  CustomScan* plan = makeNode(CustomScan);
  plan->scan.plan.targetlist = tlist;
  plan->scan.plan.lefttree = outer;
  plan->scan.plan.righttree = inner;
  plan->flags = path->flags;
  plan->custom_scan_tlist = tlist ? copyObject(tlist) : build_dummy_path_tlist();
  plan->custom_exprs = list_make1(NIL);
  plan->methods = methods;
  return plan;
}

Plan* only_subplan(CustomPath* path, List* children) {
  Assert(list_length(children) == 1);
  Plan* plan = linitial_node(Plan, children);
  if (!IsA(plan, Result) || !outerPlan(plan)) return plan;
  Assert(only_subpath(&path->path)->parent == path->path.parent);
  return outerPlan(plan);
}
