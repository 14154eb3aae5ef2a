#include "plan/aggregate/hashagg.hpp"
#include "scalar/variable.hpp"
#include "src/bind/bind.hpp"

namespace engine {

static AggSplitKind phase_of(AggSplit split) {
  if (split == AGGSPLIT_SIMPLE) return AggSplitKind::Simple;
  return DO_AGGSPLIT_COMBINE(split) ? AggSplitKind::Final : AggSplitKind::Initial;
}

/// The planner's guess for the DISTINCT aggregate at this place in the query's text; 0 for others.
static uint64_t distinct_rows(const CustomGroupAggState* state, int location) {
  for (int i = 0; i < list_length(state->distinct_extras); i += 2)
    if (list_nth_int(state->distinct_extras, i) == location) return list_nth_int(state->distinct_extras, i + 1);
  return 0;
}

/// A group has nothing but its aggregates, so a column that it shows becomes one: any of its values. Adds the functions
/// of all aggregates to the list.
static void bind_aggregates(Expr& expr, const CustomGroupAggState* state, TaskBuilder& task, AggregateList& functions) {
  expr = modify_scalar_tree(expr, [&](const Expr& node) -> Expr {
    if (!dynamic_cast<const Variable*>(node.get())) return Expr();
    return std::make_shared<ScalarAggref>(any_value_call(node, task.next_aggno(), phase_of(state->aggsplit)));
  });
  scalar_tree_walk(*expr, [&](const ScalarNode& node) {
    auto* call = dynamic_cast<const ScalarAggref*>(&node);
    if (!call) return;
    std::unique_ptr<AggregateFunction> function = make_aggfn(*call);
    if (!function) fault("the engine has no aggregate " + call->signature);
    if (call->distinct) function->aggref_mut().distinct_rows = expected_groups(distinct_rows(state, call->location));
    functions.push_back(std::move(function));
  });
}

Task bind_custom_hashgrouping(const CustomGroupAggState* state, TaskBuilder& task) {
  task.child(nth_child(state));
  AggSplitKind phase = phase_of(state->aggsplit);
  AggState grouping{.numGroups = expected_groups(plan_of(state)->scan.plan.plan_rows)};
  if (state->groupby_clauses) {
    grouping.group_columns = task.expressions(state->groupby_clauses);
    grouping.collations = collation_name_list(state->groupby_clauses);
    // A partial phase groups by bytes, which is faster. The final one brings together what the collation calls equal.
    if (phase == AggSplitKind::Initial) std::ranges::fill(*grouping.collations, std::nullopt);
  }

  AggregateList& functions = grouping.aggs.emplace();
  grouping.targetlist = task.targetlist(state->target_list);
  for (Expr& target : grouping.targetlist.value()) bind_aggregates(target, state, task, functions);
  grouping.having = task.quals(state->having_clauses);
  if (grouping.having) bind_aggregates(*grouping.having, state, task, functions);
  std::ranges::sort(functions, {}, [](const auto& function) { return function->aggref().aggno; });

  if (phase == AggSplitKind::Initial) return task.finish(PartialHashAggregation(std::move(grouping)));
  if (phase == AggSplitKind::Final) return task.finish(FinalHashAggregation(std::move(grouping)));
  if (state->auto_partition) return task.finish(PartitionedHashAggregation(std::move(grouping)));
  return task.finish(SimpleHashAggregation(std::move(grouping)));
}

}  // namespace engine
