// Paths: how they are made and how they compete.

#include <algorithm>

#include "host/base/settings.hpp"
#include "host/planner/stages.hpp"

using namespace host;

namespace {

// Paths for one relation compete in its pathlist: add_path weighs a new path against each kept one
// by cost, order, required outer relations and row count, and drops whichever is superfluous. The
// list stays sorted by rising total cost. set_cheapest then fills the relation's cheapest fields
// from that list, so it has to run after the last path was added, because add_path frees losers
// that those fields might still point to. The remaining functions build projections and upper
// nodes over a path or replace the list.
constexpr double fuzz = 1.01;

enum CostComparison { COSTS_EQUAL, COSTS_BETTER1, COSTS_BETTER2, COSTS_DIFFERENT };

/// Costs within one percent of each other are the same; total cost first.
CostComparison compare_costs_fuzzily(const Path* a, const Path* b, bool consider_startup) {
  // With total costs of 100 and 100.5 neither flag is set, as 100.5 is below 101; with 100 and 102
  // the dearer one is flagged.
  bool a_total = a->total_cost > b->total_cost * fuzz, b_total = b->total_cost > a->total_cost * fuzz;
  bool a_startup = a->startup_cost > b->startup_cost * fuzz, b_startup = b->startup_cost > a->startup_cost * fuzz;
  // A path that loses on total cost may still win on startup: 1..200 against 50..100 is
  // COSTS_DIFFERENT if startup counts, else the second is simply better.
  if (a_total) return consider_startup && b_startup ? COSTS_DIFFERENT : COSTS_BETTER2;
  if (b_total) return consider_startup && a_startup ? COSTS_DIFFERENT : COSTS_BETTER1;
  // With equal totals the startup cost decides, even where consider_startup is false.
  return a_startup ? COSTS_BETTER2 : b_startup ? COSTS_BETTER1 : COSTS_EQUAL;
}

/// The inner side of a nested loop gains nothing by an order.
List* useful_keys(const Path* path) { return path->param_info ? NIL : path->pathkeys; }

struct Dominance {
  bool first, second;  // the one makes the other superfluous
};

Dominance dominance_of(Path* a, Path* b, bool consider_startup) {
  CostComparison costs = compare_costs_fuzzily(a, b, consider_startup);
  // Each path wins on one kind of cost, so neither can replace the other and the remaining
  // comparisons are spared.
  if (costs == COSTS_DIFFERENT) return {false, false};
  PathKeysComparison keys = compare_pathkeys(useful_keys(a), useful_keys(b));
  BMS_Comparison outer = bms_subset_compare(PATH_REQ_OUTER(a), PATH_REQ_OUTER(b));
  // One path covers the other only if it is at least as good on all four counts. Orders or outer
  // sets that can't be ranked match neither case, so both paths stay.
  auto no_worse = [=](CostComparison cost, PathKeysComparison key, BMS_Comparison fewer, double rows, double others) {
    return (costs == cost || costs == COSTS_EQUAL) && (keys == key || keys == PATHKEYS_EQUAL) &&
           (outer == fewer || outer == BMS_EQUAL) && rows <= others;
  };
  Dominance result = {no_worse(COSTS_BETTER1, PATHKEYS_BETTER1, BMS_SUBSET1, a->rows, b->rows),
                      no_worse(COSTS_BETTER2, PATHKEYS_BETTER2, BMS_SUBSET2, b->rows, a->rows)};
  if (result.first && result.second) {  // as good as the same: the truly cheaper one, or the older
    // The comparison is exact here, without the fuzz: a new path of 100 displaces an old one of
    // 100.5. On an exact tie the second wins, which is the older one since add_path passes the new
    // path first.
    bool first = a->total_cost < b->total_cost;
    return {first, !first};
  }
  return result;
}

/// A path over one input, as yet with all that the input has but its order.
void init_over(Path* path, NodeTag pathtype, RelOptInfo* rel, const Path* input) {
  path->pathtype = pathtype;
  path->parent = rel;
  path->pathtarget = input->pathtarget;
  path->param_info = input->param_info;
  path->rows = input->rows;
  path->startup_cost = input->startup_cost;
  path->total_cost = input->total_cost;
}

/// The others pass on their input's rows as they are.
bool can_project(const Path* path) {
  NodeTag type = path->pathtype;
  return type != T_Append && type != T_Sort && type != T_Unique && type != T_Limit;
}

}  // namespace

