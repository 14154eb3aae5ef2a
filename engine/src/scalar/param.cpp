/*
 * Fetches a parameter's value from the execution state while the plan runs. `external` picks the
 * list, and what stands in it decides how it is read: a constant answers `eval` and is repeated
 * for a batch, while a column answers a batch as it is and makes `eval` fail.
 */
#include "scalar/param.hpp"

#include "scalar/scalar_state.hpp"

namespace engine {

static const ParamVal& look_up(const Parameter& parameter, const ScalarExecState& state) {
  uint32_t id = parameter.paramid;
  const ParamVal* value = parameter.external ? state.extern_param(id) : state.param(id);
  if (!value) throw Error::internal("Param(" + std::to_string(id) + ") is empty ");
  return *value;
}

// Without a list the answer is false, whereas the state's lookup would throw; an id past the
// list's end still faults.
bool Parameter::is_constant(const ScalarExecState& state) const {
  const ParamList* list = external ? state.extern_params.get() : state.params;
  if (!list) return false;
  const ParamVal* value = external ? state.extern_param(paramid) : state.param(paramid);
  return value && std::holds_alternative<Constant>(*value);
}

std::optional<MatValue> Parameter::eval(const ScalarExecState& state) const {
  const ParamVal& value = look_up(*this, state);
  if (auto* constant = std::get_if<Constant>(&value)) return constant->val;
  throw Error::internal("Param (" + std::to_string(paramid) +
                        ") was expected to be a constant, but a column was obtained.");
}

Column Parameter::vectorized_eval(const ScalarExecState& state, const Bitmap&) const {
  const ParamVal& value = look_up(*this, state);
  if (auto* column = std::get_if<Column>(&value)) return *column;
  return repeated(typ_, std::get<Constant>(value).value(), state.tuples());
}

}  // namespace engine
