/*
 * Runs an index scan as a plan node, either alone or as the inner side of a batched nested loop.
 * Alone, it seeks once and then fetches blocks itself or lets a worker feed them through a
 * channel; the quals and the target list go along with the sending in both cases. For a batch, it
 * bundles the reader, the outer rows and the result collector into a Lookups and passes that to
 * one of two join routines.
 */
#include "plan/cursor_output.hpp"
#include "plan/evaluate.hpp"
#include "plan/indexscan/batch.hpp"

namespace engine {

/// Holds the reader for as long as its cursor scans.
static Async<void> read_ranges(std::shared_ptr<IndexReader> reader, uint64_t parallelism, Sender<TaskOutput> output) {
  co_await reader->scan(parallelism, std::move(output));
}

Async<void> IndexScan::execute(PlanExecuteContext& ctx) const {
  std::shared_ptr<IndexReader> reader = co_await IndexReader::open(*this, ctx);
  reader->seek(scalar_state(ctx));
  if (parallelism == 0) {
    while (reader->fetch() > 0) {
      fail_if_canceled(ctx, scan_canceled);
      co_await send_result(ctx, {quals, targetlist}, reader->take_block());
    }
  } else {
    Channel<TaskOutput> blocks(cursor_channel_size);
    // The reader is shared with the worker, while the sender moves into it, so this function keeps
    // no sender of its own.
    Job worker(read_ranges(reader, parallelism, std::move(blocks.sender)));
    co_await send_results(ctx, {quals, targetlist}, parallelism, std::move(worker), std::move(blocks.receiver));
  }
  // Parking takes the cursor away from the reader, so it has to wait until the worker's results
  // are through. An exception before this point skips it.
  reader->park(ctx);
}

/// The columns that the scan puts out.
static std::vector<ColumnType> result_types(const IndexScan& scan) {
  std::vector<ColumnType> types;
  if (scan.targetlist)
    for (const Expr& target : *scan.targetlist) types.push_back(target->typ());
  else
    for (const auto& [name, type] : scan.read_fields) types.push_back(type);
  return types;
}

Async<void> IndexScan::execute_batch(const NLJoinBatch& batch, PlanExecuteContext& ctx) const {
  const Nestloop& join = *batch.join;
  NestValues nest_values(ctx, join, batch.outer);
  NlJoinResultTool results(ctx, join, result_types(*this));
  std::unique_ptr<IndexReader> reader = co_await IndexReader::open(*this, ctx);

  Lookups lookups{ctx, *this, join, batch.outer, nest_values, *reader, results};
  // Inner and left joins take the first branch, semi and anti joins the second.
  if (has_inner_columns(join.jointype))
    co_await execute_batch_normal_join(lookups);
  else
    co_await execute_batch_anti_semi(lookups);
  co_await results.flush();
  reader->park(ctx);
}

DataBlock batch_project(const IndexScan& scan, DataBlock block, TaskParams params, OuterIndex* outer_index) {
  ScalarExecState state{SlotColumns{block}, &params.exec_params, params.extern_params};
  if (scan.quals) {
    Column passed = evaluate_quals(*scan.quals, state);
    block.shrink_unordered(passed);
    // Parameters that are columns hold one value per row of the block, so they and the outer index
    // are filtered by the same mask. Otherwise the target list below would pair rows with the
    // values of other rows. Parameters with a single value stay as they are.
    for (std::optional<ParamVal>& param : params.exec_params)
      if (auto* column = param ? std::get_if<Column>(&*param) : nullptr) column->shrink(passed);
    if (outer_index) shrink(*outer_index, passed);
  }
  return scan.targetlist ? DataBlock::from_columns(evaluate(*scan.targetlist, state)) : std::move(block);
}

}  // namespace engine
