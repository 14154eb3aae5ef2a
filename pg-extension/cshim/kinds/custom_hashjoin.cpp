/*
 * Offers the planner hash joins that the engine runs, and builds the plan of a chosen one.
 * custom_join_add_path picks the equalities to hash by, then sends pairs of the inputs' paths
 * through try_custom_hashjoin_path, for a shard where both sides meet and for here. That function
 * rejects by a first, cheap cost before it builds a path and completes its cost. create_plan
 * splits the clauses into keys, match conditions and later filters, and begin chooses the hash
 * table's size again from the plan's estimates.
 */
#include "cshim/kinds/custom_hashjoin.h"

#include <algorithm>
#include <cmath>

#include "cshim/kinds/custom_motion.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"
#include "cshim/planning/join_inputs.h"
#include "cshim/planning/table_scan.h"
#include "cshim/planning/target_list.h"

using Kind = CustomNode<CustomHashJoin>;

struct HashJoinInputs : JoinInputs {
  // A subset of the join's restrictions, still as RestrictInfos. Not empty once paths are tried.
  List* hashclauses;
};

// Planning and begin both size the table here, so the same estimates lead to the same buckets and
// batches.
static HashTableSize choose_table_size(double rows, int width) {
  HashTableSize size;
  size_t space_allowed;
  int skewed_values;
  // The host's rule, without its extra treatment of skewed values, so that output is dropped.
  ExecChooseHashTableSize(rows, width, false, false, 0, &space_allowed, &size.numbuckets, &size.numbatches,
                          &skewed_values);
  return size;
}

// ---- costs ----

static double pages_of(const Path* input) {
  constexpr double page_bytes = 8192;
  // For example, 10,000 rows of 100 bytes are 1,000,000 / 8192, rounded up to 123 pages.
  return std::ceil(input->pathtarget->width * input->rows / page_bytes);
}

/// The inputs, hashing both of them, and spilling them if there are several batches.
static JoinCostWorkspace initial_cost_custom_hashjoin(const HashJoinInputs& join, const Path* outer, const Path* inner,
                                                      HashTableSize size) {
  Cost hashing = cpu_operator_cost * list_length(join.hashclauses);
  Cost build = engine_cpu_share * (hashing + cpu_tuple_cost) * inner->rows;
  Cost probe = engine_cpu_share * hashing * outer->rows;
  // The build writes the inner rows out once. The probe writes the outer rows, then reads both
  // back: with 123 inner and 200 outer pages, 123 are added to the build and 523 to the probe.
  if (size.numbatches > 1) {
    build += pages_of(inner) * seq_page_cost;
    probe += (2 * pages_of(outer) + pages_of(inner)) * seq_page_cost;
  }
  constexpr double discount = 0.6;
  double per_worker = discount / custom_hashjoin_parallelism;
  // The inner input is read to its end before the first row can come out, so its total cost counts
  // as startup.
  Cost startup = inner->total_cost + outer->startup_cost + per_worker * build;
  Cost run = outer->total_cost - outer->startup_cost + per_worker * probe;
  return {startup, startup + run, run};
}

/// The share of the inner rows that lie in one bucket, by the key that spreads them best.
static double inner_bucket_share(const HashJoinInputs& join, double buckets) {
  // Starts from the worst case, all rows in one bucket.
  double share = 1;
  for (RestrictInfo* clause : each<RestrictInfo>(join.hashclauses)) {
    bool right = bms_is_subset(clause->right_relids, join.innerrel->relids);
    // A reference into the clause, so the estimate is kept there for later paths; a negative value
    // means that there is none yet.
    double& cached = right ? clause->right_bucketsize : clause->left_bucketsize;
    Node* key = list_nth_node(Node, reinterpret_cast<OpExpr*>(clause->clause)->args, right ? 1 : 0);
    if (cached < 0)
      estimate_hash_bucket_stats(join.root, key, buckets, right ? &clause->right_mcvfreq : &clause->left_mcvfreq,
                                 &cached);
    // Hashing by several keys spreads rows at least about as well as the best of them alone, hence
    // the minimum.
    share = std::min(share, cached);
  }
  return share;
}

