/*
 * Moves blocks between a node, its children and its reader. A child writes into a channel whose
 * receiving end start_child hands to the node; next_block draws from it through next_output and
 * block_of, and send passes results up. Failures below travel as items and become exceptions only
 * in block_of. A closed output surfaces as an exception, whereas next_block makes a canceled
 * session look like the end of the input.
 */
#include "plan/node.hpp"

#include "log.hpp"

namespace engine {

Async<Input> start_child(PlanExecuteContext& ctx, ChildRun run) {
  if (run.child >= ctx.children.size()) fault("the task " + ctx.task.text() + " lacks a child");
  // With 3 readers and a channel size of 4, the child has room for 12 items.
  Channel<TaskOutput> output(run.readers * ctx.config->channel_size);
  co_await Task::exec(ctx.children[run.child], TaskArg(std::move(output.sender), ctx.params, run.row_limit));
  co_return std::move(output.receiver);
}

static bool notice_cancel(const PlanExecuteContext& ctx, std::source_location where) {
  if (!ctx.session->canceled()) return false;
  log_line({Level::Info, where}, "Session is marked canceled, break loop..");
  return true;
}

void fail_if_canceled(const PlanExecuteContext& ctx, std::string_view text, std::source_location where) {
  if (notice_cancel(ctx, where)) throw Error::internal(std::string(text));
}

Async<std::optional<DataBlock>> next_block(PlanExecuteContext& ctx, Input& input, std::source_location where) {
  std::optional<TaskOutput> item = co_await next_output(ctx, input);
  // Cancel is tested after the wait, so an item that arrives in a canceled session is dropped,
  // even one that carries an error.
  if (!item || notice_cancel(ctx, where)) co_return std::nullopt;
  co_return block_of(std::move(*item)).block;
}

Async<std::optional<TaskOutput>> next_output(PlanExecuteContext& ctx, Input& input) {
  std::optional<TaskOutput> item = co_await input.next(ctx.output.on_close());
  // Keeps a wait broken off by the closing of the output from passing for the end of the input.
  check_reader(ctx);
  co_return item;
}

DATABLOCK block_of(TaskOutput item) {
  if (auto* error = std::get_if<ERR>(&item)) throw std::move(error->error);
  if (auto* panic = std::get_if<PANIC>(&item)) throw Error::panic(std::move(panic->text));
  return std::get<DATABLOCK>(std::move(item));
}

Async<void> send(PlanExecuteContext& ctx, DataBlock block, uint64_t number) {
  // Must come before the move below, which gives the block away.
  if (ctx.instrumentation) ctx.instrumentation->trace_send(block);
  bool sent = co_await ctx.output.send(DATABLOCK(number, std::move(block)));
  if (!sent) throw channel_closed();
}

void check_reader(const PlanExecuteContext& ctx) {
  if (ctx.output.closed()) throw channel_closed();
}

Async<void> give_way(const PlanExecuteContext& ctx) {
  hurry();  // the reader of the last block may count on this thread
  co_await GiveWay();
  check_reader(ctx);
}

}  // namespace engine
