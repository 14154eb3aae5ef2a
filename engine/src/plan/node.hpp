#pragma once
// What plan nodes are written with.
//
//   struct Limit final : Node<Limit> { ... WIRE(Limit, ...)  Async<void> execute(PlanExecuteContext&) const override;
//   };
//
//   Input input = co_await start_child(ctx);
//   while (auto block = co_await next_block(ctx, input)) co_await send(ctx, work(*block));
//
// Nobody works on for a reader who has gone. Whatever waits here fails once the node's output is closed; the node's
// inputs go with its frame, so the nodes below learn it in turn. That is how a cancel, a rescan and a LIMIT end a run.

#include "task.hpp"

namespace engine {

template <class T>
using Node = wire::Tagged<T, PlanNode>;

/// The output of a child task. Dropping it ends the child's run.
using Input = Receiver<TaskOutput>;

struct ChildRun {
  size_t child = 0;
  std::optional<uint64_t> row_limit = {};
  size_t readers = 1;  // the child may run ahead by a channel's size for each
};

/// Runs a child task with the parameters of this run. A plan that was read from text may lack it: that is a fault.
Async<Input> start_child(PlanExecuteContext& ctx, ChildRun run = {});

/// The next block of the input, or none at its end and once the session is canceled. What failed below is thrown.
Async<std::optional<DataBlock>> next_block(PlanExecuteContext& ctx, Input& input,
                                           std::source_location where = std::source_location::current());

/// The next item as it is, for nodes that need a block's number or answer a cancel in another way.
Async<std::optional<TaskOutput>> next_output(PlanExecuteContext& ctx, Input& input);

/// What an item carries, if it is a block. What failed below is thrown.
DATABLOCK block_of(TaskOutput item);

/// Passes a block on. Fails if nobody wants it any more.
Async<void> send(PlanExecuteContext& ctx, DataBlock block, uint64_t number = 0);

/// For nodes that answer a cancel with an error, each with a text of its own. Their three spellings are fixed.
void fail_if_canceled(const PlanExecuteContext& ctx, std::string_view text,
                      std::source_location where = std::source_location::current());

/// Fails if nobody reads the node's output any more.
void check_reader(const PlanExecuteContext& ctx);
/// For long loops that neither receive nor send, once a block: checks the reader and lets queued coroutines run.
Async<void> give_way(const PlanExecuteContext& ctx);

}  // namespace engine
