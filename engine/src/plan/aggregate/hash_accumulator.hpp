#pragma once

#include "column/row_keys.hpp"
#include "plan/aggregate/aggstate.hpp"
#include "plan/aggregate/group_table.hpp"

namespace engine {

/// The groups of one worker, with a state for each aggregate. DISTINCT aggregates aren't fed here: each has an
/// accumulator of its own, which gets the distinct rows.
class Accumulator {
 public:
  explicit Accumulator(std::shared_ptr<const AggState> aggstate);
  ~Accumulator();

  /// Adds a block of rows, or in the final phase of partial states.
  void put(const ScalarExecState& input);

  /// All groups, in the order of the output. Without GROUP BY there is one even before the first row, except in the
  /// partial phase.
  std::vector<StateAddress> groups();
  /// A column for each aggregate: its results in these groups, or its partial states. That of a DISTINCT one is null.
  std::vector<Column> get(std::span<const StateAddress> groups) const;

  /// The results of all aggregates, where the DISTINCT ones have been computed by `others`, in their order. `first` has
  /// the remaining ones; it is null if there are none.
  static std::vector<Column> merge_and_get(const AggState& aggstate, Accumulator* first,
                                           std::span<const std::unique_ptr<Accumulator>> others);

 private:
  std::shared_ptr<const AggState> aggstate_;
  Collations collations_;
  std::vector<size_t> offsets_;  // of each aggregate's state in a group, and last of their end
  GroupTable table_;
};

}  // namespace engine
