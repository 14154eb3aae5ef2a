// One row out of nothing, or the rows of another node; none at all when a condition that is the same for every row
// fails.

#include "host/executor/node_kind.hpp"

namespace host {
namespace {

// Delivers a single projected row when there is no child, or else the child's rows that pass the
// filter. The first call of each scan tests the constant condition, and if it fails the scan ends
// without asking the child for a row.
ResultState* result(PlanState* node) { return as<ResultState>(node); }

PlanState* init(Plan* plan, EState* estate, int eflags) {
  ResultState* state = makeNode(ResultState);
  init_plan_state(&state->ps, plan, estate);
  state->ps.lefttree = ExecInitNode(plan->lefttree, estate, eflags);
  // Without a child there are no input columns to project from.
  init_projection(&state->ps, plan->lefttree ? ExecTypeFromTL(plan->lefttree->targetlist, false) : nullptr);
  List* conditions = as<List>(as<Result>(plan)->resconstantqual);
  state->resconstantqual = ExecInitQual(conditions, &state->ps);
  state->rs_checkqual = true;
  return &state->ps;
}

TupleTableSlot* next(PlanState* node) {
  ResultState* state = result(node);
  ExprContext* context = node->ps_ExprContext;
  CHECK_FOR_INTERRUPTS();
  if (state->rs_checkqual) {
    state->rs_checkqual = false;
    state->rs_done = !ExecQual(state->resconstantqual, context);
  }
  while (!state->rs_done) {
    ResetExprContext(context);
    if (!node->lefttree) {
      // Set before the only row goes out, so the next call skips the loop and returns null.
      state->rs_done = true;
      return project(node, nullptr);
    }
    TupleTableSlot* row = ExecProcNode(node->lefttree);
    if (TupIsNull(row)) break;
    context->ecxt_outertuple = row;
    if (ExecQual(node->qual, context)) return project(node, row);
  }
  return nullptr;
}

void rescan(PlanState* node) {
  result(node)->rs_done = false;
  // Parameters may have changed since the last scan, so the old verdict can't be kept.
  result(node)->rs_checkqual = true;
  if (node->lefttree) rescan_child(node, node->lefttree);
}

}  // namespace

const NodeKind result_kind = {init, next, rescan, end_children};

}  // namespace host
