/*
 * Offers the planner the engine's own paths for grouping and aggregation, and turns a chosen one
 * into a plan. custom_add_grouping_paths fills one Grouping, which the walk over the target and
 * HAVING completes with the partial target, the costs and the DISTINCT estimates; the path
 * builders then read it. Row counts decide between one phase and two, and memory can rule a path
 * out. A partitioned input without a single shard also gets a partial phase for each partition.
 * create_plan later rewrites the expressions over the child's columns and, in a final phase, the
 * aggregates too.
 */
#include "cshim/kinds/custom_agg.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "cshim/kinds/custom_append.h"
#include "cshim/kinds/custom_motion.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"
#include "cshim/planning/target_list.h"
#include "exports.h"

using Kind = CustomNode<CustomGroupAgg>;

/// What the paths of one grouping are made of.
struct CustomAggBuildContext {
  PlannerInfo* root;
  RelOptInfo *group_rel, *input_rel;
  List *keys, *having;
  // An estimate that may have a fraction, so costs and memory use it truncated.
  double num_groups;
  PathTarget* target_partial;  // what a partial phase delivers: the columns that the groups show, and states
  // Summed for whole aggregates, and charged unchanged to a partial or a final phase.
  AggClauseCosts agg_costs;
  // Counts occurrences: sum(x) in both the target and HAVING makes 2, though target_partial holds
  // its state once.
  int num_aggs;
  List* distinct_extras;
  // Stays 0 without a DISTINCT aggregate, so that the test in add_grouping_path then passes.
  double most_distinct_rows;
};
using Grouping = CustomAggBuildContext;

// ---- what the engine has to compute ----

/// The first half of an aggregate, which delivers its state; null if the engine doesn't have the aggregate.
static Aggref* partial_aggref(Aggref* aggregate) {
  Oid state_type;
  if (!custom_support_agg(as_node(aggregate), &state_type)) return nullptr;
  Aggref* partial = flat_copy(aggregate);
  mark_partial_aggref(partial, AGGSPLIT_INITIAL_SERIAL);
  // mark_partial_aggref sets a result type of its own, so the engine's state type has to go in
  // after it.
  partial->aggtype = state_type;
  return partial;
}

// Estimates the rows left once duplicates of keys and arguments together are gone: with 10 groups
// and 50 values of x, count(DISTINCT x) can leave up to 500.
static void estimate_distinct_rows(Grouping& grouping, const Aggref* aggregate) {
  List* exprs = list_copy(grouping.keys);
  for (TargetEntry* argument : each<TargetEntry>(aggregate->args)) exprs = lappend(exprs, argument->expr);
  // The estimate travels in a list of integers, so a larger one is cut to INT_MAX before the cast.
  int rows =
      int(std::min<double>(estimate_num_groups(grouping.root, exprs, grouping.input_rel->rows, nullptr), INT_MAX));
  grouping.distinct_extras = lappend_int(lappend_int(grouping.distinct_extras, aggregate->location), rows);
  grouping.most_distinct_rows = std::max<double>(grouping.most_distinct_rows, rows);
}

/// Notes the aggregates and the input's columns that an expression reads. Stops, with true, at an aggregate that the
/// engine doesn't have.
static bool custom_collect_aggrefs(Node* node, void* context) {
  Grouping& grouping = *static_cast<Grouping*>(context);
  if (!node) return false;
  if (IsA(node, Aggref)) {
    Aggref* aggregate = reinterpret_cast<Aggref*>(node);
    Aggref* partial = partial_aggref(aggregate);
    if (!partial) return true;
    if (aggregate->aggdistinct) estimate_distinct_rows(grouping, aggregate);
    add_new_column_to_pathtarget(grouping.target_partial, &partial->xpr);
    get_agg_clause_costs(grouping.root, node, AGGSPLIT_SIMPLE, &grouping.agg_costs);
    grouping.num_aggs++;
    // The walk doesn't enter the aggregate. Its arguments would otherwise land in the partial
    // target as if the groups showed them.
    return false;
  }
  // Whole expressions of the input are matched before their parts, so a Var inside a match is not
  // looked at on its own.
  if (list_member(grouping.input_rel->reltarget->exprs, node)) {
    add_new_column_to_pathtarget(grouping.target_partial, reinterpret_cast<Expr*>(node));
    return false;
  }
  if (IsA(node, Var))
    elog(ERROR, "Bug? referenced variable is neither grouping-key nor its dependent key: %s", nodeToString(node));
  return expression_tree_walker(node, custom_collect_aggrefs, context);
}

