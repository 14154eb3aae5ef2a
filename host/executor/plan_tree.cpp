// The plan tree at work: starting, asking for rows, starting over, ending; and measuring all that.

#include <time.h>

#include "host/executor/node_kind.hpp"

namespace host {
namespace {

// Looked up by the plan's type tag at the start, at each rescan and at the end; the state itself
// keeps only the `next` function.
const NodeKind& kind_of(const Plan* plan) {
  switch (plan->type) {
    case T_Result:
      return result_kind;
    case T_Append:
      return append_kind;
    case T_NestLoop:
      return nestloop_kind;
    case T_Agg:
      return aggregate_kind;
    case T_Sort:
      return sort_kind;
    case T_Unique:
      return unique_kind;
    case T_Limit:
      return limit_kind;
    case T_SeqScan:
      return seqscan_kind;
    case T_SubqueryScan:
      return subquery_scan_kind;
    case T_RemotePlan:
      return remote_kind;
    case T_CustomScan:
      return custom_kind;
    default:
      elog(ERROR, "unrecognized node type: %d", plan->type);
  }
}

double now() {
  timespec time;
  // A monotonic clock doesn't jump when the system's time is set. Its start is arbitrary, so only
  // differences mean anything.
  clock_gettime(CLOCK_MONOTONIC, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

// Stands in for the node's own function when the statement is measured. The time includes that of
// the children, since they run within the call.
TupleTableSlot* measured_next(PlanState* node) {
  Instrumentation* instrument = node->instrument;
  double start = now();
  TupleTableSlot* row = node->ExecProcNodeReal(node);
  instrument->counter += now() - start;
  // The first call of a loop fixes the startup time, even if it returned no row.
  if (!instrument->running) {
    instrument->running = true;
    instrument->firsttuple = instrument->counter;
  }
  if (!TupIsNull(row)) instrument->tuplecount += 1;
  return row;
}

/// Marks those of the changed parameters that the node depends on.
void mark_changed_parameters(PlanState* node, const Bitmapset* changed) {
  // Parameters the node doesn't depend on are left out, so a child without relevant changes keeps
  // an empty `chgParam`.
  Bitmapset* relevant = bms_intersect(node->plan->allParam, changed);
  node->chgParam = bms_add_members(node->chgParam, relevant);
  bms_free(relevant);
}

/// The parameters that a sub-plan sets are pending until somebody asks for one.
void set_pending(SubPlanState* node) {
  // `parameter` in interpreter.cpp sees the mark and has the sub-plan run, so one whose value is
  // never asked for never runs.
  for (int param : each<int>(node->subplan->setParam)) node->parent->state->es_param_exec_vals[param].execPlan = node;
}

}  // namespace

void end_measured_loop(Instrumentation* instrument) {
  // A loop that was never asked for a row doesn't count. After loops of 3 and 5 rows `ntuples` is
  // 8 and `nloops` is 2.
  if (!instrument->running) return;
  instrument->startup += instrument->firsttuple;
  instrument->total += instrument->counter;
  instrument->ntuples += instrument->tuplecount;
  instrument->nloops += 1;
  instrument->running = false;
  instrument->counter = instrument->firsttuple = instrument->tuplecount = 0;
}

void rescan_child(PlanState* parent, PlanState* child) {
  // Relies on the parent's `chgParam` still being set, which is why `ExecReScan` clears it only
  // after the node's own rescan.
  if (parent->chgParam) mark_changed_parameters(child, parent->chgParam);
  // With changed parameters the child starts over when it is next asked for a row.
  if (!child->chgParam) ExecReScan(child);
}

void end_children(PlanState* node) {
  ExecEndNode(node->lefttree);
  ExecEndNode(node->righttree);
}

EState* start_execution(PlannedStmt* statement, ParamListInfo parameters, bool measured, int eflags, PlanState** top) {
  EState* estate = makeNode(EState);
  estate->es_range_table = statement->rtable;
  estate->es_plannedstmt = statement;
  // The caller's current memory context becomes the query's, so it has to last until the execution
  // ends.
  estate->es_query_cxt = CurrentMemoryContext;
  estate->es_param_list_info = parameters;
  estate->es_param_exec_vals = allocate<ParamExecData>(list_length(statement->paramExecTypes));
  estate->es_instrument = measured;
  // Sub-plans come before the main tree and in the order of their numbers, because `ExecInitNode`
  // looks up the states of init plans in this list.
  for (Plan* subplan : each<Plan>(statement->subplans))
    estate->es_subplanstates = lappend(estate->es_subplanstates, ExecInitNode(subplan, estate, eflags));
  *top = ExecInitNode(statement->planTree, estate, eflags);
  return estate;
}

void end_execution(EState* estate, PlanState* top) {
  ExecEndNode(top);
  for (PlanState* subplan : each<PlanState>(estate->es_subplanstates)) ExecEndNode(subplan);
}

}  // namespace host

using namespace host;

PlanState* ExecInitNode(Plan* node, EState* estate, int eflags) {
  // Lets nodes start their children without asking whether there are any.
  if (!node) return nullptr;
  const NodeKind& kind = kind_of(node);
  PlanState* state = kind.init(node, estate, eflags);
  // `ExecProcNode` is what parents call and may be replaced below; `ExecProcNodeReal` stays the
  // node's own function, which `measured_next` calls.
  state->ExecProcNode = state->ExecProcNodeReal = kind.next;
  for (SubPlan* init : each<SubPlan>(node->initPlan)) {
    SubPlanState* subplan = makeNode(SubPlanState);
    subplan->subplan = init;
    // Plan numbers start at 1, list positions at 0.
    subplan->planstate = list_nth_node(PlanState, estate->es_subplanstates, init->plan_id - 1);
    subplan->parent = state;
    state->initPlan = lappend(state->initPlan, subplan);
    set_pending(subplan);
  }
  if (estate->es_instrument) {
    state->instrument = allocate<Instrumentation>();
    state->ExecProcNode = measured_next;
  }
  return state;
}

void ExecEndNode(PlanState* node) {
  if (node) kind_of(node->plan).end(node);
}

void ExecReScan(PlanState* node) {
  // Closes the loop that ends here, before new calls add to its counters.
  if (node->instrument) end_measured_loop(node->instrument);
  if (node->chgParam) {
    for (SubPlanState* subplan : each<SubPlanState>(node->initPlan)) {
      // An init plan untouched by the change keeps its value. One that depends on it is marked and
      // made pending again.
      if (!bms_overlap(subplan->planstate->plan->extParam, node->chgParam)) continue;
      mark_changed_parameters(subplan->planstate, node->chgParam);
      set_pending(subplan);
      // What the init plan sets has now changed as well. This must be added before the children
      // are marked below, or they would keep rows computed from the old value.
      for (int id : each<int>(subplan->subplan->setParam)) node->chgParam = bms_add_member(node->chgParam, id);
    }
    if (node->lefttree) mark_changed_parameters(node->lefttree, node->chgParam);
    if (node->righttree) mark_changed_parameters(node->righttree, node->chgParam);
  }
  if (node->ps_ExprContext) ResetExprContext(node->ps_ExprContext);
  kind_of(node->plan).rescan(node);
  bms_free(node->chgParam);
  node->chgParam = nullptr;
}
