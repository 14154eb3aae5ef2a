#pragma once

#include "plan/node.hpp"
#include "plan/prune/prune.hpp"

namespace engine {

/// Passes on the rows of all its children, in no order. As many run at the same time as have `most_scans_at_once` scans
/// among them, those of appends further down included; the next one starts when one ends.
struct Append final : Node<Append> {
  std::optional<ExprList> tlist;
  std::optional<GlobalPartitionPruneState> prune_state;  // without it, every child runs
  WIRE(Append, tlist, prune_state)

  Async<void> execute(PlanExecuteContext& ctx) const override;
  bool can_execute_batch(const Task& task) const override;
  /// Each child joins the outer rows with its own rows alone. That adds up to the whole for an inner join only.
  Async<void> execute_batch(const NLJoinBatch& batch, PlanExecuteContext& ctx) const override;
};

}  // namespace engine