/// For an expression of the result that isn't a key, and for HAVING.
static bool custom_support_non_group(Grouping& grouping, Node* expr) {
  bool supported = custom_support_outputs(IsA(expr, List) ? reinterpret_cast<List*>(expr) : list_make1(expr));
  if (supported && !custom_collect_aggrefs(expr, &grouping)) return true;
  elog(DEBUG1, "expr \"%s\"is not executable in custom executor", nodeToString(expr));
  return false;
}

/// False if the engine can't do the grouping.
static bool SetupCustomAggBuildContext(Grouping& grouping) {
  PlannerInfo* root = grouping.root;
  const PathTarget* target = root->upper_targets[UPPERREL_GROUP_AGG];
  for (int i = 0; i < list_length(target->exprs); i++) {
    Node* expr = list_nth_node(Node, target->exprs, i);
    Index reference = get_pathtarget_sortgroupref(target, i);
    // A reference may also stem from ORDER BY, so a column counts as a key only if GROUP BY has
    // the reference too.
    bool is_key = reference && get_sortgroupref_clause_noerr(reference, root->parse->groupClause);
    if (is_key ? !custom_support_output(expr) : !custom_support_non_group(grouping, expr)) return false;
    if (is_key) add_column_to_pathtarget(grouping.target_partial, reinterpret_cast<Expr*>(expr), reference);
  }
  // HAVING is applied in the final phase, so the aggregates that it reads must be among the
  // partial columns as well.
  if (grouping.having && !custom_support_non_group(grouping, as_node(grouping.having))) return false;
  // Needs the finished list of columns: make_agg_path charges the cost that is computed here.
  set_pathtarget_cost_width(root, grouping.target_partial);
  // The engine puts out a group as its aggregates and the columns that its keys read. With neither, as in
  // `SELECT 1 FROM t GROUP BY 1`, its blocks would have no columns, and so no rows.
  return grouping.num_aggs > 0 || pull_var_clause(as_node(grouping.keys), 0);
}

// ---- paths ----

static Path* make_agg_path(const Grouping& grouping, Path* input, AggSplit split, bool auto_partition = false) {
  bool partial = split == AGGSPLIT_INITIAL_SERIAL;
  // A partial group may be just a piece of the whole, so it can't be tested yet: HAVING sum(x) >
  // 10 must not drop pieces of 6 and 7.
  List* having = partial ? NIL : grouping.having;
  PlannerInfo* root = grouping.root;
  CustomPath* custom =
      partial ? Kind::new_path(grouping.input_rel, grouping.target_partial, list_make1(input))
              : Kind::new_path(grouping.group_rel, root->upper_targets[UPPERREL_GROUP_AGG], list_make1(input));
  custom->custom_private =
      encode_private(GroupAggPrivate{split, grouping.keys, having, grouping.distinct_extras, auto_partition, NIL});

  Path* path = &custom->path;
  cost_agg(path, root, grouping.keys ? AGG_HASHED : AGG_PLAIN, &grouping.agg_costs, list_length(grouping.keys),
           std::trunc(grouping.num_groups), having, input->startup_cost, input->total_cost, input->rows);
  // cost_agg leaves out evaluating the target, so that is added here.
  const QualCost& target = grouping.target_partial->cost;
  path->startup_cost += target.startup;
  path->total_cost += target.startup + target.per_tuple * path->rows;
  // Workers share the grouping, but the input's cost stays whole: with an input of 100, a total of
  // 180 and a parallelism of 4, the new total is 100 + 80 / 4 = 120.
  if (partial || auto_partition)
    for (Cost* cost : {&path->startup_cost, &path->total_cost})
      *cost = input->total_cost + (*cost - input->total_cost) / custom_aggregate_parallelism;
  return path;
}

static Path* make_custom_partialagg_path(const Grouping& grouping, Path* input) {
  return make_agg_path(grouping, input, AGGSPLIT_INITIAL_SERIAL);
}

/// Groups are never spilled.
static bool groups_fit(const Grouping& grouping, const Path* input) {
  // Without keys there is a single group, whose size isn't checked.
  if (aggregate_ignore_work_mem || !grouping.keys) return true;
  constexpr Size alignment = 8;
  // The row width is rounded up to a multiple of 8, 13 to 16 for instance, before the states and
  // the table's overhead are added.
  Size entry = (Size(input->pathtarget->width) + alignment - 1) / alignment * alignment +
               grouping.agg_costs.transitionSpace + hash_agg_entry_size(grouping.num_aggs);
  double bytes = double(entry) * std::trunc(grouping.num_groups);
  // work_mem is in kilobytes: at 4096 the limit is 4,194,304 bytes, so 50,000 groups of 100 bytes,
  // 5,000,000 in all, don't fit.
  if (bytes <= work_mem * 1024.0) return true;
  elog(DEBUG1, "Hashagg needs too much memory(%.0f), give up building custom grouping", bytes);
  return false;
}

