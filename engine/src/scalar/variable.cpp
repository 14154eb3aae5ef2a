/*
 * Reads one column of the input, where attribute 1 is column 0 of the block that `varno` picks.
 */
#include "scalar/variable.hpp"

#include "scalar/scalar_state.hpp"

namespace engine {

// The outer side of a semi or anti join is a single row, so `vectorized_eval` repeats its value
// for each inner row.
bool Variable::is_constant(const ScalarExecState& state) const {
  return varno == VarKind::OuterVar && std::holds_alternative<SlotSemiAntiColumns>(state.input_slot);
}

std::optional<MatValue> Variable::eval(const ScalarExecState& state) const {
  if (varno != VarKind::OuterVar) no_tuple_interface();
  return materialize(state.outer_var(attrno - 1));
}

Column Variable::vectorized_eval(const ScalarExecState& state, const Bitmap&) const {
  size_t i = attrno - 1;
  switch (varno) {
    case VarKind::InnerVar:
      return state.inner_column(i);
    case VarKind::DirectVar:
      return state.column(i);
    case VarKind::OuterVar:
      break;
  }
  return is_constant(state) ? repeated(ty, state.outer_var(i), state.tuples()) : state.outer_column(i);
}

}  // namespace engine
