#pragma once

#include "plan/node.hpp"

namespace engine {

/// Skips the first rows of its input and passes on the next ones.
struct Limit final : Node<Limit> {
  std::optional<Expr> offset, limit;
  std::optional<ExprList> targetlist;
  WIRE(Limit, offset, limit, targetlist)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
