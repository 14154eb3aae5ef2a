#pragma once
// The workers of a sort in files. They send no rows: what they make stays in the files.

#include <atomic>

#include "plan/node.hpp"
#include "plan/sort/state.hpp"

namespace engine {

/// A sort worker: makes one run of the blocks that it is dealt.
struct LocalSort final : Node<LocalSort> {
  uint64_t part_id = 0;
  wire::Runtime<std::shared_ptr<SortState>> state;
  WIRE(LocalSort, part_id, state)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

/// A merge worker: merges the next partition of a phase until none is left.
struct GlobalSort final : Node<GlobalSort> {
  uint64_t id = 0;
  wire::Runtime<std::shared_ptr<const MergeState>> state;
  wire::Runtime<std::shared_ptr<const std::vector<MergePartition>>> partitions;
  wire::Runtime<std::shared_ptr<std::atomic<size_t>>> next;
  wire::Runtime<std::shared_ptr<MergeResult>> result;
  WIRE(GlobalSort, id, state, partitions, next, result)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
