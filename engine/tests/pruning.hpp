#pragma once
// Pruning records made by hand.

#include "plan/prune/prune.hpp"
#include "rows.hpp"

namespace engine {

/// A bound of INT4 values, "min" and "max".
inline PartitionBoundInfo bound(const std::vector<std::string>& texts) {
  using enum PartitionRangeDatumKind;
  PartitionBoundInfo info;
  for (const std::string& text : texts) {
    auto kind = info.bound_kind.emplace_back(text == "min" ? MINVALUE : text == "max" ? MAXVALUE : VALUE);
    info.bound_datum.emplace_back(lend(cell(ColumnType::INT4, kind == VALUE ? text : "null")), ColumnType::INT4);
  }
  return info;
}

/// A step over integers, for any kind of level.
inline PartitionPruneStepOp compare_step(BTStrategy strategy, ExprList values, std::vector<uint64_t> nullkeys = {}) {
  PartitionPruneStepOp step{0, strategy, std::move(nullkeys), std::move(values), {}, {}};
  for (size_t i = 0; i < step.exprs.size(); i++) {
    step.comparators.push_back(std::make_unique<IntegerPartitionKeyComparator>());
    step.hashers.push_back(std::make_unique<IntegerPartitionKeyHasher>());
  }
  return step;
}

/// One table whose partition i is child i.
template <class... Steps>
GlobalPartitionPruneState pruning(PartitionedSchema schema, size_t partitions, Steps... steps) {
  GlobalPartitionPruneState state;
  LocalPartitionPrune& level = state.multi_prune_state.emplace_back().levels.emplace_back();
  level.schema = std::move(schema);
  for (size_t i = 0; i < partitions; i++) level.subplan_map.push_back(i);
  (level.exec_pruning_steps.emplace_back(std::move(steps)), ...);
  return state;
}

}  // namespace engine
