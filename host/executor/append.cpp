// The rows of several nodes, one node after the other. Partitions are left out only at the start: the records for
// doing so at every rescan are kept for extensions, and this node stays what those are checked against.

#include "host/executor/node_kind.hpp"
#include "host/executor/pruning.hpp"

namespace host {
namespace {

AppendState* append(PlanState* node) { return as<AppendState>(node); }

PlanState* init(Plan* plan, EState* estate, int eflags) {
  AppendState* state = makeNode(AppendState);
  init_plan_state(&state->ps, plan, estate);
  List* plans = as<Append>(plan)->appendplans;
  Bitmapset* started = initial_subplans(as<Append>(plan), state->ps.ps_ExprContext);
  if (bms_is_empty(started)) started = bms_make_singleton(0);
  state->appendplans = allocate<PlanState*>(list_length(plans));
  for (int child : members(started))
    state->appendplans[state->as_nplans++] = ExecInitNode(list_nth_node(Plan, plans, child), estate, eflags);
  state->as_prune_state = make_prune_state(as<Append>(plan), started);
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
