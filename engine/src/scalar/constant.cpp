/*
 * Checks a constant's value against its type, tells whether it can be shipped, and repeats it once
 * per tuple for column evaluation.
 */
#include "scalar/constant.hpp"

#include <cmath>

#include "scalar/scalar_state.hpp"
#include "typ/decimal.hpp"

namespace engine {

Constant::Constant(const std::optional<Value>& value, ColumnType type) : val(materialize(value)), typ_(type) {
  if (value && value->type != type && value->type != ColumnType::BINARY)
    fault("not implemented: create constant for value " + engine::debug_text(*value) + " with type " +
          std::string(name_of(type)));
}

bool Constant::has_wire_form() const {
  if (!val) return true;
  Value value = lend(*val);
  // A value for which as_float has no number counts as 0 here, and so as finite.
  return value != Value{ColumnType::DECIMAL, Decimal::nan().bytes()} && std::isfinite(as_float(value).value_or(0));
}

Column Constant::vectorized_eval(const ScalarExecState& state, const Bitmap&) const {
  return repeated(typ_, value(), state.tuples());
}

}  // namespace engine
