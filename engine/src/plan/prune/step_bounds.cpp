#include "plan/prune/step_bounds.hpp"

#include <numeric>

namespace engine {

std::vector<size_t> offsets_between(size_t begin, size_t end) {
  std::vector<size_t> offsets(end > begin ? end - begin : 0);
  std::iota(offsets.begin(), offsets.end(), begin);
  return offsets;
}

/// The order of a bound against values for the first columns of the key.
static std::weak_ordering partition_rbound_cmp(const PartitionPruneStepOp& step, const PartitionBoundInfo& bound,
                                               std::span<const Value> values) {
  for (size_t i = 0; i < values.size(); i++) {
    if (bound.bound_kind.at(i) == PartitionRangeDatumKind::MINVALUE) return std::weak_ordering::less;
    if (bound.bound_kind.at(i) == PartitionRangeDatumKind::MAXVALUE) return std::weak_ordering::greater;
    std::optional<Value> limit = bound.bound_datum.at(i).value();
    if (!limit) fault("a partition bound without a value");
    if (auto order = step.comparators.at(i)->cmp(*limit, values[i]); order != 0) return order;
  }
  return std::weak_ordering::equivalent;
}

/// The first bound that begins with the values, and the first greater one. They are the same if none does.
static std::pair<size_t, size_t> equal_bounds(const PartitionedSchema& schema, const PartitionPruneStepOp& step,
                                              std::span<const Value> values) {
  const auto& bounds = schema.bound_info;
  auto order = [&](const PartitionBoundInfo& bound) { return partition_rbound_cmp(step, bound, values); };
  try {
    auto first = std::partition_point(bounds.begin(), bounds.end(), [&](auto& bound) { return order(bound) < 0; });
    auto greater = std::find_if(first, bounds.end(), [&](auto& bound) { return order(bound) > 0; });
    return {first - bounds.begin(), greater - bounds.begin()};
  } catch (const Error& error) {
    fault("partition bounds that can't be searched: " + error.debug_text());
  }
}

StepBounds get_matching_list_bounds(const PartitionedSchema& schema, const PartitionPruneStepOp& step,
                                    std::span<const Value> values) {
  if (schema.partattrs != 1) throw Error::internal("List partition strategy with more than one columns");
  if (!step.nullkeys.empty()) return {.with_null = schema.null_index >= 0, .with_default = schema.null_index < 0};
  size_t count = schema.bound_info.size();
  if (values.empty()) return {.offsets = offsets_between(0, count), .with_default = true};

  auto [equal, greater] = equal_bounds(schema, step, values);
  bool inclusive = admits_equal(step.strategy);
  size_t begin = admits_less(step.strategy) ? 0 : inclusive ? equal : greater;
  size_t end = admits_greater(step.strategy) ? count : inclusive ? greater : equal;
  // The default partition takes the values between those of the lists.
  bool listed = step.strategy == BTStrategy::BTEqual && equal < greater;
  return {.offsets = offsets_between(begin, end), .with_default = !listed};
}

/// Offset i stands for the keys from bound i - 1 on that are less than bound i.
StepBounds get_matching_range_bounds(const PartitionedSchema& schema, const PartitionPruneStepOp& step,
                                     std::span<const Value> values) {
  size_t count = schema.bound_info.size();
  if (count == 0 || !step.nullkeys.empty()) return {.with_default = true};
  if (values.empty()) return {.offsets = offsets_between(0, count + 1), .with_default = true};

  auto [equal, greater] = equal_bounds(schema, step, values);
  bool prefix = values.size() < schema.partattrs;
  // Keys that begin with the values lie from offset `first` to `greater`. With a prefix, some may be less than the
  // first equal bound.
  size_t first = prefix ? equal : greater;
  if (prefix && equal < greater && step.strategy == BTStrategy::BTEqual &&
      schema.bound_info[equal].bound_kind.at(values.size()) == PartitionRangeDatumKind::MINVALUE)
    first++;

  bool inclusive = admits_equal(step.strategy);
  size_t begin = admits_less(step.strategy) ? 0 : inclusive ? first : greater;
  size_t last = admits_greater(step.strategy) ? count : inclusive ? greater : equal;
  // A key with a null behind the prefix is in the default partition.
  return {.offsets = offsets_between(begin, last + 1), .with_default = prefix};
}

StepBounds get_matching_hash_bounds(const PartitionedSchema& schema, const PartitionPruneStepOp& step,
                                    std::span<const Value> values) {
  if (step.strategy != BTStrategy::BTEqual) fault("hash partitions have no order");
  size_t modulus = schema.indexes.size();
  if (step.nullkeys.size() + values.size() < schema.partattrs) return {.offsets = offsets_between(0, modulus)};
  if (modulus == 0) fault("hash partitions without a modulus");

  constexpr uint64_t combining_constant = 0x49A0F4DD15E5A8E3;  // the host's
  uint64_t hash = 0;
  for (size_t i = 0; i < std::min(values.size(), step.hashers.size()); i++)
    hash ^= step.hashers[i]->hash(values[i]) + combining_constant + (hash << 54) + (hash >> 7);
  size_t remainder = hash % modulus;
  return schema.indexes[remainder] >= 0 ? StepBounds{.offsets = {remainder}} : StepBounds{};
}

}  // namespace engine
