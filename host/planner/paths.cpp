// Paths: how they are made and how they compete.

#include <algorithm>

#include "host/planner/stages.hpp"

namespace {

constexpr double fuzz = 1.01;

enum CostComparison { COSTS_EQUAL, COSTS_BETTER1, COSTS_BETTER2, COSTS_DIFFERENT };

/// Costs within one percent of each other are the same; total cost first.
CostComparison compare_costs_fuzzily(const Path* a, const Path* b, bool consider_startup) {
  bool a_total = a->total_cost > b->total_cost * fuzz, b_total = b->total_cost > a->total_cost * fuzz;
  bool a_startup = a->startup_cost > b->startup_cost * fuzz, b_startup = b->startup_cost > a->startup_cost * fuzz;
  if (a_total) return consider_startup && b_startup ? COSTS_DIFFERENT : COSTS_BETTER2;
  if (b_total) return consider_startup && a_startup ? COSTS_DIFFERENT : COSTS_BETTER1;
  return a_startup ? COSTS_BETTER2 : b_startup ? COSTS_BETTER1 : COSTS_EQUAL;
}

struct Dominance {
  bool first, second;  // the one makes the other superfluous
};

Dominance compare(Path* a, Path* b, bool consider_startup) {
  CostComparison costs = compare_costs_fuzzily(a, b, consider_startup);
  if (costs == COSTS_DIFFERENT) return {false, false};
  PathKeysComparison keys = compare_pathkeys(a->pathkeys, b->pathkeys);
  BMS_Comparison outer = bms_subset_compare(PATH_REQ_OUTER(a), PATH_REQ_OUTER(b));
  auto no_worse = [=](CostComparison cost, PathKeysComparison key, BMS_Comparison fewer, double rows, double others) {
    return (costs == cost || costs == COSTS_EQUAL) && (keys == key || keys == PATHKEYS_EQUAL) &&
           (outer == fewer || outer == BMS_EQUAL) && rows <= others;
  };
  Dominance result = {no_worse(COSTS_BETTER1, PATHKEYS_BETTER1, BMS_SUBSET1, a->rows, b->rows),
                      no_worse(COSTS_BETTER2, PATHKEYS_BETTER2, BMS_SUBSET2, b->rows, a->rows)};
  if (result.first && result.second) {  // as good as the same: the truly cheaper one, or the older
    bool first = a->total_cost < b->total_cost;
    return {first, !first};
  }
  return result;
}

Path* init_path(Path* path, NodeTag pathtype, RelOptInfo* rel, PathTarget* target, double rows, Cost startup_cost,
                Cost total_cost) {
  path->pathtype = pathtype;
  path->parent = rel;
  path->pathtarget = target;
  path->rows = rows;
  path->startup_cost = startup_cost;
  path->total_cost = total_cost;
  return path;
}

}  // namespace

PathKeysComparison compare_pathkeys(List* keys1, List* keys2) {
  ListCell *in1, *in2;
  forboth(in1, keys1, in2, keys2) {
    if (!equal(lfirst(in1), lfirst(in2))) return PATHKEYS_DIFFERENT;
  }
  int difference = list_length(keys1) - list_length(keys2);
  return difference > 0 ? PATHKEYS_BETTER1 : difference < 0 ? PATHKEYS_BETTER2 : PATHKEYS_EQUAL;
}

int compare_path_costs(Path* path1, Path* path2, CostSelector criterion) {
  auto key = [criterion](const Path* path) {
    return criterion == STARTUP_COST ? std::pair(path->startup_cost, path->total_cost)
                                     : std::pair(path->total_cost, path->startup_cost);
  };
  return (key(path1) > key(path2)) - (key(path1) < key(path2));
}

void add_path(RelOptInfo* parent_rel, Path* new_path) {
  ListCell *previous = nullptr, *after = nullptr;  // the new path goes after the last cheaper one
  for (ListCell *cell = list_head(parent_rel->pathlist), *next; cell; cell = next) {
    next = lnext(cell);
    Path* old_path = lfirst_node(Path, cell);
    Dominance dominance = compare(new_path, old_path, parent_rel->consider_startup);
    if (dominance.second) {
      pfree(new_path);
      return;
    }
    if (dominance.first) {
      parent_rel->pathlist = list_delete_cell(parent_rel->pathlist, cell, previous);
      pfree(old_path);
      continue;
    }
    if (old_path->total_cost <= new_path->total_cost) after = cell;
    previous = cell;
  }
  if (!after) {
    parent_rel->pathlist = lcons(new_path, parent_rel->pathlist);
  } else if (!lnext(after)) {
    parent_rel->pathlist = lappend(parent_rel->pathlist, new_path);
  } else {
    ListCell* cell = static_cast<ListCell*>(palloc(sizeof(ListCell)));
    lfirst(cell) = new_path;
    lnext(cell) = lnext(after);
    lnext(after) = cell;
    parent_rel->pathlist->length++;
  }
}

