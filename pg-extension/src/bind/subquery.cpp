#include "plan/project.hpp"
#include "src/bind/bind.hpp"

namespace engine {

/// Whether the entries are the first columns of the plan below, in their order.
static bool changes_nothing(const List* targetlist) {
  for (const TargetEntry* entry : each<TargetEntry>(targetlist))
    if (entry->expr->type != T_Var || reinterpret_cast<const Var*>(entry->expr)->varattno != entry->resno) return false;
  return true;
}

Task bind_custom_subquery(const CustomSubqueryState* state, TaskBuilder& task) {
  // The host drops its scan where that would pass on the subquery's rows as they are.
  const PlanState* below = nth_child(state);
  bool scanned = below->type == T_SubqueryScanState;
  if (!scanned && list_length(state->targetlist) == list_length(below->plan->targetlist) &&
      changes_nothing(state->targetlist))
    return bind_custom_plan(below, {false, task.place.shard});  // it must apply its target list, so it is no root

  task.child(scanned ? reinterpret_cast<const SubqueryScanState*>(below)->subplan : below);
  Projection projection;
  if (scanned) projection.quals = task.quals(below->plan->qual);
  projection.targetlist = task.targetlist(state->targetlist);
  return task.finish(std::move(projection));
}

}  // namespace engine
