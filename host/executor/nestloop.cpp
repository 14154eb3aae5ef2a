// For each row of the outer side, the inner side from its start.

#include "host/executor/node_kind.hpp"

namespace host {
namespace {

NestLoopState* nestloop(PlanState* node) { return as<NestLoopState>(node); }
const NestLoop* plan_of(PlanState* node) { return as<NestLoop>(node->plan); }

PlanState* init(Plan* plan, EState* estate, int eflags) {
  NestLoopState* state = makeNode(NestLoopState);
  PlanState* node = &state->js.ps;
  init_plan_state(node, plan, estate);
  state->js.jointype = plan_of(node)->join.jointype;
  // The loop remembers only whether the outer row found a match, and these joins would need that
  // for inner rows too.
  if (state->js.jointype == JOIN_RIGHT || state->js.jointype == JOIN_FULL)
    elog(ERROR, "unrecognized join type: %d", state->js.jointype);
  state->js.joinqual = ExecInitQual(plan_of(node)->join.joinqual, node);
  node->lefttree = ExecInitNode(plan->lefttree, estate, eflags);
  node->righttree = ExecInitNode(plan->righttree, estate, eflags);
  // A joined row exists in no single slot, so there is always a projection.
  init_projection(node, nullptr);
  state->nl_NullInnerTupleSlot = ExecAllocTableSlot(ExecTypeFromTL(plan->righttree->targetlist, false));
  // The row of nulls that stands in for the inner side when a LEFT or ANTI join finds no match.
  memset(state->nl_NullInnerTupleSlot->tts_isnull, true, list_length(plan->righttree->targetlist));
  ExecStoreVirtualTuple(state->nl_NullInnerTupleSlot);
  state->nl_NeedNewOuter = true;
  return node;
}

/// Passes the outer row's values to the inner side and starts it over.
void start_inner(PlanState* node, const TupleTableSlot* outer) {
  for (NestLoopParam* param : each<NestLoopParam>(plan_of(node)->nestParams)) {
    ParamExecData* value = &node->state->es_param_exec_vals[param->paramno];
    value->value = outer->tts_values[param->paramval->varattno - 1];
    value->isnull = outer->tts_isnull[param->paramval->varattno - 1];
    // Marking the parameter makes `ExecReScan` pass the change down to the nodes that depend on
    // it. The values have to be in place before that.
    node->righttree->chgParam = bms_add_member(node->righttree->chgParam, param->paramno);
  }
  ExecReScan(node->righttree);
}

TupleTableSlot* next(PlanState* node) {
  NestLoopState* state = nestloop(node);
  ExprContext* context = node->ps_ExprContext;
  JoinType type = state->js.jointype;
  for (;;) {
    CHECK_FOR_INTERRUPTS();
    // Frees what the last round's quals and projection allocated, so a returned row is good only
    // until the next call.
    ResetExprContext(context);
    if (state->nl_NeedNewOuter) {
      TupleTableSlot* outer = ExecProcNode(node->lefttree);
      if (TupIsNull(outer)) return nullptr;
      context->ecxt_outertuple = outer;
      state->nl_NeedNewOuter = state->nl_MatchedOuter = false;
      start_inner(node, outer);
    }
    TupleTableSlot* inner = ExecProcNode(node->righttree);
    context->ecxt_innertuple = inner;
    if (TupIsNull(inner)) {
      // The inner side is used up. Only an outer row without a match in a LEFT or ANTI join goes
      // on, joined to nulls.
      state->nl_NeedNewOuter = true;
      if (state->nl_MatchedOuter || (type != JOIN_LEFT && type != JOIN_ANTI)) continue;
      context->ecxt_innertuple = state->nl_NullInnerTupleSlot;
    } else {
      // `joinqual` decides what counts as a match, `node->qual` below only what is passed on. An
      // outer row whose match fails the latter is still matched and gets no row of nulls.
      if (!ExecQual(state->js.joinqual, context)) continue;
      state->nl_MatchedOuter = true;
      // One match is enough for these: SEMI returns the outer row once, ANTI drops it, and a
      // unique inner side has no second match.
      state->nl_NeedNewOuter = type == JOIN_SEMI || type == JOIN_ANTI || plan_of(node)->join.inner_unique;
      if (type == JOIN_ANTI) continue;
    }
    if (ExecQual(node->qual, context)) return project(node, nullptr);
  }
}

void rescan(PlanState* node) {
  nestloop(node)->nl_NeedNewOuter = true;
  rescan_child(node, node->lefttree);  // the inner side starts over with the next outer row
}

}  // namespace

const NodeKind nestloop_kind = {init, next, rescan, end_children};

}  // namespace host
