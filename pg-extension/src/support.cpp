// What the planner asks before it offers the engine anything.

#include "exports.h"
#include "src/sys/guard.hpp"
#include "src/transform/transform.hpp"

bool custom_support_expr(Node* expression) {
  return engine::guarded([&] { return static_cast<bool>(engine::ExprTransform().expr(expression)); });
}

/// The engine has no aggregation yet, and so no aggregate.
bool custom_support_agg(Node*, Oid*) { return false; }
