#include "plan/project.hpp"
#include "src/bind/bind.hpp"

namespace engine {

Task bind_custom_project(const CustomProjectState* state, bool) {
  TaskBuilder task(state, "project");
  task.child(only_child(state));
  auto projection = std::make_unique<Projection>();
  projection->targetlist = task.targetlist(state->targetlist);
  return std::move(task).finish(std::move(projection));
}

}  // namespace engine
