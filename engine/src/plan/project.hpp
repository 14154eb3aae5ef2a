#pragma once

#include "plan/node.hpp"

namespace engine {

/// Filters its input and computes new columns from it.
struct Projection final : Node<Projection> {
  std::optional<Expr> quals;
  std::optional<ExprList> targetlist;
  WIRE(Projection, quals, targetlist)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
