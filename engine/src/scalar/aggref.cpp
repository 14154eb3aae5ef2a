#include "scalar/aggref.hpp"

#include "scalar/scalar_state.hpp"

namespace engine {

/// Where the call stands and how many rows are expected make no difference.
bool ScalarAggref::equal(const ScalarNode& other) const {
  auto* same = dynamic_cast<const ScalarAggref*>(&other);
  auto key = [](const ScalarAggref& a) {
    return std::tie(a.signature, a.aggno, a.split, a.typ_, a.distinct, a.input_collation, a.children_);
  };
  return same && key(*this) == key(*same);
}

std::optional<MatValue> ScalarAggref::eval(const ScalarExecState& state) const {
  return materialize(state.aggref(aggno));
}

Column ScalarAggref::vectorized_eval(const ScalarExecState& state, const Bitmap&) const {
  return state.aggref_column(aggno);
}

}  // namespace engine