// Adds the second phase. Its memory is judged by the width of the partial rows, not of the raw
// input.
static void add_custom_finnalagg_path(const Grouping& grouping, Path* partial, Side side) {
  if (groups_fit(grouping, partial))
    add_custom_path(grouping.group_rel, make_agg_path(grouping, partial, AGGSPLIT_FINAL_DESERIAL), side);
}

/// Two phases pay where the first leaves few rows for the second. Many groups are shared among workers instead.
static void add_grouping_path(const Grouping& grouping, Path* input, double input_rows, Side side) {
  constexpr double worthwhile_reduction = 100, many_rows = 100'000;
  // Of 1,000,000 rows, 5,000 groups are a reduction of 200 and pass; 50,000 groups are one of 20
  // and don't.
  bool few_groups = input_rows / std::max(1.0, grouping.num_groups) >= worthwhile_reduction;
  // The largest DISTINCT estimate has to shrink the input as much: 20,000 distinct rows ask for at
  // least 2,000,000 input rows.
  bool few_distinct = input_rows >= worthwhile_reduction * grouping.most_distinct_rows;
  // This returns even if the final phase doesn't fit in memory; a single phase isn't tried
  // instead.
  if (few_groups && few_distinct)
    return add_custom_finnalagg_path(grouping, make_custom_partialagg_path(grouping, input), side);
  // Sharing needs keys to divide the groups by, and is ruled out by a DISTINCT that leaves many
  // rows.
  bool auto_partition = few_distinct && grouping.keys && input_rows > many_rows;
  if (groups_fit(grouping, input))
    add_custom_path(grouping.group_rel, make_agg_path(grouping, input, AGGSPLIT_SIMPLE, auto_partition), side);
}

/// The input's best path next to a shard, or null. The host has given the grouping's columns to its own paths only.
static Path* remote_input(const Grouping& grouping) {
  RelOptInfo* rel = grouping.input_rel;
  Path* path = cheapest_remote_path(rel);
  return path && grouping.keys ? retargeted(rel, path, rel->reltarget) : path;
}

/// The input's best path, if that is the engine's; or null.
static Path* local_input(const Grouping& grouping) {
  Path* path = grouping.input_rel->cheapest_total_path;
  if (IsA(path, CustomPath)) return path;
  // The host may have put a projection over the engine's path. The path below it then takes over
  // the projection's target.
  Path* below = below_projection(path);
  return below ? retargeted(grouping.input_rel, below, path->pathtarget) : nullptr;
}

// ---- a partial phase for each partition ----

static Grouping for_partition(Grouping grouping, RelOptInfo* partition) {
  int count;
  // The links lead from the direct parent to the partition, so the expressions passed in must be
  // the parent's. The descent by one level at a time sees to that.
  AppendRelInfo** links = find_appinfos_by_relids(grouping.root, partition->relids, &count);
  auto translated = [&](List* exprs) {
    return reinterpret_cast<List*>(adjust_appendrel_attrs(grouping.root, as_node(exprs), count, links));
  };
  grouping.input_rel = partition;
  grouping.keys = translated(grouping.keys);
  // The Grouping is a copy, but its target is still the parent's object, which must keep its own
  // expressions for the next partition.
  grouping.target_partial = copy_pathtarget(grouping.target_partial);
  grouping.target_partial->exprs = translated(grouping.target_partial->exprs);
  return grouping;
}

/// A relation for each table at the bottom, with the partial paths that the engine has for it.
static List* add_custom_partition_partial_aggregation(const Grouping& grouping) {
  RelOptInfo* table = grouping.input_rel;
  if (IS_PARTITIONED_REL(table)) {
    List* grouped = NIL;
    for (int i = 0; i < table->nparts; i++) {
      RelOptInfo* partition = table->part_rels[i];
      if (partition && !is_dummy_rel(partition))
        grouped = list_concat(grouped, add_custom_partition_partial_aggregation(for_partition(grouping, partition)));
    }
    return grouped;
  }
  RelOptInfo* grouped = make_internal_grouping_rel(grouping.root, table, grouping.target_partial);
  // The relation goes back without paths. As an append needs a path of each child, this gives up
  // the partial phases of the other partitions too.
  if (has_pseudo_constant(table)) return list_make1(grouped);
  if (Path* input = remote_input(grouping))
    add_remote_custom_path(grouped, make_custom_partialagg_path(grouping, input));
  add_motions<CustomGroupAgg>(grouped);
  if (Path* input = local_input(grouping)) add_path(grouped, make_custom_partialagg_path(grouping, input));
  // set_cheapest raises an error for a relation without paths.
  if (grouped->pathlist) set_cheapest(grouped);
  return list_make1(grouped);
}

