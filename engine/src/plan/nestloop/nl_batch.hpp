#pragma once
// What the inner side of a nested loop gets to know of the outer rows.

#include "plan/nestloop/nestloop.hpp"

namespace engine {

/// A block of outer rows for an inner task to join. It owns all that the task reads, which may outlast a failed loop.
struct NLJoinBatch {
  std::shared_ptr<const Nestloop> join;
  DataBlock outer;
};

/// The run's parameters with room for the nest parameters. A task refuses to start with a shorter list.
TaskParams with_room_for_nest_params(const PlanExecuteContext& ctx, const Nestloop& join);

/// The values of the nest parameters for a block of outer rows, on top of the run's other parameters.
class NestValues {
 public:
  NestValues(const PlanExecuteContext& ctx, const Nestloop& join, const DataBlock& outer);
  NestValues(const NestValues&) = delete;

  // These two hold until the next call of either.

  const TaskParams& of_row(size_t row);
  /// For expressions that read nothing but parameters.
  const ScalarExecState& state_of_row(size_t row) {
    of_row(row);
    return state_;
  }

  /// Each nest parameter as a column, whose entry k is the value of outer row `rows[k]`.
  TaskParams of_rows(std::span<const uint64_t> rows) const;

 private:
  std::vector<std::pair<uint32_t, Column>> columns_;  // by parameter id
  TaskParams params_;
  ScalarExecState state_{SlotDummy(), &params_.exec_params, params_.extern_params};
};

}  // namespace engine
