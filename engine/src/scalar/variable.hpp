#pragma once

#include "scalar/scalar.hpp"

namespace engine {

/// Which block of the input a column is in: the inner or outer one of a join, or the only one.
enum class VarKind : uint8_t { InnerVar, OuterVar, DirectVar };
WIRE_NAMES(VarKind, "InnerVar", "OuterVar", "DirectVar")

/// A column of the input.
struct Variable final : ScalarType<Variable> {
  ColumnType ty = ColumnType::BOOL;
  VarKind varno = VarKind::DirectVar;
  uint64_t attrno = 0;  // counted from 1
  WIRE(Variable, ty, varno, attrno)

  Variable() = default;
  Variable(ColumnType ty, VarKind varno, uint64_t attrno) : ty(ty), varno(varno), attrno(attrno) {}

  ColumnType typ() const override { return ty; }
  bool is_constant(const ScalarExecState& state) const override;
  std::optional<MatValue> eval(const ScalarExecState& state) const override;
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override;
};

}  // namespace engine
