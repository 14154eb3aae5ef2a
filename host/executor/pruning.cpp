/*
 * Works out which partitions a query can need and which children of an Append those are. A list of
 * steps is run as a tree from its last entry: comparisons give sets of partitions, and combining
 * steps unite or intersect them. `initial_subplans` does this level by level, going down into
 * partitions that are partitioned themselves. `make_prune_state` takes the set of started children
 * and lays out the same levels for pruning during execution, with the children renumbered by their
 * place in that set.
 */
#include "host/executor/pruning.hpp"

#include "host/executor/node_kind.hpp"
#include "host/nodes/own_plans.hpp"
#include "host/nodes/traversal.hpp"

namespace host {
namespace {

Bitmapset* run_comparison(const Partitions& partitions, const PartitionPruneStepOp* step, ExprContext* context) {
  if (step->nullkeys) return partitions_with_null(partitions);
  Expr* expr = linitial_node(Expr, step->exprs);
  bool isnull;
  Datum value = evaluate(expr, context, &isnull);
  // A comparison with null is true for no row, so no partition is needed; a null pointer is the
  // empty set.
  return isnull ? nullptr : matching_partitions(partitions, step->opstrategy, type_of(expr), value);
}

Bitmapset* run_step(const Partitions& partitions, List* steps, int id, ExprContext* context) {
  if (auto comparison = if_is(PartitionPruneStepOp, list_nth(steps, id)))
    return run_comparison(partitions, comparison, context);
  auto step = list_nth_node(PartitionPruneStepCombine, steps, id);
  // A union grows from the empty set, an intersection shrinks from all partitions. A step without
  // sources must exclude nothing, so even a union then starts from all.
  bool unites = step->combineOp == PARTPRUNE_COMBINE_UNION && step->source_stepids;
  Bitmapset* result = unites ? nullptr : all_partitions(partitions);
  for (int source : each<int>(step->source_stepids))
    result = (unites ? bms_union : bms_intersect)(result, run_step(partitions, steps, source, context));
  return result;
}

// `position` is the level's place in the list, with the topmost table at 0.
Bitmapset* subplans_of_level(List* levels, int position, ExprContext* context) {
  auto level = list_nth_node(PartitionedRelPruneInfo, levels, position);
  Bitmapset* subplans = nullptr;
  for (int partition :
       members(run_pruning_steps(*table(level->reloid)->partitions, level->initial_pruning_steps, context))) {
    // A partition maps to a child plan, to another level of the same list, or to neither, with a
    // negative number for what it lacks. With neither it adds nothing.
    int subplan = list_nth_int(level->subplan_map, partition), sublevel = list_nth_int(level->subpart_map, partition);
    if (subplan >= 0) subplans = bms_add_member(subplans, subplan);
    if (sublevel >= 0) subplans = bms_add_members(subplans, subplans_of_level(levels, sublevel, context));
  }
  return subplans;
}

/// The place of a child among those that are started, or -1.
int place_among(const Bitmapset* started, int subplan) {
  int place = 0;
  for (int member : members(started)) {
    if (member == subplan) return place;
    place++;
  }
  return -1;
}

PartitionedRelPruningData make_level(const PartitionedRelPruneInfo* info, const Bitmapset* started) {
  int nparts = list_length(info->subplan_map);
  PartitionedRelPruningData level = {nparts,  allocate<int>(nparts),    allocate<int>(nparts),
                                     nullptr, info->exec_pruning_steps, {}};
  for (int i = 0; i < nparts; i++) {
    level.subplan_map[i] = place_among(started, list_nth_int(info->subplan_map, i));
    // Level numbers stay as they are, since `make_prune_state` keeps all levels in their order.
    level.subpart_map[i] = list_nth_int(info->subpart_map, i);
    // A partition is present if its child was started or if it has a level of its own, even when
    // nothing below that was started.
    if (level.subplan_map[i] >= 0 || level.subpart_map[i] >= 0)
      level.present_parts = bms_add_member(level.present_parts, i);
  }
  Partitions* partitions = table(info->reloid)->partitions;
  const PartitionSchemeData& scheme = partitions->scheme;
  // The partitioning's details are needed only where steps are left for execution.
  if (level.exec_pruning_steps)
    level.exec_context = {scheme.strategy, scheme.partnatts, &partitions->bounds, scheme.partcollation,
                          scheme.partsupfunc};
  return level;
}

}  // namespace

Bitmapset* run_pruning_steps(const Partitions& partitions, List* steps, ExprContext* context) {
  // The last step gives the final result and reaches the others through its sources. Without steps
  // nothing can be excluded.
  return steps ? run_step(partitions, steps, list_length(steps) - 1, context) : all_partitions(partitions);
}

Bitmapset* initial_subplans(const Append* plan, ExprContext* context) {
  if (plan->part_prune_infos) return subplans_of_level(plan->part_prune_infos, 0, context);
  return first_numbers(list_length(plan->appendplans));
}

PartitionPruneState* make_prune_state(const Append* plan, const Bitmapset* started) {
  // Without pruning information there is nothing to decide later, and the caller gets null.
  if (!plan->part_prune_infos) return nullptr;
  PartitionPruneState* state = allocate<PartitionPruneState>();
  state->num_partprunedata = 1;
  state->partprunedata = allocate<PartitionPruningData*>();
  PartitionPruningData* levels = *state->partprunedata = allocate<PartitionPruningData>();
  levels->partrelprunedata = allocate<PartitionedRelPruningData>(list_length(plan->part_prune_infos));
  for (PartitionedRelPruneInfo* info : each<PartitionedRelPruneInfo>(plan->part_prune_infos)) {
    levels->partrelprunedata[levels->num_partrelprunedata++] = make_level(info, started);
    // One level with steps for execution is enough to set the flag for the whole plan.
    state->do_exec_prune |= info->exec_pruning_steps != NIL;
  }
  return state;
}

}  // namespace host
