#include "cshim/kinds/custom_nestloop.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "cshim/kinds/custom_append.h"
#include "cshim/kinds/custom_indexscan.h"
#include "cshim/kinds/custom_motion.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"
#include "cshim/planning/join_inputs.h"

using Kind = CustomNode<CustomNestLoop>;

static constexpr double block_rows = 4096;

static bool is_index_scan(const Path* path) { return CustomNode<CustomIndexScan>::is_path(path); }

/// Each child of an append joins a batch with its own rows alone, which adds up to the whole for an inner join only.
static bool support_batch_nl(Path* inner, JoinType jointype) {
  if (is_index_scan(inner)) return true;
  if (jointype != JOIN_INNER || !CustomNode<CustomAppend>::is_path(inner)) return false;
  for (Path* child : each<Path>(reinterpret_cast<AppendPath*>(only_subpath(inner))->subpaths))
    if (!support_batch_nl(child, jointype)) return false;
  return true;
}

/// Whether the inner side's index answers all join clauses, so that an outer row without a match reads nothing.
static bool has_custom_indexed_join_quals(const JoinPath* loop) {
  Path* inner = loop->innerjoinpath;
  if (loop->joinrestrictinfo || !inner->param_info || !is_index_scan(inner)) return false;
  List* indexquals = get_custom_indexscan_indexclause(inner);
  bool found = false;
  for (RestrictInfo* clause : each<RestrictInfo>(inner->param_info->ppi_clauses)) {
    if (!join_clause_is_movable_into(clause, inner->parent->relids, loop->path.parent->relids)) continue;
    if (!list_member_ptr(indexquals, clause) && !is_redundant_derived_clause(clause, indexquals)) return false;
    found = true;
  }
  return found;
}

static void discount_unmatched_rows(JoinPath* loop, const SemiAntiJoinFactors& factors) {
  auto rows_of = [](const Path* path) { return path->rows > 0 ? path->rows : 1; };
  double outer_rows = rows_of(loop->outerjoinpath);
  double spared = (outer_rows - std::rint(outer_rows * factors.outer_match_frac)) * rows_of(loop->innerjoinpath);
  loop->path.total_cost = std::max(loop->path.total_cost - cpu_tuple_cost * spared, loop->path.startup_cost);
}

/// How many inner rows are read at first in search of one match.
static int semianti_batch_size(const JoinInputs& join, const Path* inner) {
  constexpr int for_other_joins = 64;
  if (!join.semi_or_anti()) return for_other_joins;
  return int(std::clamp<double>(std::ceil(inner->rows / join.extra->semifactors.match_count), 1, INT_MAX));
}

/// Two paths that are to be joined.
struct LoopInputs {
  Path *outer, *inner;
  Relids required_outer;
  JoinCostWorkspace cost;
};

static void add_custom_nestloop_path(const JoinInputs& join, LoopInputs pair, List* pathkeys, bool batch_mode,
                                     int parallelism, Side side) {
  auto* loop = reinterpret_cast<JoinPath*>(
      create_nestloop_path(join.root, join.joinrel, join.jointype, &pair.cost, join.extra, pair.outer, pair.inner,
                           join.extra->restrictlist, pathkeys, pair.required_outer));
  if (loop->path.param_info && !custom_support_restriction(loop->joinrestrictinfo)) return;
  if (join.semi_or_anti() && has_custom_indexed_join_quals(loop))
    discount_unmatched_rows(loop, join.extra->semifactors);

  CustomPath* path = Kind::path_over(join.joinrel, &loop->path);
  if (!batch_mode) path->path.total_cost *= 2;
  path->path.startup_cost /= parallelism;
  path->path.total_cost /= parallelism;
  path->custom_private =
      encode_private(NestLoopPrivate{batch_mode, parallelism, semianti_batch_size(join, pair.inner)});
  add_custom_path(join.joinrel, &path->path, side);
}

