// From the best path to its plan. References still name range-table entries.

#include "host/nodes/own_plans.hpp"
#include "host/planner/stages.hpp"
#include "host/shards/remote_sql.hpp"
#include "host/sql/coercion.hpp"

namespace host {
namespace {

/// `replaced`: the caller will put a target list of its own into the plan.
Plan* create(PlannerInfo* root, Path* path, bool replaced = false);

/// The expressions as a plan of that path has them.
List* with_parameters(PlannerInfo* root, const Path* path, List* exprs) {
  // A path with param_info uses columns of relations outside it, which reach its plan as
  // nested-loop parameters. Other paths keep their expressions unchanged.
  return path->param_info ? replace_nestloop_params(root, exprs) : exprs;
}

List* target_list(PlannerInfo* root, const Path* path) {
  return with_parameters(root, path, make_tlist_from_pathtarget(path->pathtarget));
}

Plan* with_estimates(Plan* plan, const Path* path) {
  plan->startup_cost = path->startup_cost;
  plan->total_cost = path->total_cost;
  plan->plan_rows = path->rows;
  plan->plan_width = path->pathtarget->width;
  plan->parallel_aware = path->parallel_aware;
  plan->parallel_safe = path->parallel_safe;
  return plan;
}

// Without a plan below, the Result makes a single row itself, provided that the conditions hold.
// They are checked once, not for each row.
Plan* make_result(List* tlist, List* conditions, Plan* below) {
  Result* result = makeNode(Result);
  result->plan.targetlist = tlist;
  result->plan.lefttree = below;
  result->resconstantqual = as<Node>(conditions);
  return &result->plan;
}

/// The plan below a Result with those of the restrictions that are the same for every row, if there are any.
Plan* gated(PlannerInfo* root, const Path* path, Plan* plan, List* restrictions) {
  List* conditions = extract_actual_clauses(restrictions, true);
  // The estimates go onto the lower plan here because create gives them just to the node it gets
  // back, which is then the Result.
  return conditions ? make_result(target_list(root, path), conditions, with_estimates(plan, path)) : plan;
}

// ---- scans ----

Plan* create_custom_scan(PlannerInfo* root, CustomPath* path, List* tlist, List* restrictions) {
  List* children = NIL;
  for (Path* child : each<Path>(path->custom_paths)) children = lappend(children, create(root, child));
  Plan* plan = path->methods->PlanCustomPath(root, path->path.parent, path, tlist, restrictions, children);
  Assert(IsA(plan, CustomScan));
  CustomScan* scan = as<CustomScan>(plan);
  // The path's own callback built these from the untranslated restrictions, so parameters are put
  // in after it returns. The target list had them already.
  plan->qual = with_parameters(root, &path->path, plan->qual);
  scan->custom_exprs = with_parameters(root, &path->path, scan->custom_exprs);
  return plan;
}

Plan* create_own_scan(PlannerInfo* root, Path* path, List* restrictions) {
  const RelOptInfo* rel = path->parent;
  Scan* scan;
  if (auto subquery = if_is(SubqueryScanPath, path)) {
    SubqueryScan* plan = makeNode(SubqueryScan);
    // The subquery's paths belong to a PlannerInfo of its own, so its plan must be made with that
    // one and not with root.
    plan->subplan = create_plan(rel->subroot, subquery->subpath);
    pass_subquery_params(root, rel->subplan_params);
    scan = &plan->scan;
  } else {
    scan = IsA(path, RemotePath) ? &makeNode(RemotePlan)->scan : makeNode(SeqScan);
  }
  scan->scanrelid = rel->relid;
  scan->plan.targetlist = target_list(root, path);
  // The pseudoconstant restrictions are left out here; create_scan hands the same list to gated,
  // which checks them above the scan.
  scan->plan.qual = with_parameters(root, path, extract_actual_clauses(restrictions, false));
  // Comes last because it is given just the plan and the table's OID: relation, target list and
  // conditions must be filled in by then.
  if (auto remote = if_is(RemotePlan, scan)) write_remote_sql(remote, planner_rt_fetch(rel->relid, root)->relid);
  return &scan->plan;
}

/// Every custom path counts as a scan of its relation: that of a join has no restrictions, and so no gate.
Plan* create_scan(PlannerInfo* root, Path* path, bool replaced) {
  List* restrictions = scan_restrictions(path->parent, path->param_info);
  if (!IsA(path, CustomPath)) return gated(root, path, create_own_scan(root, path, restrictions), restrictions);
  // A scan may go without a target list when the caller will supply one. With a gate on top, the
  // caller's list lands on the Result instead, so the scan below still needs its own.
  List* tlist = replaced && !has_pseudoconstant_clauses(root, restrictions) ? NIL : target_list(root, path);
  return gated(root, path, create_custom_scan(root, as<CustomPath>(path), tlist, restrictions), restrictions);
}

// ---- the nodes above ----

Plan* create_projection(PlannerInfo* root, ProjectionPath* path) {
  // With dummypp the projection gets no node: its list simply replaces that of the plan below,
  // which is told so through the last argument. Otherwise a Result computes it.
  Plan* plan = create(root, path->subpath, path->dummypp);
  List* tlist = target_list(root, &path->path);
  if (!path->dummypp) return make_result(tlist, NIL, plan);
  plan->targetlist = tlist;
  return plan;
}

Plan* create_append(PlannerInfo* root, AppendPath* path) {
  List* tlist = target_list(root, &path->path);
  // An append with no children becomes a Result whose condition is constant false: it has the
  // right columns and no rows.
  if (!path->subpaths) return make_result(tlist, list_make1(makeBoolConst(false, false)), nullptr);
  Append* append = makeNode(Append);
  append->plan.targetlist = tlist;
  for (Path* child : each<Path>(path->subpaths))
    append->appendplans = lappend(append->appendplans, create(root, child));
  append->part_prune_infos = plan_run_time_pruning(root, path);
  return &append->plan;
}

Plan* create_nestloop(PlannerInfo* root, NestPath* path) {
  NestLoop* loop = makeNode(NestLoop);
  Plan* plan = &loop->join.plan;
  plan->targetlist = target_list(root, &path->path);
  plan->lefttree = create(root, path->outerjoinpath);
  Relids outer_relids = path->outerjoinpath->parent->relids, saved = root->curOuterRels;
  // While the inner side is planned, the outer side's relations count as available, so that
  // references to them can become parameters. The old set is put back afterwards, or plans outside
  // this inner side would take them for available too.
  root->curOuterRels = bms_union(saved, outer_relids);
  plan->righttree = create(root, path->innerjoinpath);
  root->curOuterRels = saved;

  // An inner join can check its conditions together. For an outer join they are split: the join's
  // own conditions decide whether a row has a match, and the filter runs on the result,
  // null-filled rows included.
  List *conditions = extract_actual_clauses(path->joinrestrictinfo, false), *filter = NIL;
  if (IS_OUTER_JOIN(path->jointype))
    extract_actual_join_clauses(path->joinrestrictinfo, path->path.parent->relids, &conditions, &filter);
  loop->join.jointype = path->jointype;
  loop->join.inner_unique = path->inner_unique;
  loop->join.joinqual = with_parameters(root, &path->path, conditions);
  plan->qual = with_parameters(root, &path->path, filter);
  // Has to follow the planning of the inner side and of the conditions, which is when parameters
  // are requested. Those not supplied by this outer side remain for a loop further up.
  loop->nestParams = take_nestloop_params(root, outer_relids);
  return gated(root, &path->path, plan, path->joinrestrictinfo);
}

List* add_key(List* keys, const TargetEntry* column, bool descending = false, bool nulls_first = false) {
  // Covers the lookups in ordering_keys, which give null when the input doesn't deliver the
  // column.
  if (!column) elog(ERROR, "could not find pathkey item to sort");
  return lappend(keys, make_sort_clause(column->resno, type_of(column->expr), descending, nulls_first));
}

/// The columns of its input that a node orders it by.
List* ordering_keys(const PlannerInfo* root, const Path* path, List* input) {
  // Keys are looked up in the input's target list, so their numbers are positions in the input's
  // rows. A sort takes direction and null order from the path; grouping and Unique use the
  // defaults. An aggregate without GROUP BY gets no keys.
  List* keys = NIL;
  if (path->pathtype == T_Sort)
    for (PathKey* key : each<PathKey>(path->pathkeys))
      keys =
          add_key(keys, find_key_entry(key, input), key->pk_strategy == BTGreaterStrategyNumber, key->pk_nulls_first);
  if (path->pathtype == T_Agg)
    for (Expr* key : each<Expr>(get_sortgrouplist_exprs(root->parse->groupClause, root->parse->targetList)))
      keys = add_key(keys, tlist_member_ignore_relabel(key, input));
  if (path->pathtype == T_Unique)
    for (TargetEntry* column : each<TargetEntry>(input)) keys = add_key(keys, column);
  return keys;
}

Plan* create_upper(PlannerInfo* root, UpperPath* upper) {
  const Path* path = &upper->path;
  // The input's plan comes first, because the ordering keys refer to its target list.
  Plan *input = create(root, upper->subpath), *plan;
  if (path->pathtype == T_Limit) {
    Limit* limit = makeNode(Limit);
    limit->limitOffset = root->parse->limitOffset;
    limit->limitCount = root->parse->limitCount;
    plan = &limit->plan;
  } else {
    // The node is allocated as an OrderingPlan but tagged with the path's type, which is why the
    // IsA tests below can tell an Agg apart.
    auto ordering = as<OrderingPlan>(newNode(sizeof(OrderingPlan), path->pathtype));
    ordering->keys = ordering_keys(root, path, input->targetlist);
    plan = &ordering->plan;
  }
  plan->lefttree = input;
  // An aggregate computes new columns; the other nodes hand on those of their input. They get a
  // copy, since create_plan later changes names and junk marks in place, and the input's list must
  // not change along with them.
  plan->targetlist = IsA(plan, Agg) ? target_list(root, path) : copyObject(input->targetlist);
  if (IsA(plan, Agg)) plan->qual = as<List>(root->parse->havingQual);
  return plan;
}

Plan* create_node(PlannerInfo* root, Path* path, bool replaced) {
  switch (path->type) {
    case T_ProjectionPath:
      return create_projection(root, as<ProjectionPath>(path));
    case T_ResultPath:
      return make_result(target_list(root, path), as<ResultPath>(path)->quals, nullptr);
    case T_AppendPath:
      return create_append(root, as<AppendPath>(path));
    case T_NestPath:
      return create_nestloop(root, as<NestPath>(path));
    case T_UpperPath:
      return create_upper(root, as<UpperPath>(path));
    default:
      // The remaining path types read a relation, or are custom paths; only here does the replaced
      // flag matter.
      return create_scan(root, path, replaced);
  }
}

Plan* create(PlannerInfo* root, Path* path, bool replaced) {
  return with_estimates(create_node(root, path, replaced), path);
}

}  // namespace

Plan* create_plan(PlannerInfo* root, Path* path) {
  Plan* plan = create(root, path);
  // A parameter still waiting has no nested loop that would supply its value.
  if (root->curOuterParams) elog(ERROR, "failed to assign all NestLoopParams to plan nodes");
  Assert(list_length(plan->targetlist) >= list_length(root->processed_tlist));
  for (TargetEntry* entry : each<TargetEntry>(plan->targetlist)) {
    // Entries past the processed list were added for the plan's own use. If two columns were asked
    // for and the plan has three, the third becomes junk without a name, while the first two take
    // name and junk mark from the list.
    bool asked_for = entry->resno <= list_length(root->processed_tlist);
    auto output = asked_for ? list_nth_node(TargetEntry, root->processed_tlist, entry->resno - 1) : nullptr;
    entry->resname = output ? output->resname : nullptr;
    entry->resjunk = !output || output->resjunk;
  }
  plan->initPlan = joined(plan->initPlan, root->init_plans);
  return plan;
}

}  // namespace host
