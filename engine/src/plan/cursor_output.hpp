#pragma once
// The way from a cursor to the output of a scan.

#include "async/job.hpp"
#include "plan/node.hpp"

namespace engine {

/// How many blocks a cursor that scans by itself may be ahead of its node.
constexpr size_t cursor_channel_size = 10;
/// What a scan fails with once its session is canceled.
constexpr std::string_view scan_canceled = "task canceld";

/// What a scan makes of the rows that it reads. Both belong to the plan.
struct ScanOutput {
  const std::optional<Expr>& quals;
  const std::optional<ExprList>& targetlist;
};

/// Filters and projects a block, and sends it unless nothing is left of it.
Async<void> send_result(PlanExecuteContext& ctx, ScanOutput output, DataBlock block);

/// The same for all blocks that `reader` has a cursor send, in their order. A filter that can't keep up with the cursor
/// runs in up to `parallelism` jobs. If the scan fails, the reader is left to end by itself.
Async<void> send_results(PlanExecuteContext& ctx, ScanOutput output, uint64_t parallelism, Job<> reader, Input blocks,
                         std::source_location where = std::source_location::current());

}  // namespace engine
