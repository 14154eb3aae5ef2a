/*
 * Runs a custom plan node as a task of the engine, and builds the paths and plans that lead to
 * such nodes. Beginning a node sets up its scan slot, children and cache, but the task starts only
 * when the first row is asked for. The task id in the node's state, 0 while there is none, tells
 * rescan, explain and end whether there is a task to deal with.
 */
#include "cshim/custom_node.h"

#include <initializer_list>

#include "cshim/node_task.h"
#include "cshim/target_list.h"

void begin_custom_node(CustomNodeState* node, EState* estate, int eflags) {
  const CustomScan* plan = reinterpret_cast<CustomScan*>(node->ss.ps.plan);
  TupleDesc row = ExecTypeFromTL(plan->custom_scan_tlist, false);
  ExecInitScanTupleSlot(estate, &node->ss, row);
  for (Plan* child : {outerPlan(plan), innerPlan(plan)})
    if (child) node->custom_ps = lappend(node->custom_ps, ExecInitNode(child, estate, eflags));
  init_cache(&node->cache, row->natts);
}

TupleTableSlot* custom_node_next(ScanState* scan) {
  CustomNodeState* node = custom_state(reinterpret_cast<CustomScanState*>(scan));
  if (node->taskid == 0) {
    node->taskid = spawn_task(node);
    reset_task_params(&scan->ps, node->taskid);
  }
  return cache_fetch_next(node->taskid, &node->cache, scan->ss_ScanTupleSlot);
}

void rescan_custom_node(CustomScanState* scan) {
  CustomNodeState* node = custom_state(scan);
  ExecScanReScan(&node->ss);
  // Without a task there is nothing to restart: the next fetch spawns one and sends it the
  // parameters of that moment.
  if (node->taskid == 0) return;
  reset_task_params(&node->ss.ps, node->taskid);
  task_exec(node->taskid);
  reset_cache(&node->cache);
}

void end_custom_node(CustomScanState* node) {
  ExecClearTuple(node->ss.ss_ScanTupleSlot);
  if (node->ss.ps.ps_ResultTupleSlot) ExecClearTuple(node->ss.ps.ps_ResultTupleSlot);
  ExecFreeExprContext(&node->ss.ps);
  if (uint64 taskid = custom_state(node)->taskid) stop_task(taskid, &node->ss.ps);
  ListCell* cell;
  foreach (cell, node->custom_ps) ExecEndNode(static_cast<PlanState*>(lfirst(cell)));
}

void explain_custom_node(CustomNodeState* node) {
  if (node->taskid == 0) return;
  stop_task(node->taskid, &node->ss.ps);
  // Otherwise end_custom_node would stop the same task a second time.
  node->taskid = 0;
}

CustomPath* make_custom_path(RelOptInfo* rel, const Path* model, Path* child, const CustomPathMethods* methods) {
  CustomPath* path = makeNode(CustomPath);
  path->path = *model;
  path->path.type = T_CustomPath;
  path->path.pathtype = T_CustomScan;
  path->path.parent = rel;
  path->path.parallel_aware = path->path.parallel_safe = false;
  path->path.parallel_workers = 0;
  path->custom_paths = list_make1(child);
  path->methods = methods;
  return path;
}

CustomScan* make_custom_plan_over(PlannerInfo* root, CustomPath* path, List* tlist, Plan* child,
                                  const CustomScanMethods* methods) {
  CustomScan* plan = makeNode(CustomScan);
  plan->scan.plan.targetlist = tlist ? tlist : build_path_tlist(root, &path->path);
  plan->scan.plan.lefttree = child;
  plan->flags = path->flags;
  // A copy, so that changes to one list leave the other alone. A plan that delivers no columns
  // still gets a dummy list, from which begin_custom_node makes the row type.
  plan->custom_scan_tlist =
      plan->scan.plan.targetlist ? copyObject(plan->scan.plan.targetlist) : build_dummy_path_tlist();
  plan->methods = methods;
  return plan;
}
