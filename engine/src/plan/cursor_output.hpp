#pragma once
// The way from a cursor to the output of a scan.

#include "async/job.hpp"
#include "plan/node.hpp"

namespace engine {

/// How many blocks a cursor that scans by itself may be ahead of its node.
constexpr size_t cursor_channel_size = 10;
/// What a scan fails with once its session is canceled.
constexpr std::string_view scan_canceled = "task canceld";

/// Filters and projects a block, and sends it unless nothing is left of it.
Async<void> send_result(PlanExecuteContext& ctx, const std::optional<Expr>& quals,
                        const std::optional<ExprList>& targetlist, DataBlock block);

/// The same for all blocks that `reader` has a cursor send. If the scan fails, the reader is left to end by itself.
Async<void> send_results(PlanExecuteContext& ctx, const std::optional<Expr>& quals,
                         const std::optional<ExprList>& targetlist, Job<> reader, Input blocks,
                         std::source_location where = std::source_location::current());

}  // namespace engine
