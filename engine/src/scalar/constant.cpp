#include "scalar/constant.hpp"

#include "scalar/scalar_state.hpp"

namespace engine {

Constant::Constant(const std::optional<Value>& value, ColumnType type) : val(materialize(value)), typ_(type) {
  if (value && value->type != type && value->type != ColumnType::BINARY)
    fault("not implemented: create constant for value " + engine::debug_text(*value) + " with type " +
          std::string(name_of(type)));
}

Column Constant::vectorized_eval(const ScalarExecState& state, const Bitmap&) const {
  return repeated(typ_, value(), state.tuples());
}

}  // namespace engine