void set_cheapest(RelOptInfo* parent_rel) {
  Path *startup = nullptr, *total = nullptr, *best_parameterized = nullptr;
  List* parameterized = NIL;
  ListCell* cell;
  foreach (cell, parent_rel->pathlist) {
    Path* path = lfirst_node(Path, cell);
    if (path->param_info) {
      parameterized = lappend(parameterized, path);
      BMS_Comparison outer = best_parameterized
                                 ? bms_subset_compare(PATH_REQ_OUTER(path), PATH_REQ_OUTER(best_parameterized))
                                 : BMS_SUBSET1;
      if (outer == BMS_SUBSET1 || (outer == BMS_EQUAL && compare_path_costs(path, best_parameterized, TOTAL_COST) < 0))
        best_parameterized = path;
      continue;
    }
    auto better = [path](Path* best, CostSelector criterion) {
      int order = best ? compare_path_costs(path, best, criterion) : -1;
      return order < 0 || (order == 0 && compare_pathkeys(path->pathkeys, best->pathkeys) == PATHKEYS_BETTER1);
    };
    if (better(startup, STARTUP_COST)) startup = path;
    if (better(total, TOTAL_COST)) total = path;
  }
  if (!total && !best_parameterized) elog(ERROR, "could not devise a query plan for the given query");
  parent_rel->cheapest_startup_path = startup;
  parent_rel->cheapest_total_path = total ? total : best_parameterized;
  parent_rel->cheapest_unique_path = nullptr;
  parent_rel->cheapest_parameterized_paths = total ? lcons(total, parameterized) : parameterized;
}

bool is_dummy_rel(RelOptInfo* rel) {
  const Path* path = rel->pathlist ? linitial_node(Path, rel->pathlist) : nullptr;
  return path && IsA(path, AppendPath) && !reinterpret_cast<const AppendPath*>(path)->subpaths;
}

ParamPathInfo* get_baserel_parampathinfo(PlannerInfo*, RelOptInfo* baserel, Relids required_outer) {
  if (bms_is_empty(required_outer)) return nullptr;
  ListCell* cell;
  foreach (cell, baserel->ppilist) {
    ParamPathInfo* info = lfirst_node(ParamPathInfo, cell);
    if (bms_equal(info->ppi_req_outer, required_outer)) return info;
  }
  ParamPathInfo* info = makeNode(ParamPathInfo);
  info->ppi_req_outer = bms_copy(required_outer);
  Relids available = bms_union(baserel->relids, required_outer);
  foreach (cell, baserel->joininfo) {
    if (join_clause_is_movable_into(lfirst_node(RestrictInfo, cell), baserel->relids, available))
      info->ppi_clauses = lappend(info->ppi_clauses, lfirst(cell));
  }
  info->ppi_rows = clamp_row_est(baserel->rows * host::selectivity(info->ppi_clauses));
  baserel->ppilist = lappend(baserel->ppilist, info);
  return info;
}

bool join_clause_is_movable_into(RestrictInfo* clause, Relids current, Relids current_and_outer) {
  return bms_overlap(clause->clause_relids, current) && bms_is_subset(clause->clause_relids, current_and_outer);
}

SubqueryScanPath* create_subqueryscan_path(PlannerInfo* root, RelOptInfo* rel, Path* subpath, List* pathkeys,
                                           Relids required_outer) {
  SubqueryScanPath* path = makeNode(SubqueryScanPath);
  path->subpath = subpath;
  ParamPathInfo* param_info = get_baserel_parampathinfo(root, rel, required_outer);
  QualCost quals = rel->baserestrictcost;
  init_path(&path->path, T_SubqueryScan, rel, rel->reltarget, param_info ? param_info->ppi_rows : rel->rows,
            subpath->startup_cost + quals.startup,
            subpath->total_cost + quals.startup + (cpu_tuple_cost + quals.per_tuple) * subpath->rows);
  path->path.param_info = param_info;
  path->path.pathkeys = pathkeys;
  return path;
}

