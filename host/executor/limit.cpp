// Skips the first rows of its input and passes on the next ones.

#include "host/executor/node_kind.hpp"
#include "host/nodes/own_plans.hpp"

namespace host {
namespace {

// `ps` must stay first, since the executor passes the state around as a `PlanState*`.
struct LimitState {
  PlanState ps;
  bool started;
  int64 to_skip, to_pass;
};

PlanState* init(Plan* plan, EState* estate, int eflags) {
  LimitState* state = makeNode(LimitState);
  init_plan_state(&state->ps, plan, estate);
  state->ps.lefttree = ExecInitNode(plan->lefttree, estate, eflags);
  return &state->ps;
}

// A missing clause leaves `isnull` at true and so takes the same way out as a null one: skip
// nothing, or pass on everything.
int64 evaluate_count(PlanState* node, Node* count, const char* clause, int64 if_null) {
  bool isnull = true;
  int64 value = count ? DatumGetInt64(evaluate(count, node->ps_ExprContext, &isnull)) : 0;
  if (isnull) return if_null;
  if (value < 0) ereport(ERROR, (errcode(ERRCODE_INVALID_PARAMETER_VALUE), errmsg("%s must not be negative", clause)));
  return value;
}

TupleTableSlot* next(PlanState* node) {
  auto state = as<LimitState>(node);
  if (!state->started) {
    state->started = true;
    // The counts are evaluated with the first row asked for, not in `init`, so each start sees the
    // current parameters.
    state->to_skip = evaluate_count(node, as<Limit>(node->plan)->limitOffset, "OFFSET", 0);
    state->to_pass = evaluate_count(node, as<Limit>(node->plan)->limitCount, "LIMIT", INT64_MAX);
  }
  // With nothing left to pass, the input isn't asked again; LIMIT 0 never runs it.
  if (state->to_pass == 0) return nullptr;
  state->to_pass--;
  TupleTableSlot* row = ExecProcNode(node->lefttree);
  // With OFFSET 2 the first call drops two rows and returns the third.
  for (; state->to_skip > 0 && !TupIsNull(row); state->to_skip--) row = ExecProcNode(node->lefttree);
  return row;
}

void rescan(PlanState* node) {
  as<LimitState>(node)->started = false;
  rescan_child(node, node->lefttree);
}

}  // namespace

const NodeKind limit_kind = {init, next, rescan, end_children};

}  // namespace host
