/*
 * Plans the sort for ORDER BY, both next to a shard and locally. Hooks on the earlier stages keep
 * copies of the engine's paths; at the ordered stage custom_add_sort_paths puts sorts over the
 * input's remote paths and over those copies. Then create_plan turns the path's keys into column
 * positions and adds a column for each key that the child doesn't deliver. Both
 * check_sort_operator and create_plan look for keys with key_expressions, find_key_column and
 * find_computable, so that a key accepted in planning can be found again in the plan; a change to
 * one side has to suit the other.
 */
#include "cshim/kinds/custom_sort.h"

#include <strings.h>

#include <algorithm>
#include <cmath>

#include "cshim/kinds/custom_limit.h"
#include "cshim/kinds/custom_motion.h"
#include "cshim/kinds/custom_project.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"
#include "cshim/planning/target_list.h"
#include "exports.h"

using Kind = CustomNode<CustomSort>;

// ---- keys ----

/// The orders that the engine has, by their operators as the host prints them.
static const char* const sortable_operators[] = {
    "<(smallint,smallint)",
    "<(integer,integer)",
    "<(bigint,bigint)",
    "<(real,real)",
    "<(double precision,double precision)",
    "<(numeric,numeric)",
    "<(date,date)",
    "<(time without time zone,time without time zone)",
    "<(timestamp without time zone,timestamp without time zone)",
    "<(timestamp with time zone,timestamp with time zone)",
    "<(text,text)",
    "<(character,character)",
    "<(bytea,bytea)",
};

static bool has_order_of(const PathKey* key) {
  Oid type = linitial_node(EquivalenceMember, key->pk_eclass->ec_members)->em_datatype;
  if (!custom_support_collation(type, key->pk_eclass->ec_collation)) return false;
  // The less-than operator is looked up for descending keys too: the family defines one order, and
  // the direction is in the key's pk_strategy.
  Oid less = get_opfamily_member(key->pk_opfamily, type, type, BTLessStrategyNumber);
  // OIDs from FirstNormalObjectId on belong to objects that users have made, and such an operator
  // could print like a known one and yet order differently.
  if (!OidIsValid(less) || less >= FirstNormalObjectId) return false;
  const char* text = format_operator(less);
  return std::ranges::any_of(sortable_operators, [&](const char* known) { return strcasecmp(known, text) == 0; });
}

/// The expressions of a key that rows of the relation may be sorted by.
static List* key_expressions(const PathKey* key, const RelOptInfo* rel) {
  // Members of an equivalence class that belong to partitions count just for the partition itself.
  // For a partition with relids {5}, a child member over {5} is kept and one over {6} is dropped;
  // for an ordinary relation the set is null and child members are dropped. Constants are skipped,
  // as they order nothing.
  Relids partitions = IS_OTHER_REL(rel) ? rel->relids : nullptr;
  List* exprs = NIL;
  for (EquivalenceMember* member : each<EquivalenceMember>(key->pk_eclass->ec_members))
    if (!member->em_is_const && (!member->em_is_child || bms_is_subset(member->em_relids, partitions)))
      exprs = lappend(exprs, member->em_expr);
  return exprs;
}

/// The first column that holds one of the expressions, or null.
static TargetEntry* find_key_column(List* exprs, List* tlist) {
  // Relabelling is ignored on both sides, so a varchar column is found for a key that sees it as
  // text.
  for (TargetEntry* entry : each<TargetEntry>(tlist))
    for (Expr* expr : each<Expr>(exprs))
      if (equal(without_relabelling(expr), without_relabelling(entry->expr))) return entry;
  return nullptr;
}

/// The first of the expressions that the engine can compute from the columns, or null.
static Expr* find_computable(List* exprs, List* tlist) {
  for (Expr* expr : each<Expr>(exprs)) {
    // For ORDER BY a + b over a list with just a and b, the sum is no column but both of its
    // inputs are, so it can be computed. One missing input rules the expression out.
    bool computable = custom_support_expr(as_node(expr));
    for (Expr* input : each<Expr>(columns_in(as_node(expr))))
      computable = computable && tlist_member_ignore_relabel(input, tlist);
    if (computable) return expr;
  }
  return nullptr;
}

