#pragma once

#include "task.hpp"

namespace engine {

/// What the node keeps from one run of its task to the next; the first run finds a new `State`.
template <class State>
State& reusable_state(PlanExecuteContext& ctx) {
  if (!ctx.reusable_state) ctx.reusable_state = std::make_unique<State>();
  auto* state = dynamic_cast<State*>(ctx.reusable_state.get());
  if (!state) fault("the task keeps the state of another node");
  return *state;
}

}  // namespace engine
