#pragma once

#include "scalar/function_register.hpp"
#include "scalar/scalar.hpp"

namespace engine {

/// A conversion of numbers. Integers keep their low bits, floats lose their fraction and stay within the integer's
/// range, NaN becomes 0. Decimals hold every number as it is, but infinity is an `Error`.
struct NumCastOp {
  std::string name, signature;
  ColumnType source, target;
  Column (*convert)(const Column& from, const Bitmap& mask);
};

struct NumCast final : ScalarFamily<NumCast, NumCastOp> {
  ExprList input;
  ColumnType typ_;
  WIRE(NumCast, input, typ_)

  explicit NumCast(const NumCastOp& op) : ScalarFamily(op), typ_(op.target) {}

  ColumnType typ() const override { return typ_; }
  ExprList* children_mut() override { return &input; }
  std::optional<MatValue> eval(const ScalarExecState& state) const override;
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override;
};

/// The expression as a value of another number type.
Expr cast_expr(Expr expr, ColumnType target);
/// Gives the two sides of a join condition one type: the narrower side is cast.
std::pair<Expr, Expr> cast_hashclause(Expr left, Expr right);

void register_num_casts(wire::Registry<ScalarNode>& types);
void register_num_casts(FunctionMap& casts);

}  // namespace engine