// Counts the pairs that pass the keys, before the other clauses are applied. It takes the join as
// an inner one whatever its type, since rows filled up with nulls are not pairs. 1000 by 500 rows
// with selectivities of 0.01 and 0.1 give 500.
static double pairs_with_equal_keys(const HashJoinInputs& join, const Path* outer, const Path* inner) {
  SpecialJoinInfo as_inner_join = {T_SpecialJoinInfo,     join.outerrel->relids, join.innerrel->relids,
                                   join.outerrel->relids, join.innerrel->relids, JOIN_INNER};
  double pairs = outer->rows * inner->rows;
  for (Node* clause : each<Node>(join.hashclauses))
    pairs *= clause_selectivity(join.root, clause, 0, JOIN_INNER, &as_inner_join);
  return clamp_row_est(pairs);
}

/// Adds comparing the keys, the other clauses and the target.
static void cost_custom_hashjoin_path(const HashJoinInputs& join, Path* path, const Path* outer, const Path* inner,
                                      List* restrictions, HashTableSize size) {
  // Buckets of all batches together: 1024 in each of 4 batches make 4096.
  double buckets = double(size.numbuckets) * size.numbatches;
  double bucket_rows = inner->rows * inner_bucket_share(join, buckets);
  double comparisons, pairs;
  if (join.semi_or_anti() || join.extra->inner_unique) {
    // A row with a match stops at it. One without meets an average bucket, and few of its hashes are equal.
    const SemiAntiJoinFactors& factors = join.extra->semifactors;
    double matched = std::rint(outer->rows * factors.outer_match_frac), unmatched = outer->rows - matched;
    // With 300 matched and 700 unmatched rows, a bucket of 10, a match count of 4 and at most one
    // inner row per bucket on average, this is 300 * 4 * 0.5 + 700 * 1 * 0.05 = 635.
    comparisons = matched * clamp_row_est(bucket_rows * 2 / (factors.match_count + 1)) * 0.5 +
                  unmatched * clamp_row_est(inner->rows / buckets) * 0.05;
    // An anti join puts out the rows without a match, the other types here those with one.
    pairs = join.jointype == JOIN_ANTI ? unmatched : matched;
  } else {
    comparisons = outer->rows * clamp_row_est(bucket_rows) * 0.5;
    pairs = pairs_with_equal_keys(join, outer, inner);
  }

  QualCost keys, all;
  cost_qual_eval(&keys, join.hashclauses, join.root);
  cost_qual_eval(&all, restrictions, join.root);
  // The restrictions include the keys, so the difference is the cost of the other clauses. Keys
  // are charged for each comparison, the others just for pairs whose keys are equal.
  Cost run = engine_cpu_share * keys.per_tuple * comparisons +
             (cpu_tuple_cost + engine_cpu_share * (all.per_tuple - keys.per_tuple)) * pairs +
             path->pathtarget->cost.per_tuple * path->rows;
  path->startup_cost += (all.startup + path->pathtarget->cost.startup) / custom_hashjoin_parallelism;
  path->total_cost += run / custom_hashjoin_parallelism;
}

// ---- paths ----

