#pragma once

#include "plan/node.hpp"

namespace engine {

/// Sends each distinct row of keys once, when its input has ended. The output is the keys, not the input's columns.
struct Unique final : Node<Unique> {
  ExprList unique_clauses;
  std::vector<std::optional<std::string>> collations;  // one for each key
  uint64_t ndistinct = 0;                              // the planner's guess
  std::optional<Expr> quals;
  std::optional<ExprList> targetlist;
  WIRE(Unique, unique_clauses, collations, ndistinct, quals, targetlist)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
