// Evaluation of expressions, straight from their trees.

#include <algorithm>

#include "host/catalog/entries.hpp"
#include "host/executor/node_kind.hpp"
#include "host/types/values.hpp"

using namespace host;

namespace {

// The variable's number picks one of three rows that the calling node must have put into the
// context beforehand: the inner, the outer, or for any other number the scanned one. Column
// numbers count from 1 and the arrays from 0, hence the subtractions. The value is returned as it
// lies in the slot, so one passed by reference lives no longer than the row.
Datum column(const Var* var, ExprContext* context, bool* isnull) {
  const TupleTableSlot* row = var->varno == INNER_VAR   ? context->ecxt_innertuple
                              : var->varno == OUTER_VAR ? context->ecxt_outertuple
                                                        : context->ecxt_scantuple;
  // Numbers below 1, which PostgreSQL uses for whole rows and system columns, are not served here.
  Assert(row && !row->tts_isempty && var->varattno >= 1 && var->varattno <= row->tts_nvalid);
  *isnull = row->tts_isnull[var->varattno - 1];
  return row->tts_values[var->varattno - 1];
}

Datum parameter(const Param* param, ExprContext* context, bool* isnull) {
  EState* estate = context->ecxt_estate;
  if (param->paramkind == PARAM_EXEC) {
    ParamExecData* value = &estate->es_param_exec_vals[param->paramid];
    // A set `execPlan` means that the value is still pending, as marked by `set_pending` in
    // plan_tree.cpp. The sub-plan has to run before the two reads below, or they would give the
    // result of an earlier run or none.
    if (value->execPlan) ExecSetParamPlan(static_cast<SubPlanState*>(value->execPlan), context);
    *isnull = value->isnull;
    return value->value;
  }
  ParamListInfo list = estate->es_param_list_info;
  // Numbers of external parameters start at 1. The test for a missing list comes before its length
  // is read.
  if (param->paramkind != PARAM_EXTERN || !list || param->paramid < 1 || param->paramid > list->numParams)
    ereport(ERROR, (errcode(ERRCODE_UNDEFINED_PARAMETER), errmsg("no value found for parameter %d", param->paramid)));
  // Room in which a fetch hook may build its answer. It ends with this call, so only the flag and
  // the Datum are taken out of it.
  ParamExternData workspace;
  const ParamExternData* value =
      list->paramFetch ? list->paramFetch(list, param->paramid, false, &workspace) : &list->params[param->paramid - 1];
  // The plan's operators were chosen for `paramtype`; a Datum of another type would be misread by
  // them.
  if (value->ptype != param->paramtype)
    elog(ERROR, "type of parameter %d doesn't match that when preparing the plan", param->paramid);
  *isnull = value->isnull;
  return value->value;
}

/// AND and OR stop at the first argument that decides; a null counts only where none does.
Datum boolean(const BoolExpr* expr, ExprContext* context, bool* isnull) {
  // NOT of null stays null: the flag set by the inner call is left alone, and the negated value
  // then has no meaning.
  if (expr->boolop == NOT_EXPR) return !evaluate(linitial(expr->args), context, isnull);
  // The deciding value is true for OR and false for AND. For AND over (null, false) the null is
  // only remembered, then false decides and the result is false; over (null, true) nothing decides
  // and the result is null.
  bool deciding = expr->boolop == OR_EXPR, any_null = false;
  for (Expr* argument : each<Expr>(expr->args)) {
    Datum value = evaluate(argument, context, isnull);
    if (*isnull)
      any_null = true;
    else if (DatumGetBool(value) == deciding)
      return BoolGetDatum(deciding);
  }
  *isnull = any_null;
  // Nobody decided, so without nulls AND is true and OR is false.
  return BoolGetDatum(!deciding);
}

// Operators are treated as strict: a null on either side makes the result null without calling the
// operator, and after a null on the left the right side is not even evaluated.
Datum call_operator(const OpExpr* expr, ExprContext* context, bool* isnull) {
  const OperatorRow* row = operator_row(expr->opno);
  if (!row) elog(ERROR, "cache lookup failed for operator %u", expr->opno);
  Datum left = evaluate(linitial(expr->args), context, isnull);
  if (*isnull) return 0;
  Datum right = evaluate(lsecond(expr->args), context, isnull);
  if (*isnull) return 0;
  return row->evaluate(*row, left, right, expr->inputcollid);
}

Datum call_function(const FuncExpr* expr, ExprContext* context, bool* isnull) {
  const FunctionRow* row = function_row(expr->funcid);
  // A function's row may exist without an `evaluate`, so both are tested before the call.
  if (!row || !row->evaluate) elog(ERROR, "cache lookup failed for function %u", expr->funcid);
  Datum argument = evaluate(linitial(expr->args), context, isnull);
  return *isnull ? 0 : row->evaluate(*row, argument);
}

/// The values of an aggregate's argument in the group at hand, without nulls, and each once if it says DISTINCT.
std::span<Datum> aggregated_values(const Aggref* call, ExprContext* context) {
  const Expr* argument = linitial_node(TargetEntry, call->args)->expr;
  // The group's length is the upper limit for the values; nulls leave the end of the array unused.
  // It is allocated in the current memory context, which under `ExecQual` and `ExecProject` is the
  // per-tuple one.
  Datum *values = allocate<Datum>(list_length(context->ecxt_group)), *end = values;
  // Works on a copy of the context, because the caller's must go on pointing to the group's first
  // row for columns outside of aggregates.
  ExprContext for_row = *context;
  for (TupleTableSlot* row : each<TupleTableSlot>(context->ecxt_group)) {
    for_row.ecxt_outertuple = row;
    bool isnull;
    Datum value = evaluate(argument, &for_row, &isnull);
    if (!isnull) *end++ = value;
  }
  if (!call->aggdistinct) return {values, end};
  Oid type = type_of(argument);
  auto order = [=](Datum a, Datum b) { return compare_values(type, a, type, b, call->inputcollid); };
  // `std::unique` drops only neighbours, so equal values must first be brought together: 3, 1, 3
  // becomes 1, 3, 3 and then 1, 3.
  std::sort(values, end, [=](Datum a, Datum b) { return order(a, b) < 0; });
  return {values, std::unique(values, end, [=](Datum a, Datum b) { return order(a, b) == 0; })};
}

Datum aggregate(const Aggref* call, ExprContext* context, bool* isnull) {
  // Counts rows whatever they hold, so an empty group gives 0 and the result is not null.
  if (call->aggstar) return Int64GetDatum(list_length(context->ecxt_group));
  const FunctionRow* row = function_row(call->aggfnoid);
  // Nulls are gone by now. If nothing is left, the aggregate is null and its function isn't
  // called, except for count: over two nulls a sum is null but a count is 0.
  std::span<Datum> values = aggregated_values(call, context);
  *isnull = values.empty() && strcmp(NameStr(row->proname), "count") != 0;
  return *isnull ? 0 : row->aggregate(*row, values, call->inputcollid);
}

}  // namespace