// One key that can't be handled refuses the whole order. Without any sort keys the answer is true,
// so callers for whom that matters test sort_pathkeys themselves.
bool check_sort_operator(PlannerInfo* root, RelOptInfo* rel) {
  List* tlist = make_tlist_from_pathtarget(rel->reltarget);
  for (PathKey* key : each<PathKey>(root->sort_pathkeys)) {
    if (!has_order_of(key)) return false;
    List* exprs = key_expressions(key, rel);
    TargetEntry* column = find_key_column(exprs, tlist);
    // A key that is already a column needs no computing from inputs, but its expression must still
    // be one that the engine supports.
    if (column ? !custom_support_expr(as_node(column->expr)) : !find_computable(exprs, tlist)) return false;
  }
  return true;
}

// ---- paths ----

void add_custom_sort_path(PlannerInfo* root, RelOptInfo* rel, Path* input, PathTarget* target, double limit_tuples,
                          Side side) {
  Path* path = &Kind::path_over(rel, input)->path;
  path->pathtarget = target;
  path->pathkeys = root->sort_pathkeys;
  cost_sort(path, root, path->pathkeys, input->total_cost, input->rows, input->pathtarget->width, 0, work_mem,
            limit_tuples);
  // Just the sort's own cost is scaled, not the input's. With a parallelism of 4 the share is 1 /
  // (1.68 * 1.386 + 1), about 0.3, so a sort that adds 1000 to the input's cost counts as about
  // 300.
  if (custom_sort_parallelism > 1) {
    constexpr Cost starting_workers = 10;
    constexpr double gain_per_log_of_workers = 1.68;
    double share = 1 / (gain_per_log_of_workers * std::log(custom_sort_parallelism) + 1);
    path->startup_cost = input->total_cost + (path->startup_cost - input->total_cost) * share;
    // A small sort doesn't get cheaper without end: one that adds 20 would come to about 6 and is
    // counted as 10.
    path->total_cost = input->total_cost + std::max(starting_workers, (path->total_cost - input->total_cost) * share);
  }
  add_custom_path(rel, path, side);
}

/// How many rows will be fetched, as far as constants say.
static double get_query_limit_tuples(PlannerInfo* root) {
  LimitEstimate limit = estimate_limit(root);
  // LIMIT 10 OFFSET 5 gives 15, since the skipped rows have to be put in order as well. A count
  // that is zero or below gives no_limit_tuples, and a negative offset counts as 0.
  return limit.count > 0 ? double(limit.count) + double(std::max<int64>(limit.offset, 0)) : no_limit_tuples;
}

// By the time of the sort's hook, the input's own list can't be read any more. The host has put the paths that are in
// order into the ordered relation as they are, and freed those that lost there. So the last provider on each earlier
// hook keeps copies of the engine's paths. Appends need them too.

static void keep_paths(PlannerInfo* root, RelOptInfo* rel) {
  // Without ORDER BY the copies are of use just to appends, hence the exception for partitioned
  // relations.
  if (!root->parse->sortClause && !IS_PARTITIONED_REL(rel)) return;
  CustomRemotePaths* remote = make_remote_custom_paths(rel);
  if (!remote) return;
  // The host calls the join hook once for each pair of inputs that forms the same relation. The
  // list starts anew each time, so it mirrors the latest pathlist and doesn't pile up copies.
  remote->kept = NIL;
  for (Path* path : each<Path>(custom_paths_among(rel->pathlist)))
    remote->kept = lappend(remote->kept, copy_custom_path(path));
}

static void keep_scans(PlannerInfo* root, RelOptInfo* rel, Index, RangeTblEntry*) {
  if (bms_equal(rel->relids, root->all_baserels)) keep_paths(root, rel);
}

static void keep_joins(PlannerInfo* root, RelOptInfo* rel, RelOptInfo*, RelOptInfo*, JoinType, JoinPathExtraData*) {
  // In a query over tables 1, 2 and 3 this holds for the join of all three, but not for that of 1
  // and 2, which no later stage takes as its input.
  if (bms_equal(rel->relids, root->all_baserels)) keep_paths(root, rel);
}

static void keep_upper_paths(PlannerInfo* root, UpperRelationKind stage, RelOptInfo*, RelOptInfo* rel, void*) {
  if (stage == UPPERREL_GROUP_AGG || stage == UPPERREL_SETOP) keep_paths(root, rel);
}

