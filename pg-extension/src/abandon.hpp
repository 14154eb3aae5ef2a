#pragma once

#include <cstdint>

/// Ends a task that its query has left behind. Unlike `task_end` it raises no ERROR: a failure goes to the log.
void task_abandon(uint64_t taskid);
