#pragma once
// The engine task of a custom node, from the first row that the host asks for to the end of the query.

#include "exports.h"

/// Starts a task for the node and everything below it. If the query fails before it ends the task, the release of
/// its resource owner does.
uint64 spawn_task(CustomScanState* node);
/// Sends the current values of the parameters that the node depends on. False if they are those of the last run.
bool reset_task_params(PlanState* node, uint64 taskid);
void stop_task(uint64 taskid, PlanState* node);
