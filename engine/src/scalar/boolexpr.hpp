#pragma once

#include "scalar/scalar.hpp"

namespace engine {

enum class BoolType : uint8_t { AND, OR, NOT };
WIRE_NAMES(BoolType, "AND", "OR", "NOT")

/// AND and OR of any number of operands, NOT of one, with SQL's three truth values.
struct ScalarBool final : ScalarType<ScalarBool> {
  ExprList input;
  BoolType ty = BoolType::AND;
  WIRE(ScalarBool, input, ty)

  ScalarBool() = default;
  ScalarBool(ExprList input, BoolType ty) : input(std::move(input)), ty(ty) {}

  ColumnType typ() const override { return ColumnType::BOOL; }
  ExprList* children_mut() override { return &input; }
  std::optional<MatValue> eval(const ScalarExecState& state) const override;
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override;
};

}  // namespace engine
