// What the states of all plan nodes have in common.

#include "host/executor/node_kind.hpp"

ExprContext* CreateExprContext(EState* estate) {
  // The context node must outlive single rows, so it is made in the query's memory, apart from the
  // per-tuple memory that is reset again and again.
  MemoryContext old_context = MemoryContextSwitchTo(estate->es_query_cxt);
  ExprContext* context = makeNode(ExprContext);
  context->ecxt_per_tuple_memory = AllocSetContextCreate(estate->es_query_cxt, "ExprContext", ALLOCSET_DEFAULT_SIZES);
  context->ecxt_estate = estate;
  MemoryContextSwitchTo(old_context);
  return context;
}

ExprContext* MakePerTupleExprContext(EState* estate) {
  // Made on first demand, then shared by everybody who asks this `EState`.
  if (!estate->es_per_tuple_exprcontext) estate->es_per_tuple_exprcontext = CreateExprContext(estate);
  return estate->es_per_tuple_exprcontext;
}

/// Its memory goes with the query's.
void ExecFreeExprContext(PlanState* node) { node->ps_ExprContext = nullptr; }

namespace host {

bool is_identity(List* targetlist, int columns) {
  if (list_length(targetlist) != columns) return false;
  int position = 1;
  for (TargetEntry* entry : each<TargetEntry>(targetlist)) {
    const Expr* expr = entry->expr;
    // The columns must be plain and in order: 1, 2, 3 passes, 1, 3, 2 doesn't. Which relation they
    // belong to isn't checked.
    if (!IsA(expr, Var) || as<Var>(expr)->varattno != position++) return false;
  }
  return true;
}

void init_plan_state(PlanState* node, Plan* plan, EState* estate) {
  node->plan = plan;
  node->state = estate;
  node->ps_ExprContext = CreateExprContext(estate);
  node->qual = ExecInitQual(plan->qual, node);
}

void init_projection(PlanState* node, TupleDesc input) {
  List* targetlist = node->plan->targetlist;
  // Without a projection `project` returns its argument. Callers pass a null `input` to get one in
  // any case.
  if (input && is_identity(targetlist, input->natts)) return;
  node->ps_ResultTupleSlot = ExecAllocTableSlot(ExecTypeFromTL(targetlist, false));
  node->ps_ProjInfo = makeNode(ProjectionInfo);
  node->ps_ProjInfo->targetlist = targetlist;
  // The projection shares the node's context and reads the rows set there, not the `row` given to
  // `project`. The node must set them before it calls.
  node->ps_ProjInfo->econtext = node->ps_ExprContext;
  node->ps_ProjInfo->result = node->ps_ResultTupleSlot;
}

TupleTableSlot* project(PlanState* node, TupleTableSlot* row) {
  return node->ps_ProjInfo ? ExecProject(node->ps_ProjInfo) : row;
}

}  // namespace host
