#pragma once
// Leaving out the partitions that can't have a row.

#include "host/catalog/tables.hpp"
#include "host/executor.h"

namespace host {

/// The positions of the partitions that the steps leave; all of them without steps. Constants need no context.
Bitmapset* run_pruning_steps(const Partitions& partitions, List* steps, ExprContext* context);

/// The children of the append that the caller's parameters leave, by their positions.
Bitmapset* initial_subplans(const Append* plan, ExprContext* context);
/// The records for pruning among those children while the append runs; null for a plan without any.
PartitionPruneState* make_prune_state(const Append* plan, const Bitmapset* started);

}  // namespace host
