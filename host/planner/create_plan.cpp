// From the best path to its plan. References still name range-table entries.

#include "host/planner/stages.hpp"

namespace host {
namespace {

Plan* create(PlannerInfo* root, Path* path);

List* target_list(PlannerInfo* root, const Path* path) {
  List* tlist = make_tlist_from_pathtarget(path->pathtarget);
  return path->param_info ? reinterpret_cast<List*>(replace_nestloop_params(root, reinterpret_cast<Node*>(tlist)))
                          : tlist;
}

void copy_estimates(Plan* plan, const Path* path) {
  plan->startup_cost = path->startup_cost;
  plan->total_cost = path->total_cost;
  plan->plan_rows = path->rows;
  plan->plan_width = path->pathtarget->width;
  plan->parallel_aware = path->parallel_aware;
  plan->parallel_safe = path->parallel_safe;
}

Result* make_result(List* tlist, List* conditions, Plan* below) {
  Result* result = makeNode(Result);
  result->plan.targetlist = tlist;
  result->plan.lefttree = below;
  result->resconstantqual = reinterpret_cast<Node*>(conditions);
  return result;
}

Plan* create_subquery_scan(PlannerInfo* root, SubqueryScanPath* path, List* tlist, List* quals) {
  const RelOptInfo* rel = path->path.parent;
  SubqueryScan* plan = makeNode(SubqueryScan);
  plan->subplan = create_plan(rel->subroot, path->subpath);
  plan->scan.scanrelid = rel->relid;
  plan->scan.plan.targetlist = tlist;
  plan->scan.plan.qual = quals;
  pass_subquery_params(root, rel->subplan_params);
  return &plan->scan.plan;
}

Plan* create_custom_scan(PlannerInfo* root, CustomPath* path, List* tlist, List* clauses) {
  List* children = NIL;
  ListCell* cell;
  foreach (cell, path->custom_paths) children = lappend(children, create(root, lfirst_node(Path, cell)));
  Plan* plan = path->methods->PlanCustomPath(root, path->path.parent, path, tlist, clauses, children);
  Assert(IsA(plan, CustomScan));
  CustomScan* scan = reinterpret_cast<CustomScan*>(plan);
  scan->custom_relids = path->path.parent->relids;
  if (path->path.param_info) {
    plan->qual = reinterpret_cast<List*>(replace_nestloop_params(root, reinterpret_cast<Node*>(plan->qual)));
    scan->custom_exprs =
        reinterpret_cast<List*>(replace_nestloop_params(root, reinterpret_cast<Node*>(scan->custom_exprs)));
  }
  return plan;
}

/// A scan below the conditions that are the same for every row.
Plan* create_scan(PlannerInfo* root, Path* path) {
  RelOptInfo* rel = path->parent;
  bool base = rel->reloptkind == RELOPT_BASEREL;
  List* clauses = base ? list_copy(rel->baserestrictinfo) : NIL;
  if (path->param_info) clauses = list_concat(clauses, list_copy(path->param_info->ppi_clauses));
  List* tlist = target_list(root, path);
  List* quals = extract_actual_clauses(clauses, false);
  if (path->param_info) quals = reinterpret_cast<List*>(replace_nestloop_params(root, reinterpret_cast<Node*>(quals)));
  Plan* plan;
  switch (path->type) {
    case T_CustomPath:
      plan = create_custom_scan(root, reinterpret_cast<CustomPath*>(path), tlist, clauses);
      break;
    case T_RemotePath:
      plan = &create_remote_plan(root, reinterpret_cast<RemotePath*>(path), tlist, quals)->scan.plan;
      break;
    case T_SubqueryScanPath:
      plan = create_subquery_scan(root, reinterpret_cast<SubqueryScanPath*>(path), tlist, quals);
      break;
    default: {
      SeqScan* scan = reinterpret_cast<SeqScan*>(newNode(sizeof(SeqScan), T_SeqScan));
      scan->scanrelid = rel->relid;
      plan = &scan->plan;
      plan->targetlist = tlist;
      plan->qual = quals;
      break;
    }
  }
  copy_estimates(plan, path);
  List* conditions = extract_actual_clauses(clauses, true);
  if (conditions == NIL) return plan;
  plan = &make_result(copyObject(plan->targetlist), conditions, plan)->plan;
  copy_estimates(plan, path);
  return plan;
}

/// Every plan but an Append can compute another target list in place of its own.
Plan* create_projection(PlannerInfo* root, ProjectionPath* path) {
  Plan* plan = create(root, path->subpath);
  List* tlist = target_list(root, &path->path);
  if (IsA(plan, Append))
    plan = &make_result(tlist, NIL, plan)->plan;
  else
    plan->targetlist = tlist;
  copy_estimates(plan, &path->path);
  return plan;
}

Plan* create_append(PlannerInfo* root, AppendPath* path) {
  List* tlist = target_list(root, &path->path);
  if (path->subpaths == NIL) return &make_result(tlist, list_make1(makeBoolConst(false, false)), nullptr)->plan;
  Append* append = makeNode(Append);
  append->plan.targetlist = tlist;
  ListCell* cell;
  foreach (cell, path->subpaths) {
    append->appendplans = lappend(append->appendplans, create(root, lfirst_node(Path, cell)));
  }
  return &append->plan;
}

Plan* create_nestloop(PlannerInfo* root, NestPath* path) {
  NestLoop* plan = makeNode(NestLoop);
  List* tlist = target_list(root, &path->path);
  Plan* outer = create(root, path->outerjoinpath);
  Relids outer_relids = path->outerjoinpath->parent->relids, saved = root->curOuterRels;
  root->curOuterRels = bms_union(saved, outer_relids);
  Plan* inner = create(root, path->innerjoinpath);
  root->curOuterRels = saved;
  plan->join.plan.targetlist = tlist;
  plan->join.plan.lefttree = outer;
  plan->join.plan.righttree = inner;
  plan->join.jointype = path->jointype;
  plan->join.joinqual = extract_actual_clauses(path->joinrestrictinfo, false);
  plan->nestParams = take_nestloop_params(root, outer_relids);
  return &plan->join.plan;
}

Plan* create(PlannerInfo* root, Path* path) {
  Plan* plan;
  switch (path->type) {
    case T_ProjectionPath:
      return create_projection(root, reinterpret_cast<ProjectionPath*>(path));
    case T_ResultPath:
      plan = &make_result(target_list(root, path), reinterpret_cast<ResultPath*>(path)->quals, nullptr)->plan;
      break;
    case T_AppendPath:
      plan = create_append(root, reinterpret_cast<AppendPath*>(path));
      break;
    case T_NestPath:
      plan = create_nestloop(root, reinterpret_cast<NestPath*>(path));
      break;
    default:
      return create_scan(root, path);
  }
  copy_estimates(plan, path);
  return plan;
}

}  // namespace

Plan* create_plan(PlannerInfo* root, Path* path) {
  Plan* plan = create(root, path);
  if (root->curOuterParams) elog(ERROR, "failed to assign all NestLoopParams to plan nodes");
  ListCell *cell, *column;
  forboth(cell, plan->targetlist, column, root->processed_tlist) {
    lfirst_node(TargetEntry, cell)->resname = lfirst_node(TargetEntry, column)->resname;
  }
  plan->initPlan = list_concat(plan->initPlan, root->init_plans);
  return plan;
}

}  // namespace host
