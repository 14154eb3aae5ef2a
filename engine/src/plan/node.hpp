#pragma once
// What plan nodes are written with.
//
//   struct Limit final : Node<Limit> { ... WIRE(Limit, ...)  Async<void> execute(PlanExecuteContext&) const override;
//   };
//
//   Input input = co_await start_child(ctx);
//   while (auto block = co_await next_block(ctx, input)) co_await send(ctx, work(*block));

#include "task.hpp"

namespace engine {

template <class T>
using Node = wire::Tagged<T, PlanNode>;

/// The output of a child task. Dropping it ends the child's run.
using Input = Receiver<TaskOutput>;

struct ChildRun {
  size_t child = 0;
  std::optional<uint64_t> row_limit = {};
};

/// Runs a child task with the parameters of this run.
Async<Input> start_child(PlanExecuteContext& ctx, ChildRun run = {});

/// The next block of the input, or none at its end and once the session is canceled. What failed below is thrown.
Async<std::optional<DataBlock>> next_block(PlanExecuteContext& ctx, Input& input,
                                           std::source_location where = std::source_location::current());

/// What an item carries, if it is a block. What failed below is thrown.
DATABLOCK block_of(TaskOutput item);

/// Passes a block on. Fails if nobody wants it any more.
Async<void> send(PlanExecuteContext& ctx, DataBlock block, uint64_t number = 0);

}  // namespace engine
