#pragma once
// What one step of pruning finds among the bounds of a level, for each way to partition a table.

#include "plan/prune/prune.hpp"

namespace engine {

struct StepBounds {
  std::vector<size_t> offsets = {};  // ascending
  bool with_null = false, with_default = false;
};

/// The offsets from `begin` up to but not including `end`.
std::vector<size_t> offsets_between(size_t begin, size_t end);

// `values` are those of the step's expressions. None of them is null.

StepBounds get_matching_list_bounds(const PartitionedSchema& schema, const PartitionPruneStepOp& step,
                                    std::span<const Value> values);
StepBounds get_matching_range_bounds(const PartitionedSchema& schema, const PartitionPruneStepOp& step,
                                     std::span<const Value> values);
StepBounds get_matching_hash_bounds(const PartitionedSchema& schema, const PartitionPruneStepOp& step,
                                    std::span<const Value> values);

}  // namespace engine
