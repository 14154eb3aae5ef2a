// From a query to its best path, level by level.

#include <algorithm>

#include "host/catalog/entries.hpp"
#include "host/planner/stages.hpp"

set_rel_pathlist_hook_type set_rel_pathlist_hook;
set_join_pathlist_hook_type set_join_pathlist_hook;
create_upper_paths_hook_type create_upper_paths_hook;

namespace host {
namespace {

PlannerInfo* plan_level(PlannerGlobal* glob, Query* query, PlannerInfo* parent);

Path* best_path(PlannerInfo* root) { return fetch_upper_rel(root, UPPERREL_FINAL, nullptr)->cheapest_total_path; }

/// A sub-select that stands for a value becomes a parameter, filled by an init plan.
Param* plan_sublink(PlannerInfo* root, SubLink* sublink) {
  PlannerInfo* subroot = plan_level(root->glob, sublink->subselect, root);
  if (root->plan_params)
    ereport(ERROR, (errcode(ERRCODE_FEATURE_NOT_SUPPORTED),
                    errmsg("a sub-select in place of a value can't refer to the query around it")));
  Path* path = best_path(subroot);
  const Node* value = reinterpret_cast<Node*>(linitial_node(TargetEntry, sublink->subselect->targetList)->expr);
  SubPlan* subplan = makeNode(SubPlan);
  subplan->firstColType = exprType(value);
  subplan->firstColTypmod = exprTypmod(value);
  subplan->firstColCollation = exprCollation(value);
  subplan->startup_cost = path->startup_cost;
  subplan->per_call_cost = path->total_cost;
  Param* param = new_exec_param(root->glob, subplan->firstColType, subplan->firstColTypmod, subplan->firstColCollation);
  subplan->setParam = list_make1_int(param->paramid);
  root->glob->subplans = lappend(root->glob->subplans, create_plan(subroot, path));
  root->glob->subroots = lappend(root->glob->subroots, subroot);
  subplan->plan_id = list_length(root->glob->subplans);
  subplan->plan_name = psprintf("InitPlan %d (returns $%d)", subplan->plan_id, param->paramid);
  root->init_plans = lappend(root->init_plans, subplan);
  return param;
}

Node* preprocess(Node* node, void* context) {
  PlannerInfo* root = static_cast<PlannerInfo*>(context);
  if (node->type == T_SubLink) return reinterpret_cast<Node*>(plan_sublink(root, reinterpret_cast<SubLink*>(node)));
  if (node->type == T_Var && reinterpret_cast<Var*>(node)->varlevelsup > 0)
    return reinterpret_cast<Node*>(replace_outer_var(root, reinterpret_cast<Var*>(node)));
  return expression_tree_mutator(node, preprocess, context);
}

List* preprocess_list(PlannerInfo* root, List* expressions) {
  return reinterpret_cast<List*>(expression_tree_mutator(reinterpret_cast<Node*>(expressions), preprocess, root));
}

// ---- relations ----

void add_to_target(PlannerInfo* root, List* vars) {
  ListCell* cell;
  foreach (cell, vars) {
    PathTarget* target = root->simple_rel_array[lfirst_node(Var, cell)->varno]->reltarget;
    if (!list_member(target->exprs, lfirst(cell))) target->exprs = lappend(target->exprs, lfirst(cell));
  }
}

List* vars_of(void* expression) {
  return pull_var_clause(static_cast<Node*>(expression), PVC_RECURSE_AGGREGATES | PVC_RECURSE_PLACEHOLDERS);
}

RelOptInfo* build_base_relation(PlannerInfo* root, Index index) {
  RangeTblEntry* entry = planner_rt_fetch(index, root);
  RelOptInfo* rel = makeNode(RelOptInfo);
  rel->reloptkind = RELOPT_BASEREL;
  rel->relid = index;
  rel->relids = bms_make_singleton(static_cast<int>(index));
  rel->rtekind = entry->rtekind;
  rel->reltarget = makeNode(PathTarget);
  if (entry->rtekind == RTE_RELATION) {
    const Table* relation = table(entry->relid);
    rel->tuples = relation->rows;
    rel->pages = static_cast<uint32>(relation->rd_rel->relpages);
    rel->relshardid = relation->rd_rel->relshardid;
  }
  return rel;
}

/// What the subquery wants from the relations before it becomes part of their targets.
void plan_subquery(PlannerInfo* root, RelOptInfo* rel, RangeTblEntry* entry) {
  rel->subroot = plan_level(root->glob, entry->subquery, root);
  rel->subplan_params = root->plan_params;
  root->plan_params = NIL;
  ListCell* cell;
  foreach (cell, rel->subplan_params) {
    Var* outer = lfirst_node(NestLoopParam, cell)->paramval;
    Assert(entry->lateral && outer->varno < rel->relid);
    rel->lateral_relids = bms_add_member(rel->lateral_relids, static_cast<int>(outer->varno));
    add_to_target(root, list_make1(outer));
  }
  rel->tuples = best_path(rel->subroot)->rows;
}

void distribute_restrictions(PlannerInfo* root, List* quals) {
  ListCell* cell;
  foreach (cell, quals) {
    RestrictInfo* restriction = make_restriction(static_cast<Expr*>(lfirst(cell)), root->all_baserels);
    if (bms_num_members(restriction->clause_relids) <= 1) {
      // All joins are inner ones: what is the same for every row may as well empty the first relation.
      int relid = restriction->pseudoconstant ? 1 : bms_next_member(restriction->clause_relids, -1);
      RelOptInfo* rel = root->simple_rel_array[relid];
      rel->baserestrictinfo = lappend(rel->baserestrictinfo, restriction);
      continue;
    }
    add_to_target(root, vars_of(restriction->clause));
    for (int relid = -1; (relid = bms_next_member(restriction->clause_relids, relid)) >= 0;)
      root->simple_rel_array[relid]->joininfo = lappend(root->simple_rel_array[relid]->joininfo, restriction);
  }
}

bool is_false(List* restrictions) {
  ListCell* cell;
  foreach (cell, restrictions) {
    const Const* constant = reinterpret_cast<const Const*>(lfirst_node(RestrictInfo, cell)->clause);
    if (IsA(constant, Const) && (constant->constisnull || !DatumGetBool(constant->constvalue))) return true;
  }
  return false;
}

void add_base_paths(PlannerInfo* root, RelOptInfo* rel) {
  if (is_false(rel->baserestrictinfo)) return add_path(rel, create_dummy_path(rel));
  if (rel->relshardid) return add_path(rel, create_remote_path(rel));
  if (rel->rtekind == RTE_RELATION) return add_path(rel, create_seqscan_path(rel));
  ListCell* cell;
  foreach (cell, fetch_upper_rel(rel->subroot, UPPERREL_FINAL, nullptr)->pathlist) {
    SubqueryScanPath* path = create_subqueryscan_path(root, rel, lfirst_node(Path, cell), NIL, rel->lateral_relids);
    add_path(rel, &path->path);
  }
}

void plan_base_relation(PlannerInfo* root, RelOptInfo* rel) {
  rel->reltarget = make_target(rel->reltarget->exprs);
  cost_qual_eval(&rel->baserestrictcost, extract_actual_clauses(rel->baserestrictinfo, false), root);
  rel->rows = clamp_row_est(rel->tuples * selectivity(rel->baserestrictinfo));
  add_base_paths(root, rel);
  if (set_rel_pathlist_hook) set_rel_pathlist_hook(root, rel, rel->relid, planner_rt_fetch(rel->relid, root));
  set_cheapest(rel);
}

/// The relations are joined in the order in which the query names them.
RelOptInfo* join(PlannerInfo* root, RelOptInfo* outer, RelOptInfo* inner) {
  RelOptInfo* joinrel = makeNode(RelOptInfo);
  joinrel->reloptkind = RELOPT_JOINREL;
  joinrel->relids = bms_union(outer->relids, inner->relids);
  joinrel->reltarget = make_target(list_concat(list_copy(outer->reltarget->exprs), list_copy(inner->reltarget->exprs)));
  List* clauses = NIL;
  ListCell* cell;
  foreach (cell, inner->joininfo) {
    if (bms_is_subset(lfirst_node(RestrictInfo, cell)->clause_relids, joinrel->relids))
      clauses = lappend(clauses, lfirst(cell));
  }
  joinrel->rows = clamp_row_est(outer->rows * inner->rows * selectivity(clauses));
  Path* path = create_plain_loop(root, joinrel, outer->cheapest_total_path, inner->cheapest_total_path, clauses);
  if (path) add_path(joinrel, path);
  set_cheapest(joinrel);
  return joinrel;
}

RelOptInfo* plan_relations(PlannerInfo* root, List* quals) {
  int count = list_length(root->parse->rtable);
  root->simple_rel_array_size = count + 1;
  root->simple_rel_array = static_cast<RelOptInfo**>(palloc0((count + 1) * sizeof(RelOptInfo*)));
  root->simple_rte_array = static_cast<RangeTblEntry**>(palloc0((count + 1) * sizeof(RangeTblEntry*)));
  for (int i = 1; i <= count; i++) {
    root->simple_rte_array[i] = rt_fetch(i, root->parse->rtable);
    root->simple_rel_array[i] = build_base_relation(root, static_cast<Index>(i));
    root->all_baserels = bms_add_member(root->all_baserels, i);
  }
  add_to_target(root, vars_of(root->processed_tlist));
  for (int i = 1; i <= count; i++)
    if (root->simple_rte_array[i]->rtekind == RTE_SUBQUERY)
      plan_subquery(root, root->simple_rel_array[i], root->simple_rte_array[i]);
  distribute_restrictions(root, quals);
  RelOptInfo* joined = nullptr;
  for (int i = 1; i <= count; i++) {
    RelOptInfo* rel = root->simple_rel_array[i];
    plan_base_relation(root, rel);
    joined = joined ? join(root, joined, rel) : rel;
  }
  return joined;
}

/// A relation without tables: one row, or none.
RelOptInfo* plan_no_relation(PathTarget* target, List* quals) {
  RelOptInfo* rel = makeNode(RelOptInfo);
  rel->reloptkind = RELOPT_BASEREL;
  rel->reltarget = target;
  rel->rows = 1;
  add_path(rel, create_result_path(rel, target, quals));
  set_cheapest(rel);
  return rel;
}

/// Paths of the query's own target list, on top of those that deliver the columns.
void apply_target(PlannerInfo* root, RelOptInfo* rel, PathTarget* target) {
  if (same_expressions(rel->reltarget, target)) return;
  ListCell* cell;
  foreach (cell, rel->pathlist) {
    lfirst(cell) = create_projection_path(root, rel, lfirst_node(Path, cell), target);
  }
  rel->reltarget = target;
  set_cheapest(rel);
}

PlannerInfo* plan_level(PlannerGlobal* glob, Query* query, PlannerInfo* parent) {
  PlannerInfo* root = makeNode(PlannerInfo);
  root->parse = query;
  root->glob = glob;
  root->parent_root = parent;
  root->query_level = parent ? parent->query_level + 1 : 1;
  root->processed_tlist = query->targetList = preprocess_list(root, query->targetList);
  List* quals = query->quals = preprocess_list(root, query->quals);

  List* exprs = NIL;
  ListCell* cell;
  foreach (cell, query->targetList) exprs = lappend(exprs, lfirst_node(TargetEntry, cell)->expr);
  PathTarget* target = root->upper_targets[UPPERREL_FINAL] = make_target(exprs);
  RelOptInfo* rel = query->rtable ? plan_relations(root, quals) : plan_no_relation(target, quals);
  apply_target(root, rel, target);

  RelOptInfo* final_rel = fetch_upper_rel(root, UPPERREL_FINAL, nullptr);
  final_rel->reltarget = target;
  final_rel->rows = rel->rows;
  final_rel->relshardid = rel->relshardid;
  final_rel->pathlist = list_copy(rel->pathlist);  // they have all competed
  if (create_upper_paths_hook) create_upper_paths_hook(root, UPPERREL_FINAL, rel, final_rel, nullptr);
  set_cheapest(final_rel);
  return root;
}

}  // namespace

PlannedStmt* plan_query(Query* query) {
  PlannerGlobal* glob = makeNode(PlannerGlobal);
  PlannerInfo* root = plan_level(glob, query, nullptr);
  PlannedStmt* statement = makeNode(PlannedStmt);
  statement->planTree = set_plan_references(root, create_plan(root, best_path(root)));
  ListCell *plan, *subroot;
  forboth(plan, glob->subplans, subroot, glob->subroots) {
    lfirst(plan) = set_plan_references(lfirst_node(PlannerInfo, subroot), lfirst_node(Plan, plan));
    finalize_parameters(lfirst_node(Plan, plan), glob->subplans);
  }
  finalize_parameters(statement->planTree, glob->subplans);
  statement->rtable = glob->finalrtable;
  statement->subplans = glob->subplans;
  statement->paramExecTypes = glob->paramExecTypes;
  return statement;
}

}  // namespace host

RelOptInfo* fetch_upper_rel(PlannerInfo* root, UpperRelationKind kind, Relids relids) {
  ListCell* cell;
  foreach (cell, root->upper_rels[kind]) {
    RelOptInfo* rel = lfirst_node(RelOptInfo, cell);
    if (bms_equal(rel->relids, relids)) return rel;
  }
  RelOptInfo* rel = makeNode(RelOptInfo);
  rel->reloptkind = RELOPT_UPPER_REL;
  rel->relids = bms_copy(relids);
  rel->reltarget = makeNode(PathTarget);
  root->upper_rels[kind] = lappend(root->upper_rels[kind], rel);
  return rel;
}
