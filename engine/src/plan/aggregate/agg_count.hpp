#pragma once

#include "plan/aggregate/aggfun.hpp"

namespace engine {

/// Counts the values that aren't null, whatever their type; without an argument, the rows.
struct AggregateCount : AggregateFunction {
  std::optional<Expr> input;
  WIRE(AggregateCount, input)

  AggregateCount() = default;
  explicit AggregateCount(const ScalarAggref& call);

  StateLayout state_layout() const override { return StateLayout::of<uint64_t>(); }
  void transfn(const ScalarExecState& rows, States states) const override;
  void combinefn(const ScalarExecState& rows, States states) const override;
  Column finalfn(States states) const override;
};

}  // namespace engine
