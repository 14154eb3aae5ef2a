#include "plan/project.hpp"
#include "src/bind/bind.hpp"

namespace engine {

Task bind_custom_subquery(const CustomSubqueryState* state, bool) {
  const PlanState* child = only_child(state);
  // The host has dropped a scan that changed nothing: what is below delivers the same columns. It must apply its
  // target list, so it isn't a root.
  if (child->type != T_SubqueryScanState) return bind_custom_plan(child, false);

  TaskBuilder task(state, "subquery");
  task.child(reinterpret_cast<const SubqueryScanState*>(child)->subplan);
  auto projection = std::make_unique<Projection>();
  projection->quals = task.quals(child->plan->qual);
  projection->targetlist = task.targetlist(state->targetlist);
  return std::move(task).finish(std::move(projection));
}

}  // namespace engine