// Returns 1, 0 or -1 by exact cost, with the other cost as tie-breaker: under TOTAL_COST, totals
// of 100 each with startups 5 and 3 give 1.
int compare_path_costs(Path* path1, Path* path2, CostSelector criterion) {
  auto key = [criterion](const Path* path) {
    return criterion == STARTUP_COST ? std::pair(path->startup_cost, path->total_cost)
                                     : std::pair(path->total_cost, path->startup_cost);
  };
  return (key(path1) > key(path2)) - (key(path1) < key(path2));
}

// Takes over new_path, which may be freed before the return, so callers must not use it
// afterwards. Older paths in the list may be freed as well.
void add_path(RelOptInfo* parent_rel, Path* new_path) {
  ListCell *previous = nullptr, *after = nullptr;  // the new path goes after the last cheaper one
  for (ListCell *cell = list_head(parent_rel->pathlist), *next; cell; cell = next) {
    // Fetched first, because the cell may be deleted below.
    next = lnext(cell);
    Path* old_path = lfirst_node(Path, cell);
    // The flag for parameterized paths counts only if both are parameterized.
    bool consider_startup = new_path->param_info && old_path->param_info ? parent_rel->consider_param_startup
                                                                         : parent_rel->consider_startup;
    Dominance dominance = dominance_of(new_path, old_path, consider_startup);
    if (dominance.second) {
      pfree(new_path);
      return;
    }
    if (dominance.first) {
      // After a deletion `previous` must stay as it is, since it still names the cell before the
      // next one; hence the `continue`.
      parent_rel->pathlist = list_delete_cell(parent_rel->pathlist, cell, previous);
      pfree(old_path);
      continue;
    }
    // Equal costs go behind the older path: a new 20 in a list of 10, 20, 30 lands between 20 and
    // 30.
    if (old_path->total_cost <= new_path->total_cost) after = cell;
    previous = cell;
  }
  if (!after) {
    parent_rel->pathlist = lcons(new_path, parent_rel->pathlist);
  } else if (!lnext(after)) {
    parent_rel->pathlist = lappend(parent_rel->pathlist, new_path);
  } else {
    // Splicing by hand is right only in the middle of the list, where the tail stays the same; the
    // length must then be raised by hand too. The two ends are left to lcons and lappend, which
    // keep the list header right.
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
  for (Path* path : each<Path>(parent_rel->pathlist)) {
    if (path->param_info) {
      parameterized = lappend(parameterized, path);
      // The first parameterized path counts as needing fewer outer relations, so it is taken.
      // Later ones replace it if they need a strict subset, or the same set at lower cost; sets
      // that can't be ranked leave the earlier one.
      BMS_Comparison outer = best_parameterized
                                 ? bms_subset_compare(PATH_REQ_OUTER(path), PATH_REQ_OUTER(best_parameterized))
                                 : BMS_SUBSET1;
      if (outer == BMS_SUBSET1 || (outer == BMS_EQUAL && compare_path_costs(path, best_parameterized, TOTAL_COST) < 0))
        best_parameterized = path;
      continue;
    }
    auto better = [path](Path* best, CostSelector criterion) {
      // Without a best path yet, -1 makes this one win and keeps the null pointer from being read
      // in the next line.
      int order = best ? compare_path_costs(path, best, criterion) : -1;
      return order < 0 || (order == 0 && compare_pathkeys(path->pathkeys, best->pathkeys) == PATHKEYS_BETTER1);
    };
    if (better(startup, STARTUP_COST)) startup = path;
    if (better(total, TOTAL_COST)) total = path;
  }
  // Both are null only if the list is empty.
  if (!total && !best_parameterized) elog(ERROR, "could not devise a query plan for the given query");
  parent_rel->cheapest_startup_path = startup;
  // A relation with parameterized paths alone has no cheapest startup path, but its cheapest total
  // path is still set.
  parent_rel->cheapest_total_path = total ? total : best_parameterized;
  parent_rel->cheapest_unique_path = nullptr;
  parent_rel->cheapest_parameterized_paths = total ? lcons(total, parameterized) : parameterized;
}

Path* get_cheapest_path_for_pathkeys(List* paths, List* pathkeys, Relids required_outer, CostSelector cost_criterion,
                                     bool require_parallel_safe) {
  Path* best = nullptr;
  for (Path* path : each<Path>(paths)) {
    // On equal cost the earlier path stays. Costs are compared first so that the order and outer
    // checks run only for a path that could win.
    if (best && compare_path_costs(best, path, cost_criterion) <= 0) continue;
    if (require_parallel_safe && !path->parallel_safe) continue;
    if (pathkeys_contained_in(pathkeys, path->pathkeys) && bms_is_subset(PATH_REQ_OUTER(path), required_outer))
      best = path;
  }
  // Null if no path qualifies.
  return best;
}

// Recognizes what mark_dummy leaves: an Append without children, first in the list, possibly under
// a projection that project_paths has put on top.
bool is_dummy_rel(RelOptInfo* rel) {
  if (!rel->pathlist) return false;
  const Path* path = linitial_node(Path, rel->pathlist);
  if (auto projection = if_is(ProjectionPath, path)) path = projection->subpath;
  return IsA(path, AppendPath) && !as<AppendPath>(path)->subpaths;
}

ProjectionPath* create_projection_path(PlannerInfo*, RelOptInfo* rel, Path* subpath, PathTarget* target) {
  ProjectionPath* projection = makeNode(ProjectionPath);
  projection->subpath = subpath;
  // No separate node is needed if the one below can compute the target itself or already delivers
  // it. Then only the expressions are charged: with 0.02 per tuple, a cpu_tuple_cost of 0.01 and
  // 1000 rows, 20 instead of 30.
  projection->dummypp = can_project(subpath) || equal(subpath->pathtarget->exprs, target->exprs);
  Path* path = &projection->path;
  init_over(path, T_Result, rel, subpath);
  // Replaces the input's target that init_over has just set.
  path->pathtarget = target;
  path->pathkeys = subpath->pathkeys;
  path->total_cost += (target->cost.per_tuple + (projection->dummypp ? 0 : cpu_tuple_cost)) * path->rows;
  return projection;
}

namespace host {

// Costs are still those of the input and the order is unset; the caller adds what the node itself
// changes.
Path* create_upper_path(NodeTag pathtype, RelOptInfo* rel, Path* subpath) {
  UpperPath* upper = makeNode(UpperPath);
  upper->subpath = subpath;
  init_over(&upper->path, pathtype, rel, subpath);
  return &upper->path;
}

// Raises the costs inside the path itself before it competes, so a path may go through here only
// once.
void add_own_path(RelOptInfo* rel, Path* path) {
  path->startup_cost += own_node_cost;
  path->total_cost += own_node_cost;
  add_path(rel, path);
}

void mark_dummy(RelOptInfo* rel) {
  rel->rows = 0;
  // Throws away the whole list rather than competing with it. The cheapest fields are not touched,
  // so set_cheapest has to follow before they are used.
  rel->pathlist = list_make1(create_append_path(nullptr, rel, NIL, nullptr));
}

void project_paths(PlannerInfo* root, RelOptInfo* rel, PathTarget* target) {
  ListCell* cell;
  // Cells are replaced in place, which keeps the list's order. The cheapest fields still name the
  // unwrapped paths until set_cheapest runs again.
  foreach (cell, rel->pathlist) {
    Path* path = lfirst_node(Path, cell);
    // The path already computes these expressions, so it only takes over the sort and group marks.
    if (equal(path->pathtarget->exprs, target->exprs))
      path->pathtarget->sortgrouprefs = target->sortgrouprefs;
    else
      lfirst(cell) = create_projection_path(root, rel, path, target);
  }
}

}  // namespace host
