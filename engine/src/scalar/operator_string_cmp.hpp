#pragma once

#include "scalar/comparison.hpp"
#include "scalar/function_register.hpp"
#include "scalar/scalar.hpp"

namespace engine {

/// A comparison of two texts of one of the host's types, which are all the same to us.
struct StringCmpOp {
  std::string name, signature;
  const Comparison& comparison;
};

/// Compares texts as a collation orders them. Trailing spaces count where they count for the collation.
struct StringCmp final : ScalarFamily<StringCmp, StringCmpOp> {
  ExprList input;
  ColumnType typ_ = ColumnType::BOOL;
  std::string collation;
  WIRE(StringCmp, input, typ_, collation)

  using ScalarFamily::ScalarFamily;

  ColumnType typ() const override { return typ_; }
  ExprList* children_mut() override { return &input; }
  std::optional<MatValue> eval(const ScalarExecState& state) const override;
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override;
};

void register_string_comparisons(wire::Registry<ScalarNode>& types);
void register_string_comparisons(FunctionMap& operators);

}  // namespace engine
