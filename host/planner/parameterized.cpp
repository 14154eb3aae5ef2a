// Paths that take values from relations outside of them, and the nested loops that supply these.

#include "host/planner/stages.hpp"

using namespace host;

namespace {

// Decides where join clauses are applied when a path takes values from outer relations, and builds
// the nested loops that supply them. A relation keeps one ParamPathInfo for each set of outer
// relations, and paths with the same set share it, so they agree on the number of rows. The clause
// test that gives clauses to a parameterized path also removes them from the joins above it. A
// nested loop is costed in a workspace first, and create_nestloop_path then builds the path from
// that.
ParamPathInfo* find_param_info(const RelOptInfo* rel, Relids required_outer) {
  for (ParamPathInfo* info : each<ParamPathInfo>(rel->ppilist))
    if (bms_equal(info->ppi_req_outer, required_outer)) return info;
  return nullptr;
}

/// The join clauses that a path of the relation applies when it has these outer relations.
List* movable_clauses(const RelOptInfo* rel, Relids required_outer) {
  List* movable = NIL;
  // For relation 1 with outer relation 2, a clause on 1 and 2 qualifies, while one on 1 and 3 has
  // to wait for a join that has 3.
  Relids available = bms_union(rel->relids, required_outer);
  for (RestrictInfo* clause : each<RestrictInfo>(rel->joininfo))
    if (join_clause_is_movable_into(clause, rel->relids, available)) movable = lappend(movable, clause);
  return movable;
}

/// The clauses that the path doesn't apply already.
List* not_applied_by(const Path* path, List* clauses) {
  // The caller's own list comes back here, not a copy, so the result must not be changed in place.
  if (!path->param_info) return clauses;
  Relids own = path->parent->relids, available = bms_union(own, PATH_REQ_OUTER(path));
  List* rest = NIL;
  for (RestrictInfo* clause : each<RestrictInfo>(clauses))
    if (!join_clause_is_movable_into(clause, own, available)) rest = lappend(rest, clause);
  return rest;
}

}  // namespace

bool join_clause_is_movable_into(RestrictInfo* clause, Relids current, Relids current_and_outer) {
  // The clause must concern the current relations and find all others available. The last two
  // tests protect outer joins: a clause moved to the side whose rows are preserved would drop rows
  // that must appear with nulls, and one moved below the join that makes its columns null would be
  // checked too early.
  return bms_overlap(clause->clause_relids, current) && bms_is_subset(clause->clause_relids, current_and_outer) &&
         !bms_overlap(clause->outer_relids, current) && !bms_overlap(clause->nullable_relids, current);
}

// Finds or makes the entry for these outer relations, also for the two functions below. A new
// entry has no clauses and ppi_rows 0, which its callers fill in; without outer relations there is
// no entry.
ParamPathInfo* get_appendrel_parampathinfo(RelOptInfo* appendrel, Relids required_outer) {
  if (bms_is_empty(required_outer)) return nullptr;
  if (ParamPathInfo* known = find_param_info(appendrel, required_outer)) return known;
  ParamPathInfo* info = makeNode(ParamPathInfo);
  info->ppi_req_outer = bms_copy(required_outer);
  appendrel->ppilist = lappend(appendrel->ppilist, info);
  return info;
}

ParamPathInfo* get_baserel_parampathinfo(PlannerInfo* root, RelOptInfo* baserel, Relids required_outer) {
  ParamPathInfo* info = get_appendrel_parampathinfo(baserel, required_outer);
  // A filled entry has at least one row because of clamp_row_est, so 0 marks one that was just
  // made or not yet estimated.
  if (!info || info->ppi_rows > 0) return info;
  info->ppi_clauses = movable_clauses(baserel, required_outer);
  info->ppi_rows = clamp_row_est(baserel->rows * selectivity(root, info->ppi_clauses, baserel->relid));
  return info;
}

ParamPathInfo* get_joinrel_parampathinfo(PlannerInfo* root, RelOptInfo* joinrel, Path* outer_path, Path* inner_path,
                                         SpecialJoinInfo*, Relids required_outer, List** restrict_clauses) {
  ParamPathInfo* info = get_appendrel_parampathinfo(joinrel, required_outer);
  if (!info) return nullptr;
  // A clause such as t1.a + t2.b = t3.c, with t3 outside, can be checked by neither input if each
  // takes parameters from t3 alone. It is added to the join's own clauses. ppi_clauses stays
  // empty, since what is left for the join depends on its inputs.
  List* movable = movable_clauses(joinrel, required_outer);
  *restrict_clauses = joined(not_applied_by(outer_path, not_applied_by(inner_path, movable)), *restrict_clauses);
  info->ppi_rows = clamp_row_est(joinrel->rows * selectivity(root, movable));
  return info;
}

Relids calc_nestloop_required_outer(Relids outerrelids, Relids outer_paramrels, Relids, Relids inner_paramrels) {
  // The outer side supplies the inner one: if the inner path needs 1 and 3 and the outer relation
  // is 1, only 3 remains. An empty set becomes null because callers test the pointer.
  Relids required = bms_difference(bms_union(outer_paramrels, inner_paramrels), outerrelids);
  return bms_is_empty(required) ? nullptr : required;
}

void initial_cost_nestloop(PlannerInfo*, JoinCostWorkspace* workspace, JoinType, Path* outer_path, Path* inner_path,
                           JoinPathExtraData*) {
  workspace->startup_cost = outer_path->startup_cost + inner_path->startup_cost;
  // The inner path runs in full for each outer row: an outer cost of 10 with 100 rows and an inner
  // cost of 0.5 make 60.
  workspace->total_cost = outer_path->total_cost + outer_path->rows * inner_path->total_cost;
  workspace->run_cost = workspace->total_cost - workspace->startup_cost;
}

NestPath* create_nestloop_path(PlannerInfo* root, RelOptInfo* joinrel, JoinType jointype, JoinCostWorkspace* workspace,
                               JoinPathExtraData* extra, Path* outer_path, Path* inner_path, List* restrict_clauses,
                               List* pathkeys, Relids required_outer) {
  NestPath* loop = makeNode(NestPath);
  loop->jointype = jointype;
  loop->inner_unique = extra->inner_unique;
  loop->outerjoinpath = outer_path;
  loop->innerjoinpath = inner_path;
  loop->joinrestrictinfo = not_applied_by(inner_path, restrict_clauses);

  Path* path = &loop->path;
  path->pathtype = T_NestLoop;
  path->parent = joinrel;
  path->pathtarget = joinrel->reltarget;
  path->pathkeys = pathkeys;
  // Must come after joinrestrictinfo is set, as it may add clauses to that list, and before the
  // list is costed.
  path->param_info = get_joinrel_parampathinfo(root, joinrel, outer_path, inner_path, extra->sjinfo, required_outer,
                                               &loop->joinrestrictinfo);
  path->rows = path->param_info ? path->param_info->ppi_rows : joinrel->rows;
  QualCost quals;
  cost_qual_eval(&quals, loop->joinrestrictinfo, root);
  path->startup_cost = workspace->startup_cost;
  // Every pair of rows is charged for the check: 100 outer rows with 2 inner rows each make 200
  // checks.
  path->total_cost = path->startup_cost + workspace->run_cost +
                     outer_path->rows * inner_path->rows * (cpu_tuple_cost + quals.per_tuple);
  return loop;
}