/// Null if the two can't be joined so, or if the path has no chance among those of its side.
static Path* try_custom_hashjoin_path(const HashJoinInputs& join, Path* outer, Path* inner, Side side) {
  // A hash join reads each input independently, so neither can take parameters from the other's
  // rows.
  if (parameterized_by(outer, join.innerrel) || parameterized_by(inner, join.outerrel)) return nullptr;
  Relids required_outer = bms_union(PATH_REQ_OUTER(outer), PATH_REQ_OUTER(inner));
  // A path that still needs outer relations is of use only if one of them is a sensible source of
  // parameters for this join.
  if (required_outer && !bms_overlap(required_outer, join.extra->param_source_rels)) return nullptr;
  HashTableSize size = choose_table_size(inner->rows, inner->pathtarget->width);
  JoinCostWorkspace cost = initial_cost_custom_hashjoin(join, outer, inner, size);
  // The later costs are only added to these, so a path that is beaten already can be dropped
  // before selectivities are estimated.
  if (!add_custom_path_precheck(join.joinrel, cost.startup_cost, cost.total_cost, NIL, required_outer, side))
    return nullptr;

  List* restrictions = join.extra->restrictlist;
  // With outer relations, the host adds to the restrictions the clauses that can be applied at
  // this join, and the engine must be able to evaluate these too.
  ParamPathInfo* outside = get_joinrel_parampathinfo(join.root, join.joinrel, outer, inner, join.extra->sjinfo,
                                                     required_outer, &restrictions);
  if (outside && !custom_support_restriction(restrictions)) return nullptr;

  // The outer input comes first; create_plan relies on this order.
  CustomPath* custom = Kind::new_path(join.joinrel, join.joinrel->reltarget, list_make2(outer, inner));
  custom->custom_private = encode_private(HashJoinPrivate{join.jointype, join.hashclauses, restrictions, NIL, NIL});
  Path* path = &custom->path;
  path->param_info = outside;
  path->rows = outside ? outside->ppi_rows : join.joinrel->rows;
  path->startup_cost = cost.startup_cost;
  path->total_cost = cost.total_cost;
  // Adds to the costs and reads the row count, so both must be set before.
  cost_custom_hashjoin_path(join, path, outer, inner, restrictions, size);
  return path;
}

static void add_remote_joins(const HashJoinInputs& join) {
  const CustomRemotePaths *outer = get_remote_custom_paths(join.outerrel),
                          *inner = get_remote_custom_paths(join.innerrel);
  if (!remote_pathlist(join.outerrel) || !remote_pathlist(join.innerrel)) return;
  auto add = [&](Path* outer_path, Path* inner_path) {
    if (Path* path = try_custom_hashjoin_path(join, outer_path, inner_path, Side::Remote))
      add_remote_custom_path(join.joinrel, path);
  };
  // The inner side is read completely in any case, so for an early first row its cheapest total
  // path goes with the outer path that starts soonest.
  if (outer->cheapest_startup_path) add(outer->cheapest_startup_path, inner->cheapest_total_path);
  // Tries the remaining combinations and leaves out the pair from above.
  for (Path* outer_path : each<Path>(outer->cheapest_parameterized_paths))
    for (Path* inner_path : each<Path>(inner->cheapest_parameterized_paths))
      if (outer_path != outer->cheapest_startup_path || inner_path != inner->cheapest_total_path)
        add(outer_path, inner_path);
}

// Rows without columns count as one byte, so that their number still matters.
static double bytes_of(const Path* path) { return path->rows * std::max(path->pathtarget->width, 1); }

static void add_local_join(const HashJoinInputs& join, Path* outer, Path* inner) {
  Path* path = try_custom_hashjoin_path(join, outer, inner, Side::Local);
  if (!path) return;
  // Measured before add_path, which may free a path that others beat.
  double result_bytes = bytes_of(path);
  add_path(join.joinrel, path);

  // An input that is much larger than the result had better stay where it is, and the other one come to it.
  if (result_bytes <= 0 || !CustomNode<CustomMotion>::is_path(outer) || !CustomNode<CustomMotion>::is_path(inner))
    return;
  auto join_at = [&](Path* motion, Path* outer_path, Path* inner_path) {
    constexpr double much_larger = 4;
    // With a result of 10 MB, an input of 50 MB is above the limit of 40 and draws the join to its
    // shard; one of 40 MB is not.
    if (bytes_of(motion) <= much_larger * result_bytes) return;
    if (Path* moved = try_custom_hashjoin_path(join, outer_path, inner_path, Side::Local))
      create_custom_motion_path(join.joinrel, moved, get_custom_motion_source_shard(motion));
  };
  // The motion is taken off the input that stays, the other input keeps its own, and a new motion
  // above the join brings the result from that shard.
  join_at(inner, outer, only_subpath(inner));
  join_at(outer, only_subpath(outer), inner);
}

