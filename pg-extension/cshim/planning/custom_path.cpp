#include "cshim/planning/custom_path.h"

#include "cshim/planning/clauses.h"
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

/// What the engine delivers. The host gives its final target to a path that is in order already, and itself computes
/// from these columns what the engine can't.
static List* delivered(List* tlist) {
  PathTarget* target = create_empty_pathtarget();
  for (TargetEntry* entry : each<TargetEntry>(tlist)) {
    if (custom_support_output(as_node(entry->expr)))
      add_column_to_pathtarget(target, entry->expr, 0);
    else
      add_new_columns_to_pathtarget(target, columns_in(as_node(entry->expr)));
  }
  return target->exprs ? copyObject(make_tlist_from_pathtarget(target)) : build_dummy_path_tlist();
}

/// To the host, a union's columns belong to no relation (`varno` 0), and EXPLAIN can't name them. So `varnoold` says
/// whose names the columns have: those of a union, its first part's. The host numbers it for the finished plan.
static void note_names(const Query* query, List* tlist) {
  Node* first = query->setOperations;
  while (first && IsA(first, SetOperationStmt)) first = reinterpret_cast<SetOperationStmt*>(first)->larg;
  for (TargetEntry* entry : each<TargetEntry>(tlist)) {
    Var* column = reinterpret_cast<Var*>(entry->expr);
    if (!IsA(column, Var)) continue;
    column->varnoold = column->varno ? column->varno : reinterpret_cast<RangeTblRef*>(first)->rtindex;
  }
}

void show_names(CustomScan* plan) {
  if (plan->scan.scanrelid) return;  // a table's columns have their own
  for (TargetEntry* entry : each<TargetEntry>(plan->custom_scan_tlist)) {
    Var* column = reinterpret_cast<Var*>(entry->expr);
    if (IsA(column, Var)) column->varno = column->varnoold;
  }
}

CustomScan* make_custom_plan(PlannerInfo* root, CustomPath* path, List* tlist, Plan* outer, Plan* inner,
                             const CustomScanMethods* methods) {
  if (!tlist) tlist = build_path_tlist(root, &path->path);
  CustomScan* plan = makeNode(CustomScan);
  plan->scan.plan.targetlist = tlist;
  plan->scan.plan.lefttree = outer;
  plan->scan.plan.righttree = inner;
  plan->flags = path->flags;
  plan->custom_scan_tlist = delivered(tlist);
  note_names(root->parse, plan->custom_scan_tlist);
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
