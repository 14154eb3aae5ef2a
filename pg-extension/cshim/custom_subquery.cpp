#include "cshim/custom_subquery.h"

#include "cshim/clauses.h"
#include "cshim/remote_paths.h"
#include "cshim/target_list.h"
#include "cshim/variables.h"

static set_rel_pathlist_hook_type previous_hook;

CustomPath* create_custom_subquery_path(PlannerInfo* root, RelOptInfo* rel, Path* subpath, List* pathkeys,
                                        Relids required_outer) {
  SubqueryScanPath* scan = create_subqueryscan_path(root, rel, subpath, pathkeys, required_outer);
  CustomPath* path = make_custom_path(rel, &scan->path, &scan->path, &CustomNode<CustomSubqueryScan>::path_methods);
  path->path.startup_cost *= 0.8;
  path->path.total_cost *= 0.8;
  return path;
}

/// A scan of the subquery as that path of its own delivers it.
static Path* scan_of(PlannerInfo* root, RelOptInfo* rel, Path* subpath) {
  List* pathkeys =
      convert_subquery_pathkeys(root, rel, subpath->pathkeys, make_tlist_from_pathtarget(subpath->pathtarget));
  return &create_custom_subquery_path(root, rel, subpath, pathkeys, rel->lateral_relids)->path;
}

/// Whether the engine can apply all that the subquery's scan will have to: its own restrictions, and where it refers to
/// other relations, the join clauses that come with their rows.
static bool supports_clauses(PlannerInfo* root, RelOptInfo* rel) {
  const ParamPathInfo* outer = get_baserel_parampathinfo(root, rel, rel->lateral_relids);
  return custom_support_restriction(rel->baserestrictinfo) &&
         (!outer || custom_support_restriction(outer->ppi_clauses));
}

/// Whether the engine can run the path below another node. There the host neither puts a Result with conditions on
/// top of it nor computes what the engine can't.
static bool runs_below(PlannerInfo* subroot, const Path* path) {
  return IsA(path, CustomPath) && !has_pseudoconstant_clauses(subroot, path->parent->baserestrictinfo) &&
         custom_support_targets(path->pathtarget);
}

static void custom_subquery_add_path(PlannerInfo* root, RelOptInfo* rel, Index rti, RangeTblEntry* rte) {
  if (previous_hook) previous_hook(root, rel, rti, rte);
  if (!enable_custom_planner || !enable_custom_sqlscan || is_dummy_rel(rel) || rte->rtekind != RTE_SUBQUERY) return;
  if (!rel->subroot || rel->subroot->init_plans) return;
  RelOptInfo* subquery = fetch_upper_rel(rel->subroot, UPPERREL_FINAL, nullptr);
  rel->relshardid = subquery->relshardid;
  // The engine filters and projects, or the subquery stays with the host.
  if (!supports_clauses(root, rel) || !custom_support_targets(rel->reltarget)) return;

  ListCell* cell;
  if (CustomRemotePaths* remote = get_remote_custom_paths(subquery); remote && remote->pathlists) {
    set_remote_cheapest(remote);
    foreach (cell, remote->pathlists) add_remote_custom_path(rel, scan_of(root, rel, static_cast<Path*>(lfirst(cell))));
    if (has_pseudoconstant_clauses(root, rel->baserestrictinfo)) mark_has_pseudo_constant(rel);
  }
  foreach (cell, subquery->pathlist) {
    if (runs_below(rel->subroot, static_cast<Path*>(lfirst(cell))))
      add_path(rel, scan_of(root, rel, static_cast<Path*>(lfirst(cell))));
  }
}

void register_set_subquery_pathlist_hook() {
  previous_hook = set_rel_pathlist_hook;
  set_rel_pathlist_hook = custom_subquery_add_path;
}

Plan* CustomSubqueryScan::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List*,
                                      List* children) {
  Plan* child = without_gate(static_cast<Plan*>(linitial(children)));
  CustomScan* plan = make_custom_plan_over(root, path, tlist, child, &CustomNode<CustomSubqueryScan>::scan_methods);
  plan->custom_private = fix_custom_expr_refs(plan->custom_scan_tlist, child);
  return &plan->scan.plan;
}
