#pragma once
// The exact sum and the average of decimals. One NaN makes either NaN for good.

#include "plan/aggregate/aggfun.hpp"

namespace engine {

/// Its partial state is the sum itself, or a value of no bytes for a group that has none yet.
struct AggregateDecimalSum : AggregateFunction {
  Expr input;
  WIRE(AggregateDecimalSum, input)

  AggregateDecimalSum() = default;
  explicit AggregateDecimalSum(const ScalarAggref& call);

  StateLayout state_layout() const override;
  void transfn(const ScalarExecState& rows, States states) const override;
  void combinefn(const ScalarExecState& rows, States states) const override;
  Column serializefn(States states) const override;
  Column finalfn(States states) const override;
  ColumnType serialize_type() const override { return ColumnType::DECIMAL; }
};

/// Its partial state is the count in eight bytes, and behind it the sum, if there is one.
struct AggregateDecimalAvg : AggregateFunction {
  Expr input;
  WIRE(AggregateDecimalAvg, input)

  AggregateDecimalAvg() = default;
  explicit AggregateDecimalAvg(const ScalarAggref& call);

  StateLayout state_layout() const override;
  void transfn(const ScalarExecState& rows, States states) const override;
  void combinefn(const ScalarExecState& rows, States states) const override;
  Column serializefn(States states) const override;
  Column finalfn(States states) const override;
};

}  // namespace engine
