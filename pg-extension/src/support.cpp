// What the planner asks before it offers the engine anything.

#include "exports.h"
#include "plan/aggregate/aggfun.hpp"
#include "src/comparator.hpp"
#include "src/sys/guard.hpp"
#include "src/transform/transform.hpp"
#include "src/types.hpp"

// Tries the transformation itself and drops the result, so the answer follows `ExprTransform`
// without a second list of what is supported.
bool custom_support_expr(Node* expression) {
  return engine::guarded([&] { return static_cast<bool>(engine::ExprTransform().expr(expression)); });
}

// An aggregate needs a function of the engine besides a successful transformation. `partial_type`
// may be null, and stays untouched if the answer is no.
bool custom_support_agg(Node* expression, Oid* partial_type) {
  return engine::guarded([&] {
    engine::Expr transformed = engine::ExprTransform().expr(expression);
    auto* call = dynamic_cast<const engine::ScalarAggref*>(transformed.get());
    auto function = call ? engine::make_aggfn(*call) : nullptr;
    if (function && partial_type) *partial_type = engine::partial_state_type(function->serialize_type());
    return function != nullptr;
  });
}

bool custom_support_key_comparator(Oid type, Oid collation) {
  return engine::guarded([&] { return engine::to_keycomparator(type, collation) != nullptr; });
}