// Walks the tree by recursion, one case for each node type. The flag is cleared first, so a case
// has to touch it only where its result can be null; count(*) relies on that. Results are not
// copied: a by-reference value may point into a row or a constant, and the caller must copy it to
// keep it longer.
Datum host::evaluate(const void* node, ExprContext* context, bool* isnull) {
  const Expr* expr = as<Expr>(node);
  *isnull = false;
  switch (expr->type) {
    case T_Var:
      return column(as<Var>(expr), context, isnull);
    case T_Const:
      *isnull = as<Const>(expr)->constisnull;
      return as<Const>(expr)->constvalue;
    case T_Param:
      return parameter(as<Param>(expr), context, isnull);
    case T_OpExpr:
      return call_operator(as<OpExpr>(expr), context, isnull);
    case T_FuncExpr:
      return call_function(as<FuncExpr>(expr), context, isnull);
    case T_Aggref:
      return aggregate(as<Aggref>(expr), context, isnull);
    case T_SubPlan:
      return evaluate_subplan(as<SubPlan>(expr), context, isnull);
    case T_BoolExpr:
      return boolean(as<BoolExpr>(expr), context, isnull);
    case T_RelabelType:
      // Only the type's label changes, so the argument's value and null flag pass through.
      return evaluate(as<RelabelType>(expr)->arg, context, isnull);
    case T_CoalesceExpr: {
      // The flag starts as null for the case of no arguments. Arguments after the first non-null
      // one are not evaluated, so errors they would raise don't occur.
      Datum value = 0;
      *isnull = true;
      for (Expr* argument : each<Expr>(as<CoalesceExpr>(expr)->args)) {
        value = evaluate(argument, context, isnull);
        if (!*isnull) break;
      }
      return value;
    }
    case T_NullTest: {
      const NullTest* test = as<NullTest>(expr);
      // Only the flag matters here, the value is dropped. The test itself is never null: for a
      // null argument IS NULL compares true with true, and IS NOT NULL compares true with false.
      evaluate(test->arg, context, isnull);
      bool null = *isnull;
      *isnull = false;
      return BoolGetDatum(null == (test->nulltesttype == IS_NULL));
    }
    default:
      elog(ERROR, "unrecognized node type: %d", expr->type);
  }
}

// Nothing is compiled: the state just holds the list, which `ExecQual` casts back. An empty list
// gives no state at all, and that counts as passed.
ExprState* ExecInitQual(List* qual, PlanState* parent) {
  if (!qual) return nullptr;
  ExprState* state = makeNode(ExprState);
  state->expr = as<Expr>(qual);
  state->parent = parent;
  return state;
}

// The clauses are joined by AND, and a null result fails like false. Whatever they allocate goes
// to the per-tuple memory, which is not reset here; that is left to the caller, who may still need
// what else lies in it.
bool ExecQual(ExprState* state, ExprContext* econtext) {
  if (!state) return true;
  MemoryContext old_context = MemoryContextSwitchTo(econtext->ecxt_per_tuple_memory);
  bool passes = true;
  for (Expr* clause : each<Expr>(as<List>(state->expr))) {
    bool isnull;
    // `evaluate` has to stand on the left, since it sets the flag that is read on the right.
    passes = DatumGetBool(evaluate(clause, econtext, &isnull)) && !isnull;
    if (!passes) break;
  }
  MemoryContextSwitchTo(old_context);
  return passes;
}

// Fills the node's one result slot, overwriting the row of the call before. Its values may lie in
// the per-tuple memory or in the input rows, so the row holds only until that memory is reset or
// the input moves on.
TupleTableSlot* ExecProject(ProjectionInfo* projection) {
  TupleTableSlot* result = ExecClearTuple(projection->result);
  MemoryContext old_context = MemoryContextSwitchTo(projection->econtext->ecxt_per_tuple_memory);
  int i = 0;
  for (TargetEntry* entry : each<TargetEntry>(projection->targetlist)) {
    result->tts_values[i] = evaluate(entry->expr, projection->econtext, &result->tts_isnull[i]);
    i++;
  }
  MemoryContextSwitchTo(old_context);
  return ExecStoreVirtualTuple(result);
}
