// A subquery in FROM: its rows filtered and projected for the query around it.

#include "host/executor/node_kind.hpp"

namespace host {
namespace {

// Passes the rows of a child plan through the shared scan loop, which filters and projects them.
// The child's own slot serves as the scan row, so nothing is copied and this node allocates no
// scan slot.
SubqueryScanState* subquery(PlanState* node) { return as<SubqueryScanState>(node); }

PlanState* init(Plan* plan, EState* estate, int eflags) {
  SubqueryScanState* state = makeNode(SubqueryScanState);
  init_plan_state(&state->ss.ps, plan, estate);
  state->subplan = ExecInitNode(as<SubqueryScan>(plan)->subplan, estate, eflags);
  // Needs the child initialised first, as the input shape comes from its target list.
  init_projection(&state->ss.ps, ExecTypeFromTL(state->subplan->plan->targetlist, false));
  return &state->ss.ps;
}

TupleTableSlot* next_row(ScanState* node) { return ExecProcNode(as<SubqueryScanState>(node)->subplan); }

TupleTableSlot* next(PlanState* node) { return ExecScan(&subquery(node)->ss, next_row, nullptr); }

void rescan(PlanState* node) {
  ExecScanReScan(&subquery(node)->ss);
  rescan_child(node, subquery(node)->subplan);
}

// No table was opened here, so only the child has to be ended.
void end(PlanState* node) { ExecEndNode(subquery(node)->subplan); }

}  // namespace

const NodeKind subquery_scan_kind = {init, next, rescan, end};

}  // namespace host
