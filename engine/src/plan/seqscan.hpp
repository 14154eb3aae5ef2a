#pragma once

#include "plan/cursor.hpp"
#include "plan/node.hpp"

namespace engine {

/// Reads a whole table through a cursor of the remote executor.
struct SeqScan final : Node<SeqScan> {
  std::string schema, table;
  uint64_t parallelism = 0;  // of the cursor, and of the filter
  ReadFields read_fields;    // the input of the quals and the target list
  std::optional<Expr> quals;
  std::optional<ExprList> targetlist;
  uint32_t snapshot_donor = 0;
  WIRE(SeqScan, schema, table, parallelism, read_fields, quals, targetlist, snapshot_donor)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