/// Offers the pair row by row, in batches, and in batches that several inner tasks share.
static void add_modes(const JoinInputs& join, LoopInputs pair, List* pathkeys) {
  initial_cost_nestloop(join.root, &pair.cost, join.jointype, pair.outer, pair.inner, join.extra);
  pair.cost.startup_cost = pair.cost.total_cost / std::max(join.joinrel->rows, 1.0);
  if (!add_custom_path_precheck(join.joinrel, pair.cost.startup_cost, pair.cost.total_cost, pathkeys,
                                pair.required_outer, Side::Remote))
    return;
  if (bms_overlap(PATH_REQ_OUTER(pair.inner), pair.outer->parent->top_parent_relids))
    pair.inner = reparameterize_path_by_child(join.root, pair.inner, pair.outer->parent);
  if (!pair.inner) return;

  Side side = join.joinrel->relshardid != InvalidOid ? Side::Remote : Side::Local;
  add_custom_nestloop_path(join, pair, pathkeys, false, 1, side);
  if (!support_batch_nl(pair.inner, join.jointype)) return;
  add_custom_nestloop_path(join, pair, NIL, true, 1, side);
  if (side == Side::Local || custom_nestloop_parallelism == 1 || pair.outer->rows <= block_rows ||
      !is_index_scan(pair.inner))
    return;
  double tasks =
      std::clamp<double>(std::ceil(std::log2(pair.outer->rows / block_rows)), 1, custom_nestloop_parallelism);
  add_custom_nestloop_path(join, pair, NIL, true, int(tasks), side);
}

static Relids top_relids(const Path* path) {
  return path->parent->top_parent_relids ? path->parent->top_parent_relids : path->parent->relids;
}

static void try_custom_nestloop_path(const JoinInputs& join, Path* outer, Path* inner, List* pathkeys) {
  Relids outer_relids = top_relids(outer), inner_needs = PATH_REQ_OUTER(inner);
  Relids required_outer =
      calc_nestloop_required_outer(outer_relids, PATH_REQ_OUTER(outer), top_relids(inner), inner_needs);
  if (required_outer) {
    // A large table that several small ones narrow together is worth a path that waits for the rest of them.
    bool star_schema = bms_overlap(inner_needs, outer_relids) && bms_nonempty_difference(inner_needs, outer_relids);
    if (!star_schema && !bms_overlap(required_outer, join.extra->param_source_rels)) return;
    if (have_dangerous_phv(join.root, outer_relids, inner_needs)) return;
  }

  // In search of one match, an index scan doesn't fill its first block.
  Cost first_block = inner->startup_cost;
  if (join.semi_or_anti() && is_index_scan(inner))
    inner->startup_cost *= std::min(1.0, 2 / join.extra->semifactors.match_count);
  add_modes(join, {outer, inner, required_outer, {}}, pathkeys);
  inner->startup_cost = first_block;
}

static void try_all_pairs(const JoinInputs& join, List* outer_paths, List* inner_paths) {
  for (Path* outer : each<Path>(outer_paths)) {
    if (parameterized_by(outer, join.innerrel)) continue;
    List* pathkeys = build_join_pathkeys(join.root, join.joinrel, join.jointype, outer->pathkeys);
    for (Path* inner : each<Path>(inner_paths)) try_custom_nestloop_path(join, outer, inner, pathkeys);
  }
}

static void custom_nestloop_add_path(PlannerInfo* root, RelOptInfo* joinrel, RelOptInfo* outerrel, RelOptInfo* innerrel,
                                     JoinType jointype, JoinPathExtraData* extra) {
  JoinInputs join = {root, joinrel, outerrel, innerrel, jointype, extra};
  if (!enable_custom_nestloop || !join.prepare()) return;
  const CustomRemotePaths *outer = get_remote_custom_paths(outerrel), *inner = get_remote_custom_paths(innerrel);
  if (!outer || !inner) return;

  if (join.meet_on_a_shard()) try_all_pairs(join, outer->pathlists, inner->cheapest_parameterized_paths);
  try_all_pairs(join, custom_paths_among(outerrel->cheapest_parameterized_paths),
                custom_paths_among(innerrel->cheapest_parameterized_paths));
  add_motions<CustomNestLoop>(joinrel);
}

void register_set_nestloop_pathlist_hook() { install_hook<custom_nestloop_add_path>(set_join_pathlist_hook); }

Plan* CustomNestLoop::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List*,
                                  List* children) {
  Plan* loop = only_subplan(path, children);
  Assert(IsA(loop, NestLoop));
  CustomScan* plan = Kind::new_plan(root, path, tlist, loop);
  loop->targetlist = copyObject(plan->custom_scan_tlist);  // the host makes it refer to the two sides
  plan->custom_private = path->custom_private;
  return &plan->scan.plan;
}
