/*
 * Binds the removal of duplicates: the target list supplies the clauses and their collations, and
 * the planner's row estimate the expected number of groups.
 */
#include "plan/unique.hpp"
#include "src/bind/bind.hpp"

namespace engine {

Task bind_custom_unique(const CustomUniqueState* state, TaskBuilder& task) {
  task.child(nth_child(state));
  Unique unique;
  unique.unique_clauses = task.targetlist(state->targetlist).value();
  unique.collations = collation_name_list(state->targetlist);
  unique.ndistinct = expected_groups(plan_of(state)->scan.plan.plan_rows);
  return task.finish(std::move(unique));
}

}  // namespace engine
