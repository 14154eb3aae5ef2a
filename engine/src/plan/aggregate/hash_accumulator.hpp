#pragma once

#include "column/row_keys.hpp"
#include "plan/aggregate/aggstate.hpp"
#include "plan/aggregate/group_table.hpp"

namespace engine {

/// The groups of one worker, with a state for each aggregate. DISTINCT aggregates aren't fed here: each has an
/// accumulator of its own, which gets the distinct rows.
class Accumulator {
 public:
  static constexpr size_t groups_per_block = 4096;

  Accumulator(std::shared_ptr<const AggState> aggstate, std::stop_token reader_gone);

  /// Adds a block of rows, or in the final phase of partial states.
  void put(const ScalarExecState& input);

  /// The groups for the next block of the output: `groups_per_block`, or fewer if they keep long texts or are the last,
  /// and then none. Without GROUP BY there is one group even before the first row, except in the partial phase.
  std::vector<StateAddress> next_groups();
  /// A column for each aggregate: its results in these groups, or its partial states. That of a DISTINCT one is null.
  std::vector<Column> get(std::span<const StateAddress> groups);

  /// The results of all aggregates in the next groups, where the DISTINCT ones have been computed by `others`, in their
  /// order. `first` has the remaining ones; it is null if there are none. No columns when all groups have had their
  /// turn.
  static std::vector<Column> merge_and_get(const AggState& aggstate, Accumulator* first,
                                           std::span<const std::unique_ptr<Accumulator>> others);

 private:
  size_t text_bytes(std::span<const StateAddress> groups);

  std::shared_ptr<const AggState> aggstate_;
  Collations collations_;
  std::vector<size_t> offsets_;  // of each aggregate's state in a group, and last of their end
  GroupTable table_;
  std::vector<StateAddress> listed_;  // read out of the table, and in no block yet
};

}  // namespace engine
