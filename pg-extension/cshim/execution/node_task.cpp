#include "cshim/execution/node_task.h"

#include "src/tasks.hpp"

struct LaunchedTask {
  ResourceOwner owner;
  uint64 taskid;
  LaunchedTask* next;
};

static LaunchedTask* launched_tasks;  // in the top context: they outlive their queries

/// Forgets the task that the link leads to.
static void unlink_task(LaunchedTask** link) {
  LaunchedTask* task = *link;
  *link = task->next;
  pfree(task);
}

/// Ends the tasks of a query that can't do it any more.
static void release_orphan_tasks(ResourceReleasePhase phase, bool, bool, void*) {
  if (phase != RESOURCE_RELEASE_AFTER_LOCKS) return;
  for (LaunchedTask** link = &launched_tasks; *link;) {
    if ((*link)->owner != CurrentResourceOwner) {
      link = &(*link)->next;
      continue;
    }
    uint64 taskid = (*link)->taskid;
    unlink_task(link);
    task_abandon(taskid);  // the transaction may be committed by now: no ERROR can take it back
  }
}

// ---- parameters ----

/// Adds the value under the id, as a constant of its type.
static void add_param(CustomParams* params, int id, Oid type, Datum value, bool isnull) {
  if (!OidIsValid(type)) return;
  HeapTuple tuple = SearchSysCache1(TYPEOID, ObjectIdGetDatum(type));
  if (!HeapTupleIsValid(tuple)) elog(ERROR, "cache lookup failed for type %u", type);
  Form_pg_type row = reinterpret_cast<Form_pg_type>(GETSTRUCT(tuple));
  params->paramids = lappend_int(params->paramids, id);
  params->paramvals = lappend(
      params->paramvals, makeConst(type, row->typtypmod, row->typcollation, row->typlen, value, isnull, row->typbyval));
  ReleaseSysCache(tuple);
}

static CustomParams extract_custom_param_values(PlanState* node, uint64 taskid) {
  CustomParams params = {};
  EState* estate = node->state;
  for (int id = -1; (id = bms_next_member(node->plan->allParam, id)) >= 0;) {
    ParamExecData* param = &estate->es_param_exec_vals[id];
    // An init plan that only the host reads runs when a row asks for it, which may be never.
    if (param->execPlan && !task_reads_param(taskid, id)) continue;
    if (param->execPlan) ExecSetParamPlan(static_cast<SubPlanState*>(param->execPlan), GetPerTupleExprContext(estate));
    add_param(&params, id, list_nth_oid(estate->es_plannedstmt->paramExecTypes, id), param->value, param->isnull);
  }
  return params;
}

static CustomParams extract_custom_extern_param_values(PlanState* node) {
  CustomParams params = {};
  ParamListInfo list = node->state->es_param_list_info;
  for (int id = 1; list && id <= list->numParams; id++) {
    ParamExternData workspace;
    const ParamExternData* param =
        list->paramFetch ? list->paramFetch(list, id, false, &workspace) : &list->params[id - 1];
    add_param(&params, id, param->ptype, param->value, param->isnull);
  }
  return params;
}

/// A nested loop sends new values for each of its outer rows: what was sent must not pile up.
static void free_params(CustomParams* params) {
  list_free(params->paramids);
  list_free_deep(params->paramvals);
}

bool reset_task_params(PlanState* node, uint64 taskid) {
  if (bms_is_empty(node->plan->allParam) && !node->state->es_param_list_info) return false;
  CustomParams params = extract_custom_param_values(node, taskid);
  bool changed = task_set_params(taskid, &params);
  free_params(&params);
  return changed;
}

// ---- the task ----

uint64 spawn_task(CustomScanState* node) {
  static bool registered = false;
  if (!registered) {
    RegisterResourceReleaseCallback(release_orphan_tasks, nullptr);
    registered = true;
  }
  // Recorded before it is there, so that no failure in between can lose it. No task has the id 0.
  auto* task = static_cast<LaunchedTask*>(MemoryContextAlloc(TopMemoryContext, sizeof(LaunchedTask)));
  *task = {CurrentResourceOwner, 0, launched_tasks};
  launched_tasks = task;

  task->taskid = bind_and_spawn_task(node);
  CustomParams params = extract_custom_extern_param_values(&node->ss.ps);
  task_set_extern_params(task->taskid, &params);
  free_params(&params);
  return task->taskid;
}

void stop_task(uint64 taskid, PlanState* node) {
  task_end(taskid, node);
  LaunchedTask** link = &launched_tasks;
  while (*link && (*link)->taskid != taskid) link = &(*link)->next;
  if (*link) unlink_task(link);
  CHECK_FOR_INTERRUPTS();  // one that came while we waited is meant for this statement, not for the next
}