ProjectionPath* create_projection_path(PlannerInfo*, RelOptInfo* rel, Path* subpath, PathTarget* target) {
  ProjectionPath* path = makeNode(ProjectionPath);
  path->subpath = subpath;
  init_path(&path->path, T_Result, rel, target, subpath->rows, subpath->startup_cost + target->cost.startup,
            subpath->total_cost + target->cost.startup + target->cost.per_tuple * subpath->rows);
  path->path.param_info = subpath->param_info;
  path->path.pathkeys = subpath->pathkeys;
  return path;
}

List* make_tlist_from_pathtarget(PathTarget* target) {
  List* tlist = NIL;
  ListCell* cell;
  int i = 0;
  foreach (cell, target->exprs) {
    TargetEntry* entry =
        makeTargetEntry(static_cast<Expr*>(lfirst(cell)), static_cast<AttrNumber>(i + 1), nullptr, false);
    if (target->sortgrouprefs) entry->ressortgroupref = target->sortgrouprefs[i];
    tlist = lappend(tlist, entry);
    i++;
  }
  return tlist;
}

/// No path is ordered yet.
List* convert_subquery_pathkeys(PlannerInfo*, RelOptInfo*, List*, List*) { return NIL; }

namespace host {

PathTarget* make_target(List* exprs) {
  PathTarget* target = makeNode(PathTarget);
  target->exprs = exprs;
  cost_qual_eval(&target->cost, exprs, nullptr);
  ListCell* cell;
  foreach (cell, exprs) {
    int16 length;
    bool byval;
    get_typlenbyval(exprType(static_cast<Node*>(lfirst(cell))), &length, &byval);
    target->width += length > 0 ? length : 32;
  }
  return target;
}

bool same_expressions(const PathTarget* a, const PathTarget* b) { return equal(a->exprs, b->exprs); }

Path* create_seqscan_path(RelOptInfo* rel) {
  Cost startup = rel->baserestrictcost.startup + (enable_seqscan ? 0 : disable_cost);
  Cost run = seq_page_cost * rel->pages + (cpu_tuple_cost + rel->baserestrictcost.per_tuple) * rel->tuples;
  return init_path(makeNode(Path), T_SeqScan, rel, rel->reltarget, rel->rows, startup, startup + run);
}

Path* create_result_path(RelOptInfo* rel, PathTarget* target, List* quals) {
  ResultPath* path = makeNode(ResultPath);
  path->quals = quals;
  return init_path(&path->path, T_Result, rel, target, 1, 0, cpu_tuple_cost + target->cost.per_tuple);
}

Path* create_dummy_path(RelOptInfo* rel) {
  return init_path(&makeNode(AppendPath)->path, T_Append, rel, rel->reltarget, 0, 0, 0);
}

/// A connection and a statement before the first row, then the way over the network for each.
Path* create_remote_path(RelOptInfo* rel) {
  Cost startup = 100, per_row = cpu_tuple_cost + 0.001 * rel->reltarget->width;
  return init_path(&makeNode(RemotePath)->path, T_RemotePlan, rel, rel->reltarget, rel->rows, startup,
                   startup + per_row * rel->rows);
}

Path* create_plain_loop(PlannerInfo* root, RelOptInfo* joinrel, Path* outer, Path* inner, List* clauses) {
  Relids outer_relids = outer->parent->relids, needed = PATH_REQ_OUTER(inner);
  Relids missing = bms_union(PATH_REQ_OUTER(outer), bms_difference(needed, outer_relids));
  if (!bms_is_empty(missing)) return nullptr;
  NestPath* path = reinterpret_cast<NestPath*>(newNode(sizeof(NestPath), T_NestPath));
  path->outerjoinpath = outer;
  path->innerjoinpath = inner;
  ListCell* cell;
  foreach (cell, clauses) {  // without those that the inner side enforces already
    RestrictInfo* clause = lfirst_node(RestrictInfo, cell);
    if (!needed ||
        !join_clause_is_movable_into(clause, inner->parent->relids, bms_union(inner->parent->relids, needed)))
      path->joinrestrictinfo = lappend(path->joinrestrictinfo, clause);
  }
  QualCost quals;
  cost_qual_eval(&quals, path->joinrestrictinfo, root);
  Cost startup = outer->startup_cost + inner->startup_cost;
  Cost run = (outer->total_cost - outer->startup_cost) + outer->rows * (inner->total_cost - inner->startup_cost) +
             outer->rows * inner->rows * (cpu_tuple_cost + quals.per_tuple);
  return init_path(&path->path, T_NestLoop, joinrel, joinrel->reltarget, joinrel->rows, startup, startup + run);
}

}  // namespace host
