/*
 * Makes a task that computes the node's target list over the rows of its one child.
 */
#include "plan/project.hpp"
#include "src/bind/bind.hpp"

namespace engine {

Task bind_custom_project(const CustomProjectState* state, TaskBuilder& task) {
  task.child(nth_child(state));
  Projection projection;
  projection.targetlist = task.targetlist(state->targetlist);
  return task.finish(std::move(projection));
}

}  // namespace engine
