/*
 * Binds a limit over one child; offset and limit are expressions, and one that the host doesn't
 * give stays unset.
 */
#include "plan/limit.hpp"
#include "src/bind/bind.hpp"

namespace engine {

Task bind_custom_limit(const CustomLimitState* state, TaskBuilder& task) {
  task.child(nth_child(state));
  Limit limit;
  if (state->offset) limit.offset = task.expression(state->offset);
  if (state->limit) limit.limit = task.expression(state->limit);
  limit.targetlist = task.targetlist(state->targetlist);
  return task.finish(std::move(limit));
}

}  // namespace engine
