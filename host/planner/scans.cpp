// The paths of tables and subqueries.

#include <algorithm>

#include "host/base/settings.hpp"
#include "host/planner/stages.hpp"

namespace host {
namespace {

constexpr Cost statement_cost = 100;  // of sending one to a storage node and waiting for its answer
constexpr Cost byte_cost = 0.001;     // of the way over the network

// Looks for a condition that is a lone constant. Null counts like false, since WHERE only keeps
// rows for which a condition is true.
bool has_false_restriction(const RelOptInfo* rel) {
  for (RestrictInfo* restriction : each<RestrictInfo>(rel->baserestrictinfo))
    if (auto value = if_is(Const, restriction->clause);
        value && (value->constisnull || !DatumGetBool(value->constvalue)))
      return true;
  return false;
}

/// What reading costs a storage node, with the best of its indexes or without any. Each entry of an index that doesn't
/// hold the rows leads to another page.
Cost reading_cost(PlannerInfo* root, const RelOptInfo* rel, List* restrictions, Cost whole_table) {
  // The full read is the starting point, so an index can only lower the cost.
  Cost best = whole_table;
  for (IndexOptInfo* index : each<IndexOptInfo>(rel->indexlist)) {
    // Only restrictions on the index's first column count. Without one the share is 1, and the
    // index can't beat the full read.
    Selectivity share_read = selectivity(root, index_restrictions(index, 0, restrictions), rel->relid);
    // With a full read of 50, 1000 entries and a random page cost of 4, a share of 0.01 costs 0.01
    // * (50 + 4000) = 40.5 and wins. A share of 0.1 would cost 405, so 50 stays.
    Cost fetching_rows = holds_the_rows(index) ? 0 : random_page_cost * index->tuples;
    best = std::min(best, share_read * (whole_table + fetching_rows));
  }
  return best;
}

/// The whole table, and where a storage node can look up the values of another relation, those rows alone.
void add_table_paths(PlannerInfo* root, RelOptInfo* rel) {
  add_path(rel, create_scan_path(root, rel, nullptr));
  // A table without a shard is read by a sequential scan, which gains nothing from looked-up
  // values.
  if (!rel->relshardid) return;
  for (IndexOptInfo* index : each<IndexOptInfo>(rel->indexlist)) {
    IndexClauseSet joins = {};
    match_join_clauses_to_index(root, rel, index, &joins, nullptr);
    match_eclass_clauses_to_index(root, index, &joins);
    // Just the clauses on the first column, the same one that the cost of reading considers.
    for (RestrictInfo* restriction : each<RestrictInfo>(joins.indexclauses[0]))
      add_path(rel, create_scan_path(root, rel, bms_difference(restriction->clause_relids, rel->relids)));
  }
}

void add_subquery_paths(PlannerInfo* root, RelOptInfo* rel) {
  // Every path of the subquery is offered, not just the cheapest, because a dearer one may have a
  // useful order.
  for (Path* subpath : each<Path>(final_relation(rel->subroot)->pathlist)) {
    List* keys =
        convert_subquery_pathkeys(root, rel, subpath->pathkeys, make_tlist_from_pathtarget(subpath->pathtarget));
    add_path(rel, &create_subqueryscan_path(root, rel, subpath, keys, rel->lateral_relids)->path);
  }
}

void add_own_paths(PlannerInfo* root, RelOptInfo* rel) {
  // Comes first, so that a relation known to be empty gets no paths of its kind.
  if (is_dummy_rel(rel) || has_false_restriction(rel)) return mark_dummy(rel);
  if (rel->part_scheme) return add_partitioned_paths(root, rel);
  if (rel->rtekind == RTE_SUBQUERY) return add_subquery_paths(root, rel);
  add_table_paths(root, rel);
}

/// A path that has yet to be costed.
void init_scan(Path* path, NodeTag pathtype, PlannerInfo* root, RelOptInfo* rel, Relids required_outer) {
  path->pathtype = pathtype;
  path->parent = rel;
  path->pathtarget = rel->reltarget;
  path->param_info = get_baserel_parampathinfo(root, rel, required_outer);
  // Needs the relation's row estimate to be set already. With parameters, the join clauses they
  // bring have reduced the number.
  path->rows = path->param_info ? path->param_info->ppi_rows : rel->rows;
}

// Reads the path's relation and parameters, so `init_scan` has to come before.
Cost cost_per_row_read(PlannerInfo* root, const Path* path) {
  QualCost quals;
  cost_qual_eval(&quals, scan_restrictions(path->parent, path->param_info), root);
  return cpu_tuple_cost + quals.per_tuple;
}

}  // namespace

void plan_base_relation(PlannerInfo* root, RelOptInfo* rel) {
  // A partition isn't a `RELOPT_BASEREL` and keeps the target that it already has.
  if (rel->reloptkind == RELOPT_BASEREL) rel->reltarget = needed_target(root, rel->relids);
  for (IndexOptInfo* index : each<IndexOptInfo>(rel->indexlist)) index->indrestrictinfo = rel->baserestrictinfo;
  cost_qual_eval(&rel->baserestrictcost, extract_actual_clauses(rel->baserestrictinfo, false), root);
  // Must precede the paths, which copy this number. The clamp keeps it at 1 or more: 1000 rows at
  // a selectivity of 0.0001 give 1, not 0.1.
  rel->rows = clamp_row_est(rel->tuples * selectivity(root, rel->baserestrictinfo));
  add_own_paths(root, rel);
  // Runs after the server's own paths are in, so an extension can add to them or replace them, and
  // before the cheapest is chosen from what is left.
  if (set_rel_pathlist_hook) set_rel_pathlist_hook(root, rel, rel->relid, planner_rt_fetch(rel->relid, root));
  set_cheapest(rel);
}

List* scan_restrictions(const RelOptInfo* rel, const ParamPathInfo* param_info) {
  return joined(rel->baserestrictinfo, param_info ? param_info->ppi_clauses : NIL);
}

Path* create_scan_path(PlannerInfo* root, RelOptInfo* rel, Relids required_outer) {
  Path* path = rel->relshardid ? &makeNode(RemotePath)->path : makeNode(Path);
  init_scan(path, rel->relshardid ? T_RemotePlan : T_SeqScan, root, rel, required_outer);
  // Conditions are checked on each row read, hence `tuples` and not the path's rows.
  Cost whole_table = seq_page_cost * rel->pages + cost_per_row_read(root, path) * rel->tuples;
  if (!rel->relshardid) {
    // Switching sequential scans off only makes this path very dear. It has to remain, as there
    // may be no other.
    path->startup_cost = enable_seqscan ? 0 : disable_cost;
    path->total_cost = path->startup_cost + whole_table;
    return path;
  }
  path->startup_cost = statement_cost + own_node_cost;
  // On top of the request come the node's reading and the transfer of the rows that pass. At a
  // `cpu_tuple_cost` of 0.01, 1000 rows of width 100 add (0.01 + 0.1) * 1000 = 110.
  path->total_cost = path->startup_cost +
                     reading_cost(root, rel, scan_restrictions(rel, path->param_info), whole_table) +
                     (cpu_tuple_cost + byte_cost * rel->reltarget->width) * path->rows;
  return path;
}

}  // namespace host

SubqueryScanPath* create_subqueryscan_path(PlannerInfo* root, RelOptInfo* rel, Path* subpath, List* pathkeys,
                                           Relids required_outer) {
  SubqueryScanPath* scan = makeNode(SubqueryScanPath);
  scan->subpath = subpath;
  Path* path = &scan->path;
  host::init_scan(path, T_SubqueryScan, root, rel, required_outer);
  // The caller must have put these in terms of the outer query.
  path->pathkeys = pathkeys;
  path->startup_cost = subpath->startup_cost;
  // The outer conditions see all rows of the subquery, however few pass: 200 rows at 0.01 add 2.
  path->total_cost = subpath->total_cost + host::cost_per_row_read(root, path) * subpath->rows;
  return scan;
}
