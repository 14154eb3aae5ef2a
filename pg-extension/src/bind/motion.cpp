/*
 * Makes a task for a plan that runs in the executor next to a shard. The plan is carried inside
 * the node, together with a URL made of the source's host and that executor's port.
 */
#include "plan/motion.hpp"
#include "src/bind/bind.hpp"
#include "src/sys/setjump.hpp"
#include "src/types.hpp"
#include "storage/executor_port.hpp"

namespace engine {

/// A cancel is for the host to report.
static void fail_if_interrupted() {
  host_call([] { CHECK_FOR_INTERRUPTS(); });
}

Task bind_custom_motion(const CustomMotionState* state, TaskBuilder& task) {
  ExecutorPort port(make_string(state->source.url));
  Motion motion;
  motion.task = task.shipped(nth_child(state), state->source);
  // Has to follow shipped, which sets the columns to those of the plan below.
  motion.target_list = task.targetlist(state->target_list);
  motion.target_url = "http://" + make_string(state->source.host) + ":" + std::to_string(port.get(fail_if_interrupted));
  return task.finish(std::move(motion));
}

}  // namespace engine
