/*
 * Declares the COALESCE expression node, which has the type of its first operand and can be
 * evaluated for a single row or for a column of rows under a mask.
 */
#pragma once

#include "scalar/scalar.hpp"

namespace engine {

/// The first operand that is not null.
struct ScalarCoalesce final : ScalarType<ScalarCoalesce> {
  ExprList input;
  WIRE(ScalarCoalesce, input)

  ScalarCoalesce() = default;
  explicit ScalarCoalesce(ExprList input) : input(std::move(input)) {}

  ColumnType typ() const override;
  ExprList* children_mut() override { return &input; }
  std::optional<MatValue> eval(const ScalarExecState& state) const override;
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override;
};

}  // namespace engine
