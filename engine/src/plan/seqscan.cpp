/*
 * Scans a table through a cursor that is kept from one run of the task to the next. A reader job
 * fills a channel from the cursor while send_results drains it into the node's output.
 */
#include "plan/seqscan.hpp"

#include "plan/cursor_output.hpp"
#include "plan/reusable_state.hpp"

namespace engine {

namespace {

struct SeqScanReusableState : PlanResuableState {
  std::shared_ptr<SeqScanCursor> cursor;  // absent during a run, and after one that failed
};

/// Holds the cursor for as long as it scans.
Async<void> read_table(std::shared_ptr<SeqScanCursor> cursor, uint64_t parallelism, Sender<TaskOutput> output) {
  co_await cursor->scan(parallelism, std::move(output));
}

}  // namespace

Async<void> SeqScan::execute(PlanExecuteContext& ctx) const {
  auto& parked = reusable_state<SeqScanReusableState>(ctx).cursor;
  // Taking the cursor out first means that an exception further down leaves nothing parked, and
  // the next run opens a new one.
  std::shared_ptr<SeqScanCursor> cursor = std::move(parked);
  if (!cursor) {
    if (!SEQSCAN_CURSOR_OPEN) fault("only a remote executor can scan a table");
    cursor = co_await SEQSCAN_CURSOR_OPEN(ctx.session, schema, table, snapshot_donor);
    cursor->set_read_fields(read_fields);
  }
  Channel<TaskOutput> blocks(cursor_channel_size);
  // The job gets a copy of the pointer, since the cursor is still needed for parking below.
  Job reader(read_table(cursor, parallelism, std::move(blocks.sender)));
  co_await send_results(ctx, {quals, targetlist}, parallelism, std::move(reader), std::move(blocks.receiver));
  parked = std::move(cursor);
}

}  // namespace engine
