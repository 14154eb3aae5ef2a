#pragma once
// What the planner's side asks of tasks besides the exported functions.

#include <cstdint>

/// Whether the task needs this one of the parameters that plans set.
bool task_reads_param(uint64_t taskid, int paramid);

/// Ends a task that its query has left behind. Unlike `task_end` it raises no ERROR: a failure goes to the log.
void task_abandon(uint64_t taskid);
