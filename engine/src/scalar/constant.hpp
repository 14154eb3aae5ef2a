#pragma once

#include "scalar/scalar.hpp"

namespace engine {

/// One value, possibly null, with its type. Parameter values travel in this form too.
struct Constant final : ScalarType<Constant> {
  std::optional<MatValue> val;
  ColumnType typ_ = ColumnType::BOOL;
  WIRE(Constant, val, typ_)

  Constant() = default;
  /// The value must be of the type; bytes are taken for any type.
  Constant(const std::optional<Value>& value, ColumnType type);

  std::optional<Value> value() const { return lend(val); }
  /// Whether it can be shipped. JSON has no float that is infinite or NaN, and executors take no decimal that is NaN.
  bool has_wire_form() const;

  ColumnType typ() const override { return typ_; }
  bool is_constant(const ScalarExecState&) const override { return true; }
  std::optional<MatValue> eval(const ScalarExecState&) const override { return val; }
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override;
};

}  // namespace engine
