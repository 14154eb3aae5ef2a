/*
 * Carries a custom node through the executor's calls, from begin to end. The first fetch spawns
 * the task and sends its parameters; from then on rows pass through the cache into the scan slot.
 * A rescan replays the cache if it can and restarts the task if it can't. Explain and end both
 * stop the task, and a task id of 0 marks that none is left.
 */
#include "cshim/execution/callbacks.h"

#include <initializer_list>

#include "cshim/execution/node_task.h"
#include "cshim/lists.h"

void begin_custom_node(CustomNodeState* node, EState* estate, int eflags) {
  const CustomScan* plan = plan_of(node);
  TupleDesc row = ExecTypeFromTL(plan->custom_scan_tlist, false);
  ExecInitScanTupleSlot(estate, &node->ss, row);
  for (Plan* child : {outerPlan(plan), innerPlan(plan)})
    if (child) node->custom_ps = lappend(node->custom_ps, ExecInitNode(child, estate, eflags));
  // Lets the cache grow to work_mem instead of 1 MB before it drops rows, since the host has
  // announced rescans.
  node->cache.keeps = eflags & EXEC_FLAG_REWIND;
}

TupleTableSlot* custom_node_next(ScanState* scan) {
  CustomNodeState* node = custom_state(reinterpret_cast<CustomScanState*>(scan));
  if (node->taskid == 0) {
    node->taskid = spawn_task(node);
    reset_task_params(&scan->ps, node->taskid);
  }
  return cache_fetch_next(node->taskid, &node->cache, scan->ss_ScanTupleSlot, scan->ps.state->es_query_cxt);
}

void rescan_custom_node(CustomScanState* scan) {
  CustomNodeState* node = custom_state(scan);
  ExecScanReScan(&node->ss);
  if (node->taskid == 0) return;
  bool changed = reset_task_params(&node->ss.ps, node->taskid);
  // With the same parameters and no row dropped, the cached rows are handed out again, and the
  // task goes on to deliver those not yet fetched.
  if (!changed && rewind_cache(&node->cache)) return;
  task_exec(node->taskid);
  reset_cache(&node->cache);
}

void end_custom_node(CustomScanState* node) {
  ExecClearTuple(node->ss.ss_ScanTupleSlot);
  if (node->ss.ps.ps_ResultTupleSlot) ExecClearTuple(node->ss.ps.ps_ResultTupleSlot);
  ExecFreeExprContext(&node->ss.ps);
  if (uint64 taskid = custom_state(node)->taskid) stop_task(taskid, &node->ss.ps);
  for (PlanState* child : each<PlanState>(node->custom_ps)) ExecEndNode(child);
}

void explain_custom_node(CustomNodeState* node) {
  if (node->taskid == 0) return;
  stop_task(node->taskid, &node->ss.ps);
  node->taskid = 0;
}

void explain_parallelism(int parallelism, ExplainState* es) {
  if (es->format != EXPLAIN_FORMAT_TEXT || parallelism != 0)
    ExplainPropertyInteger("Parallelism", nullptr, parallelism, es);
}
