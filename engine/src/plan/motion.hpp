#pragma once

#include "plan/node.hpp"

namespace engine {

/// Has a remote executor run a task, and passes on the blocks that it sends. The task is shipped by the first run;
/// later runs send only their parameters.
struct Motion final : Node<Motion> {
  std::string target_url;  // of the executor: "http://host:port"
  std::optional<ExprList> target_list;
  std::shared_ptr<const Task> task;
  WIRE(Motion, target_url, target_list, task)

  Async<void> execute(PlanExecuteContext& ctx) const override;
  /// Stops the remote task, and adds its counters to the session if they are wanted.
  Async<void> stop(std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session,
                   ReusableSlot& state) const override;
};

}  // namespace engine
