/*
 * Has the engine's runtime end a task and catches an exception of any type from that.
 */
#include "src/abandon.hpp"

#include "error.hpp"
#include "log.hpp"
#include "runtime.hpp"

using namespace engine;

void task_abandon(uint64_t taskid) {
  try {
    EngineRT::get_instance().task_end(taskid);
  } catch (...) {
    log_line(Level::Error, "a task left behind didn't stop: ", decorate_error(std::current_exception()));
  }
}
