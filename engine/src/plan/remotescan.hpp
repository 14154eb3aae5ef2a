#pragma once

#include "plan/node.hpp"

namespace engine {

/// Runs an SQL statement on a storage node. It reads on a connection of its own, so it doesn't see what the session
/// has written and not yet committed.
struct RemoteScan final : Node<RemoteScan> {
  std::string database_url, query;
  ExprList query_params;  // one for each placeholder
  std::vector<ColumnType> result_type;
  std::optional<Expr> quals;
  std::optional<ExprList> targetlist;
  WIRE(RemoteScan, database_url, query, query_params, result_type, quals, targetlist)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
