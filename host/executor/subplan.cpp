// Sub-selects in expressions: init plans, which run once for their parameter, and those that run for every row.

#include "host/executor/node_kind.hpp"

namespace host {
namespace {

/// Nodes expect to be called in the memory of the query, and expressions are evaluated in that of a row.
TupleTableSlot* next_of_subplan(PlanState* plan) {
  MemoryContext old_context = MemoryContextSwitchTo(plan->state->es_query_cxt);
  TupleTableSlot* row = ExecProcNode(plan);
  MemoryContextSwitchTo(old_context);
  return row;
}

/// True if the test holds for a row; else null if it is null for one.
Datum any_row_passes(const SubPlan* subplan, PlanState* plan, ExprContext* context, bool* isnull) {
  ParamExecData* column = &plan->state->es_param_exec_vals[linitial_int(subplan->setParam)];
  bool unknown = false;
  for (TupleTableSlot* row; !TupIsNull(row = next_of_subplan(plan));) {
    *column = {nullptr, row->tts_values[0], row->tts_isnull[0]};
    Datum passes = evaluate(subplan->testexpr, context, isnull);
    if (!*isnull && DatumGetBool(passes)) return passes;
    unknown |= *isnull;
  }
  *isnull = unknown;
  return BoolGetDatum(false);
}

/// What a sub-plan at its start stands for, in the current memory.
Datum value_of(const SubPlan* subplan, PlanState* plan, ExprContext* context, bool* isnull) {
  if (subplan->subLinkType == ANY_SUBLINK) return any_row_passes(subplan, plan, context, isnull);
  TupleTableSlot* row = next_of_subplan(plan);
  *isnull = false;
  if (subplan->subLinkType == EXISTS_SUBLINK) return BoolGetDatum(!TupIsNull(row));
  *isnull = TupIsNull(row) || row->tts_isnull[0];
  if (TupIsNull(row)) return 0;
  const FormData_pg_attribute* column = TupleDescAttr(row->tts_tupleDescriptor, 0);
  Datum value = *isnull ? 0 : datumCopy(row->tts_values[0], column->attbyval, column->attlen);
  if (!TupIsNull(next_of_subplan(plan)))
    ereport(ERROR, (errcode(ERRCODE_CARDINALITY_VIOLATION),
                    errmsg("more than one row returned by a subquery used as an expression")));
  return value;
}

}  // namespace

Datum evaluate_subplan(const SubPlan* subplan, ExprContext* context, bool* isnull) {
  EState* estate = context->ecxt_estate;
  ListCell *id, *argument;
  forboth(id, subplan->parParam, argument, subplan->args) {
    ParamExecData* param = &estate->es_param_exec_vals[lfirst_int(id)];
    param->value = evaluate(lfirst(argument), context, &param->isnull);
  }
  PlanState* plan = list_nth_node(PlanState, estate->es_subplanstates, subplan->plan_id - 1);
  MemoryContext old_context = MemoryContextSwitchTo(estate->es_query_cxt);
  plan->chgParam = bms_add_members(plan->chgParam, plan->plan->extParam);
  ExecReScan(plan);
  MemoryContextSwitchTo(old_context);
  return value_of(subplan, plan, context, isnull);
}

}  // namespace host

void ExecSetParamPlan(SubPlanState* node, ExprContext* econtext) {
  EState* estate = node->parent->state;
  ParamExecData* param = &estate->es_param_exec_vals[linitial_int(node->subplan->setParam)];
  MemoryContext old_context = MemoryContextSwitchTo(estate->es_query_cxt);
  param->value = host::value_of(node->subplan, node->planstate, econtext, &param->isnull);
  param->execPlan = nullptr;
  MemoryContextSwitchTo(old_context);
}
