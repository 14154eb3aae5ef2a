#pragma once

#include "plan/prune/prune.hpp"
#include "src/bind/bind.hpp"

namespace engine {

/// What the host knows about pruning an append while it runs, as the engine's records. None if the engine can't follow
/// all of it: every child then runs, which is slower and as right.
std::optional<GlobalPartitionPruneState> bind_pruning(const ::PartitionPruneState& pruning, TaskBuilder& task);

}  // namespace engine