// Puts one final phase over the append of the partitions' partial ones. A group may occur in
// several partitions, so 4 partitions with 10 groups each can send up to 40 rows.
static void custom_add_patitionwise_aggregation(const Grouping& grouping) {
  RelOptInfo* appended = make_internal_grouping_rel(grouping.root, grouping.input_rel, grouping.target_partial);
  add_custom_paths_to_append_rel(grouping.root, appended, add_custom_partition_partial_aggregation(grouping));
  if (Path* partials = cheapest_remote_path(appended)) {
    grouping.group_rel->relshardid = appended->relshardid;
    add_custom_finnalagg_path(grouping, partials, Side::Remote);
  }
  if (!appended->pathlist) return;
  set_cheapest(appended);
  add_custom_finnalagg_path(grouping, appended->cheapest_total_path, Side::Local);
}

// The host calls this for each upper stage. Only the grouping of the whole query is handled, not
// the host's own groupings of single partitions.
static void custom_add_grouping_paths(PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input_rel,
                                      RelOptInfo* group_rel, void* extra) {
  if (stage != UPPERREL_GROUP_AGG || !enable_custom_aggregate || group_rel->reloptkind != RELOPT_UPPER_REL) return;
  const Query* query = root->parse;
  if (query->groupingSets || !grouping_is_hashable(query->groupClause) || has_pseudo_constant(input_rel)) return;

  Grouping grouping = {};
  grouping.root = root;
  grouping.group_rel = group_rel;
  grouping.input_rel = input_rel;
  grouping.keys = get_sortgrouplist_exprs(query->groupClause, static_cast<GroupPathExtraData*>(extra)->targetList);
  if (!custom_support_grouping(grouping.keys)) return;
  grouping.having = reinterpret_cast<List*>(query->havingQual);
  // The host's first path supplies the estimate. Without keys there is one group, even over no
  // rows.
  grouping.num_groups = grouping.keys ? linitial_node(Path, group_rel->pathlist)->rows : 1;
  // Must exist before the setup, which adds columns to it.
  grouping.target_partial = create_empty_pathtarget();
  if (!SetupCustomAggBuildContext(grouping)) return;
  double input_rows = linitial_node(Path, input_rel->pathlist)->rows;

  group_rel->relshardid = input_rel->relshardid;
  // Remote groupings go in before the motions, which carry rows from a shard to here; local ones
  // build on an input that already arrives here.
  if (Path* input = remote_input(grouping)) add_grouping_path(grouping, input, input_rows, Side::Remote);
  add_motions<CustomGroupAgg>(group_rel);
  if (group_rel->relshardid == InvalidOid && IS_PARTITIONED_REL(input_rel))
    custom_add_patitionwise_aggregation(grouping);
  if (Path* input = local_input(grouping)) add_grouping_path(grouping, input, input_rows, Side::Local);
}

void register_create_upper_paths_hook() { install_hook<custom_add_grouping_paths>(create_upper_paths_hook); }

// ---- the plan ----

/// Makes each aggregate the second half of itself, over the first.
static Node* convert_combining_aggrefs(Node* node, void*) {
  if (!node || !IsA(node, Aggref)) return expression_tree_mutator(node, convert_combining_aggrefs, nullptr);
  Aggref* final = flat_copy(reinterpret_cast<Aggref*>(node));
  // Taken while the node still has its original arguments, and by the function that filled
  // target_partial, so it equals the column that the lower phase delivers.
  Aggref* partial = partial_aggref(final);
  Assert(partial);
  final->args = list_make1(makeTargetEntry(&partial->xpr, 1, nullptr, false));
  mark_partial_aggref(final, AGGSPLIT_FINAL_DESERIAL);
  return as_node(final);
}

Plan* CustomGroupAgg::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List*,
                                  List* children) {
  CustomScan* plan = Kind::new_plan(root, path, tlist, only_subplan(path, children));
  auto grouping = decode_private<Private>(path->custom_private);
  grouping.groupby_clauses = over_children(grouping.groupby_clauses, plan);
  grouping.target_list = plan->custom_scan_tlist;
  for (List** exprs : {&grouping.target_list, &grouping.having_clauses}) {
    // Has to precede over_children, which then meets the partial aggregate as an argument and can
    // refer it to the child's column. Other phases keep their aggregates as they are.
    if (DO_AGGSPLIT_COMBINE(grouping.aggsplit))
      *exprs = reinterpret_cast<List*>(convert_combining_aggrefs(as_node(*exprs), nullptr));
    *exprs = over_children(*exprs, plan);
  }
  plan->custom_private = encode_private(grouping);
  return &plan->scan.plan;
}
