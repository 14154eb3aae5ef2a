/*
 * Checks whether the expressions of restrictions and targets are supported, and prepares clause
 * lists for a plan. The two checks stop at the first expression that custom_support_expr refuses,
 * so an empty list passes. Ordering puts clauses of lower security level first and cheaper ones
 * first within a level. Switching turns join clauses so that the outer side stands on the left.
 */
#include "cshim/clauses.h"

#include "exports.h"

bool custom_support_restriction(List* restrictions) {
  ListCell* cell;
  foreach (cell, restrictions) {
    if (!custom_support_expr(reinterpret_cast<Node*>(lfirst_node(RestrictInfo, cell)->clause))) return false;
  }
  return true;
}

bool custom_support_targets(const PathTarget* target) {
  ListCell* cell;
  foreach (cell, target->exprs) {
    if (!custom_support_expr(static_cast<Node*>(lfirst(cell)))) return false;
  }
  return true;
}

struct QualItem {
  Node* clause;
  Cost cost;
  Index security_level;
};

static bool goes_before(const QualItem& a, const QualItem& b) {
  // Two equal items give false both ways, which the insertion sort needs to keep their order.
  return a.security_level != b.security_level ? a.security_level < b.security_level : a.cost < b.cost;
}

List* order_qual_clauses(PlannerInfo* root, List* clauses) {
  int count = list_length(clauses);
  if (count < 2) return clauses;
  QualItem* items = static_cast<QualItem*>(palloc(static_cast<Size>(count) * sizeof(QualItem)));
  int sorted = 0;
  ListCell* cell;
  foreach (cell, clauses) {
    Node* clause = static_cast<Node*>(lfirst(cell));
    QualCost cost;
    cost_qual_eval_node(&cost, clause, root);
    QualItem item = {clause, cost.per_tuple, 0};
    if (IsA(clause, RestrictInfo)) {
      const RestrictInfo* restriction = reinterpret_cast<RestrictInfo*>(clause);
      // A leakproof clause that is also cheap stays at level 0 and may run before stricter ones;
      // an expensive one keeps its level, so it isn't pulled ahead.
      if (!restriction->leakproof || cost.per_tuple >= 10 * cpu_operator_cost)
        item.security_level = restriction->security_level;
    }
    // Lists are short, and equal clauses keep their order.
    int place = sorted++;
    // Shifts later items up by one until the new one fits; items[0..sorted) is in order after each
    // round.
    for (; place > 0 && goes_before(item, items[place - 1]); place--) items[place] = items[place - 1];
    items[place] = item;
  }
  List* result = NIL;
  for (int i = 0; i < count; i++) result = lappend(result, items[i].clause);
  return result;
}

List* get_switched_clauses(List* clauses, Relids outerrelids) {
  List* result = NIL;
  ListCell* cell;
  foreach (cell, clauses) {
    RestrictInfo* restriction = lfirst_node(RestrictInfo, cell);
    OpExpr* clause = reinterpret_cast<OpExpr*>(restriction->clause);
    Assert(IsA(clause, OpExpr));
    // Recorded in the restriction itself, so this changes the caller's nodes even where no clause
    // is switched.
    restriction->outer_is_left = !bms_is_subset(restriction->right_relids, outerrelids);
    if (!restriction->outer_is_left) {
      OpExpr* switched = makeNode(OpExpr);
      *switched = *clause;
      // CommuteOpExpr swaps operator and arguments in place. Copying both the node and its
      // argument list keeps the restriction's own clause as it was.
      switched->args = list_copy(clause->args);
      CommuteOpExpr(switched);
      clause = switched;
    } else {
      Assert(bms_is_subset(restriction->left_relids, outerrelids));
    }
    result = lappend(result, clause);
  }
  return result;
}
