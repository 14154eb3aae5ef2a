// The rows of several nodes, one node after the other.

#include "host/executor/node_kind.hpp"

namespace host {
namespace {

AppendState* append(PlanState* node) { return reinterpret_cast<AppendState*>(node); }

PlanState* init(Plan* plan, EState* estate, int eflags) {
  AppendState* state = makeNode(AppendState);
  init_plan_state(&state->ps, plan, estate);
  List* plans = reinterpret_cast<Append*>(plan)->appendplans;
  state->appendplans = static_cast<PlanState**>(palloc(list_length(plans) * sizeof(PlanState*)));
  ListCell* cell;
  foreach (cell, plans) {
    state->appendplans[state->as_nplans++] = ExecInitNode(lfirst_node(Plan, cell), estate, eflags);
  }
  return &state->ps;
}

TupleTableSlot* next(PlanState* node) {
  AppendState* state = append(node);
  for (; state->as_whichplan < state->as_nplans; state->as_whichplan++) {
    CHECK_FOR_INTERRUPTS();
    TupleTableSlot* row = ExecProcNode(state->appendplans[state->as_whichplan]);
    if (!TupIsNull(row)) return row;
  }
  return nullptr;
}

void rescan(PlanState* node) {
  append(node)->as_whichplan = 0;
  for (int i = 0; i < append(node)->as_nplans; i++) rescan_child(node, append(node)->appendplans[i]);
}

void end(PlanState* node) {
  for (int i = 0; i < append(node)->as_nplans; i++) ExecEndNode(append(node)->appendplans[i]);
}

}  // namespace

const NodeKind append_kind = {init, next, rescan, end};

}  // namespace host