/// The join's own equalities between its two sides.
static List* find_hashclauses(const JoinInputs& join) {
  List* hashclauses = NIL;
  for (RestrictInfo* clause : each<RestrictInfo>(join.extra->restrictlist)) {
    // In an outer join such a clause filters the finished rows. As a key it would turn rows to be
    // dropped into rows without a match.
    if (IS_OUTER_JOIN(join.jointype) && RINFO_IS_PUSHED_DOWN(clause, join.joinrel->relids)) continue;
    if (!clause->can_join || !clause->hashjoinoperator || contain_nonstrict_functions(as_node(clause->clause)))
      continue;
    auto sides_are = [&](const RelOptInfo* left, const RelOptInfo* right) {
      return bms_is_subset(clause->left_relids, left->relids) && bms_is_subset(clause->right_relids, right->relids);
    };
    // The clause is shared with other join orders, so its direction is set anew for each. For a.x
    // = b.y with b as the outer side this is false, and the swapped test accepts the clause.
    clause->outer_is_left = sides_are(join.outerrel, join.innerrel);
    if (clause->outer_is_left || sides_are(join.innerrel, join.outerrel)) hashclauses = lappend(hashclauses, clause);
  }
  return hashclauses;
}

static void custom_join_add_path(PlannerInfo* root, RelOptInfo* joinrel, RelOptInfo* outerrel, RelOptInfo* innerrel,
                                 JoinType jointype, JoinPathExtraData* extra) {
  HashJoinInputs join = {{root, joinrel, outerrel, innerrel, jointype, extra}, NIL};
  if (!enable_custom_hashjoin || !join.prepare()) return;
  join.hashclauses = find_hashclauses(join);
  // Without an equality between the sides there is nothing to hash by.
  if (!join.hashclauses) return;

  if (join.meet_on_a_shard()) add_remote_joins(join);
  for (Path* outer : each<Path>(custom_paths_among(outerrel->cheapest_parameterized_paths)))
    for (Path* inner : each<Path>(custom_paths_among(innerrel->cheapest_parameterized_paths)))
      add_local_join(join, outer, inner);
  // Follows the remote joins, so that they are already in place when motions are added.
  add_motions<CustomHashJoin>(joinrel);
}

void register_set_hashjoin_pathlist_hook() { install_hook<custom_join_add_path>(set_join_pathlist_hook); }

// ---- the plan ----

Plan* CustomHashJoin::create_plan(PlannerInfo* root, RelOptInfo* rel, CustomPath* path, List* tlist, List*,
                                  List* children) {
  Assert(children && list_length(children) == 2);
  CustomScan* plan = Kind::new_plan(root, path, tlist, linitial_node(Plan, children), list_nth_node(Plan, children, 1));
  auto join = decode_private<Private>(path->custom_private);
  // Must precede the switching of the keys below, which yields bare expressions, perhaps with
  // swapped sides, that would no longer equal the entries of this list.
  List* others = list_difference(order_qual_clauses(root, join.joinclauses), join.hashclauses);
  // In an outer join the join clauses decide what is a match, while the others filter afterwards,
  // when unmatched rows have been filled up with nulls. An inner join needs no such split.
  if (IS_OUTER_JOIN(join.jointype))
    extract_actual_join_clauses(others, rel->relids, &join.joinclauses, &join.other_clauses);
  else
    join.joinclauses = extract_actual_clauses(others, false);
  // Puts the outer side on the left of each key: b.y = a.x becomes a.x = b.y if a is the outer
  // side.
  join.hashclauses = get_switched_clauses(join.hashclauses, linitial_node(Path, path->custom_paths)->parent->relids);

  // Values from outer relations become parameters first; what is left refers to the columns of the
  // two children.
  for (List** clauses : {&join.hashclauses, &join.joinclauses, &join.other_clauses})
    *clauses = over_children(with_nestloop_params(root, &path->path, *clauses), plan);
  join.target_list = over_children(plan->custom_scan_tlist, plan);
  plan->custom_private = encode_private(join);
  return &plan->scan.plan;
}

// The size isn't among the plan's private data, so it is derived again from the inner plan's
// estimates, not from actual rows.
void CustomHashJoin::begin(State* state) {
  const Plan* inner = innerPlan(plan_of(state));
  static_cast<HashTableSize&>(*state) = choose_table_size(inner->plan_rows, inner->plan_width);
}

// Shows the setting at the time of the EXPLAIN; the plan doesn't record one.
void CustomHashJoin::explain(const State*, ExplainState* es) { explain_parallelism(custom_hashjoin_parallelism, es); }
