/*
 * Lifts the engine's paths for a subquery into the relation that stands for it in the outer query.
 * The remote paths of the subquery's final relation come first, then motions over them, then the
 * local paths that engine_path accepts. The hook does this for subqueries in FROM, and the
 * planning of unions calls add_custom_subquery_paths for their leaves.
 */
#include "cshim/kinds/custom_subquery.h"

#include "cshim/kinds/custom_motion.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"
#include "cshim/planning/target_list.h"

using Kind = CustomNode<CustomSubqueryScan>;

static Path* create_custom_subquery_path(PlannerInfo* root, RelOptInfo* rel, Path* subpath) {
  // The order of the subquery is given in its own variables. It is translated into the outer
  // query's, so that plans above can recognise it.
  List* pathkeys =
      convert_subquery_pathkeys(root, rel, subpath->pathkeys, make_tlist_from_pathtarget(subpath->pathtarget));
  SubqueryScanPath* scan = create_subqueryscan_path(root, rel, subpath, pathkeys, rel->lateral_relids);
  // The host's scan path becomes the child. It brings the estimates, of which 100 is offered as
  // 80, and later the plan with the filter.
  Path* path = &Kind::path_over(rel, &scan->path)->path;
  constexpr double share_of_host_cost = 0.8;
  path->startup_cost *= share_of_host_cost;
  path->total_cost *= share_of_host_cost;
  return path;
}

void add_custom_subquery_paths(PlannerInfo* root, RelOptInfo* rel) {
  // Init plans hang on the subquery's top node, where nobody would run them.
  if (!rel->subroot || rel->subroot->init_plans) return;
  RelOptInfo* subquery = fetch_upper_rel(rel->subroot, UPPERREL_FINAL, nullptr);
  // The shard is passed up before the checks, so it is set even where no path is offered.
  rel->relshardid = subquery->relshardid;
  // The engine filters and projects, or the subquery stays with the host.
  if (!custom_support_restriction(rel->baserestrictinfo) || !custom_support_targets(rel->reltarget) ||
      !custom_support_outer_clauses(get_baserel_parampathinfo(root, rel, rel->lateral_relids)))
    return;

  mark_has_pseudo_constant(root, rel, rel->baserestrictinfo);
  for (Path* subpath : each<Path>(remote_pathlist(subquery)))
    add_remote_custom_path(rel, create_custom_subquery_path(root, rel, subpath));
  add_motions<CustomSubqueryScan>(rel);
  // The subquery's paths belong to its own planner state, hence subroot. Paths that the engine
  // can't build on come back as null and are skipped.
  for (Path* path : each<Path>(subquery->pathlist))
    if (Path* subpath = engine_path(rel->subroot, subquery, path))
      add_path(rel, create_custom_subquery_path(root, rel, subpath));
}

static void custom_subquery_add_path(PlannerInfo* root, RelOptInfo* rel, Index, RangeTblEntry* rte) {
  // A relation proved empty keeps the host's dummy path.
  if (enable_custom_sqlscan && !is_dummy_rel(rel) && rte->rtekind == RTE_SUBQUERY) add_custom_subquery_paths(root, rel);
}

void register_set_subquery_pathlist_hook() { install_hook<custom_subquery_add_path>(set_rel_pathlist_hook); }

Plan* CustomSubqueryScan::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List*,
                                      List* children) {
  Plan* scan = only_subplan(path, children);
  CustomScan* plan = Kind::new_plan(root, path, tlist, scan);
  // The host's scan only lends its filter: the rows come from the plan below it.
  Node* targetlist = fix_custom_expr_refs(as_node(with_params_noted(plan->custom_scan_tlist, plan)), scan);
  plan->custom_private = encode_private(Private{reinterpret_cast<List*>(targetlist)});
  return &plan->scan.plan;
}