void register_keep_paths_hooks() {
  install_hook<keep_scans>(set_rel_pathlist_hook);
  install_hook<keep_joins>(set_join_pathlist_hook);
  install_hook<keep_upper_paths>(create_upper_paths_hook);
}

static void custom_add_sort_paths(PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input_rel,
                                  RelOptInfo* ordered_rel, void*) {
  if (stage != UPPERREL_ORDERED || !enable_custom_sort) return;
  if (has_pseudo_constant(input_rel) || !check_sort_operator(root, input_rel)) return;
  // The host calls this hook after adding its own paths, so there is a first one, and its target
  // is what the ordered rows must deliver.
  PathTarget* target = linitial_node(Path, ordered_rel->pathlist)->pathtarget;
  if (!custom_support_targets(target)) return;
  ordered_rel->relshardid = input_rel->relshardid;
  double limit_tuples = get_query_limit_tuples(root);
  auto sorted = [&](const Path* path) { return pathkeys_contained_in(root->sort_pathkeys, path->pathkeys); };

  // A sort throws away whatever order its input has, so among the unsorted paths just the cheapest
  // is worth sorting. Those already in order need no more than the right target.
  Path* cheapest = cheapest_remote_path(input_rel);
  for (Path* path : each<Path>(remote_pathlist(input_rel))) {
    if (sorted(path))
      add_remote_custom_path(ordered_rel, retargeted(ordered_rel, path, target));
    else if (path == cheapest)
      add_custom_sort_path(root, ordered_rel, path, target, limit_tuples, Side::Remote);
  }
  if (limit_tuples == no_limit_tuples) add_motions<CustomSort>(ordered_rel);  // else the limit goes there too

  const CustomRemotePaths* remote = get_remote_custom_paths(input_rel);
  // The kept paths are projected to the input's reltarget before they are sorted, as this is the
  // list by which check_sort_operator has judged the keys. So the engine must be able to compute
  // it.
  if (!remote || !custom_support_targets(input_rel->reltarget)) return;
  for (Path* path : each<Path>(remote->kept))
    if (!sorted(path) && can_build_on(root, path))
      add_custom_sort_path(root, ordered_rel, projected(input_rel, path, input_rel->reltarget), target, limit_tuples,
                           Side::Local);
}

void register_create_sort_paths_hook() { install_hook<custom_add_sort_paths>(create_upper_paths_hook); }

// ---- the plan ----

Plan* CustomSort::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List*, List* children) {
  Plan* child = only_subplan(path, children);
  CustomScan* plan = Kind::new_plan(root, path, tlist, child);
  Private sort = {};
  // The loop below may append to this list, and the child's own target list must not grow with it.
  List* columns = list_copy(child->targetlist);
  for (PathKey* key : each<PathKey>(path->path.pathkeys)) {
    List* exprs = key_expressions(key, only_subpath(&path->path)->parent);
    TargetEntry* column = find_key_column(exprs, columns);
    if (!column) {
      Expr* expr = find_computable(exprs, columns);
      if (!expr) elog(ERROR, "could not find pathkey item to sort");
      // With three columns in the child, the first missing key becomes number 4, marked as junk
      // because the query doesn't return it. It joins the list, so a later key can find it there
      // and the next new one gets number 5.
      column = makeTargetEntry(expr, AttrNumber(list_length(columns) + 1), nullptr, true);
      sort.adjusted_child_tlist = columns = lappend(columns, column);
    }
    // Column numbers start at 1 and the engine's positions at 0, so column 4 is stored as 3.
    sort.sortcolidxs = lappend_int(sort.sortcolidxs, column->resno - 1);
    sort.collations = lappend_int(sort.collations, int(key->pk_eclass->ec_collation));
    sort.nullfirsts = lappend_int(sort.nullfirsts, key->pk_nulls_first);
    sort.strategies = lappend_int(sort.strategies, key->pk_strategy);
  }
  // The references are rewritten after the loop, because the keys are matched against the columns
  // as the planner wrote them.
  sort.adjusted_child_tlist = over_children(sort.adjusted_child_tlist, plan);
  sort.targetlist = over_children(plan->custom_scan_tlist, plan);
  plan->custom_private = encode_private(sort);
  return &plan->scan.plan;
}
