#pragma once

#include "scalar/scalar.hpp"

namespace engine {

/// A value that comes with each execution of the plan: from the enclosing plan, or from the query's bind parameters.
struct Parameter final : ScalarType<Parameter> {
  bool external = false;
  uint32_t paramid = 0;
  ColumnType typ_ = ColumnType::BOOL;
  WIRE(Parameter, external, paramid, typ_)

  Parameter() = default;
  Parameter(bool external, uint32_t paramid, ColumnType type) : external(external), paramid(paramid), typ_(type) {}

  ColumnType typ() const override { return typ_; }
  bool is_constant(const ScalarExecState& state) const override;
  std::optional<MatValue> eval(const ScalarExecState& state) const override;
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override;
};

}  // namespace engine
