/*
 * Turns the pruning steps of each partitioned table into the append's children to run. At each
 * level the steps run in order, and each leaves a StepBounds that later combining steps can refer
 * to by position. The last result is translated from offsets to partitions, and each partition
 * leads to a subplan or, by recursion, to another level. Offsets stay ascending throughout,
 * because the set operations rely on it.
 */
#include "plan/prune/prune.hpp"

#include "plan/prune/step_bounds.hpp"

namespace engine {

// Expressions are matched in order to the key columns that aren't in nullkeys. With three hash
// columns and nullkeys {1}, exprs[0] belongs to column 0 and exprs[1] to column 2. For a range,
// the first column after such a gap ends the search, so nullkeys {0} leaves no values at all.
static StepBounds compare_step(const PartitionedSchema& schema, const PartitionPruneStepOp& step,
                               const ScalarExecState& state) {
  std::vector<std::optional<MatValue>> results;
  for (size_t column = 0; column < schema.partattrs && results.size() < step.exprs.size(); column++) {
    if (std::ranges::count(step.nullkeys, column) > 0) continue;
    // Ranges can only be searched by the first columns of the key.
    if (schema.strategy == PartitionStrategy::Range && column > results.size()) break;
    results.push_back(step.exprs[results.size()]->eval(state));
  }
  std::vector<Value> values;
  for (const auto& result : results) {
    // The empty result has both flags unset, so neither the default nor the null partition is read
    // for this step.
    if (!result) return {};  // nothing compares with null
    values.push_back(lend(*result));
  }
  if (schema.strategy == PartitionStrategy::List) return get_matching_list_bounds(schema, step, values);
  if (schema.strategy == PartitionStrategy::Hash) return get_matching_hash_bounds(schema, step, values);
  return get_matching_range_bounds(schema, step, values);
}

// Offsets {0, 1} and {1, 3} become {0, 1, 3}; a flag set on either side stays set.
static StepBounds unite(const StepBounds& a, const StepBounds& b) {
  StepBounds either{{}, a.with_null || b.with_null, a.with_default || b.with_default};
  std::ranges::set_union(a.offsets, b.offsets, std::back_inserter(either.offsets));
  return either;
}

static StepBounds intersect(const StepBounds& a, const StepBounds& b) {
  // An empty left side is returned with its own flags, whatever those of the right side are.
  if (a.offsets.empty()) return a;
  StepBounds both{{}, a.with_null && b.with_null, a.with_default && b.with_default};
  std::ranges::set_intersection(a.offsets, b.offsets, std::back_inserter(both.offsets));
  return both;
}

static StepBounds combine_step(const PartitionedSchema& schema, const PartitionPruneStepCombine& step,
                               const std::vector<StepBounds>& earlier) {
  // Without sources the step selects everything: with 4 indexes, offsets 0 to 3 and both flags.
  if (step.source_stepids.empty()) return {offsets_between(0, schema.indexes.size()), true, true};
  // `earlier` holds only finished steps, so a step that names itself or a later one makes at()
  // throw.
  StepBounds combined = earlier.at(step.source_stepids[0]);
  for (uint64_t source : std::span(step.source_stepids).subspan(1))
    combined = (step.union_ ? unite : intersect)(combined, earlier.at(source));
  return combined;
}

// An offset without a partition falls to the default one. With indexes {0, -1, 1}, offsets {0, 1}
// and default_index 2, the result is {0, 2}. The flag collects such gaps, so the default is added
// once however many there are.
static std::vector<uint64_t> partitions_of(const PartitionedSchema& schema, StepBounds bounds) {
  std::vector<uint64_t> partitions;
  for (size_t offset : bounds.offsets) {
    if (int32_t partition = schema.indexes.at(offset); partition >= 0)
      partitions.push_back(partition);
    else
      bounds.with_default = true;
  }
  if (bounds.with_default && schema.default_index >= 0) partitions.push_back(schema.default_index);
  if (bounds.with_null && schema.null_index >= 0) partitions.push_back(schema.null_index);
  return partitions;
}

static std::vector<uint64_t> matching_partitions(const LocalPartitionPrune& level, const ScalarExecState& state) {
  if (level.exec_pruning_steps.empty()) return level.present_parts;
  if (!level.schema) fault("pruning steps without the bounds of the partitions");
  std::vector<StepBounds> results;
  for (const PartitionPruneStep& step : level.exec_pruning_steps) {
    auto* comparison = std::get_if<PartitionPruneStepOp>(&step);
    results.push_back(comparison ? compare_step(*level.schema, *comparison, state)
                                 : combine_step(*level.schema, std::get<PartitionPruneStepCombine>(step), results));
  }
  return partitions_of(*level.schema, std::move(results.back()));
}

static void find_matching_subplans_recurse(const ScalarExecState& state, size_t position,
                                           const std::vector<LocalPartitionPrune>& levels,
                                           std::vector<uint64_t>& subplans) {
  const LocalPartitionPrune& level = levels.at(position);
  for (uint64_t partition : matching_partitions(level, state)) {
    // This tests whether an entry exists, not its number, so subplan 0 counts. A partition with
    // neither entry is skipped.
    if (auto subplan = level.subplan_map.at(partition))
      subplans.push_back(*subplan);
    else if (auto below = level.subpart_map.at(partition))
      find_matching_subplans_recurse(state, *below, levels, subplans);
  }
}

std::vector<uint64_t> GlobalPartitionPruneState::find_matching_subplans(const ScalarExecState& state) const {
  std::vector<uint64_t> subplans;
  for (const PartitionPruneState& table : multi_prune_state)
    find_matching_subplans_recurse(state, 0, table.levels, subplans);
  // These children belong to no partitioned table, so no step can rule them out.
  subplans.insert(subplans.end(), other_subplans.begin(), other_subplans.end());
  return subplans;
}

}  // namespace engine
