#include "scalar/constant.hpp"

#include <cmath>

#include "scalar/scalar_state.hpp"

namespace engine {

Constant::Constant(const std::optional<Value>& value, ColumnType type) : val(materialize(value)), typ_(type) {
  if (value && value->type != type && value->type != ColumnType::BINARY)
    fault("not implemented: create constant for value " + engine::debug_text(*value) + " with type " +
          std::string(name_of(type)));
}

bool Constant::has_wire_form() const {
  if (val && val->type == ColumnType::FLOAT4) return std::isfinite(std::get<float>(val->payload));
  if (val && val->type == ColumnType::FLOAT8) return std::isfinite(std::get<double>(val->payload));
  return true;
}

Column Constant::vectorized_eval(const ScalarExecState& state, const Bitmap&) const {
  return repeated(typ_, value(), state.tuples());
}

}  // namespace engine
