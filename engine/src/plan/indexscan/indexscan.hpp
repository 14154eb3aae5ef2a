#pragma once

#include "plan/indexscan/indexkey.hpp"
#include "plan/node.hpp"

namespace engine {

struct IndexInfo {
  std::string schema, table, name;
  std::vector<std::string> columns;  // of the key
  WIRE(IndexInfo, schema, table, name, columns)
};

/// Reads ranges of an index through a cursor of the remote executor. As the inner side of a batched nested loop it
/// does the whole join for a block of outer rows.
struct IndexScan final : Node<IndexScan> {
  IndexInfo index;
  std::optional<ScanKeys> scankeys;  // without them, the whole index is read
  bool index_only = false;
  uint64_t parallelism = 0;   // of the cursor's own scan and the filter; with 0 the node fetches the rows itself
  ReadFields read_fields;     // the input of the quals and the target list
  std::optional<Expr> quals;  // all conditions, those of the keys too
  std::optional<ExprList> targetlist;
  uint32_t snapshot_donor = 0;
  WIRE(IndexScan, index, scankeys, index_only, parallelism, read_fields, quals, targetlist, snapshot_donor)

  Async<void> execute(PlanExecuteContext& ctx) const override;
  bool can_execute_batch(const Task&) const override { return parallelism == 0; }
  Async<void> execute_batch(const NLJoinBatch& batch, PlanExecuteContext& ctx) const override;
};

}  // namespace engine
