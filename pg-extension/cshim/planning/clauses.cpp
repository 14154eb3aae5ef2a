/*
 * Decides which clauses, output values and groupings the engine can take over, and shapes the
 * clauses that go into its plans. The checks on lists stop at the first item that fails, so an
 * empty list passes. Sorting and switching build new lists around the clauses they are given,
 * which other paths may share.
 */
#include "cshim/planning/clauses.h"

#include "exports.h"

bool custom_support_restriction(List* restrictions) {
  for (RestrictInfo* restriction : each<RestrictInfo>(restrictions))
    if (!custom_support_expr(as_node(restriction->clause))) return false;
  return true;
}

bool custom_support_outer_clauses(const ParamPathInfo* outer) {
  return !outer || custom_support_restriction(outer->ppi_clauses);
}

bool custom_support_output(Node* expr) {
  // The engine keeps no padding, and only a declared length can bring it back.
  return custom_support_expr(expr) && (exprType(expr) != BPCHAROID || exprTypmod(expr) >= VARHDRSZ);
}

bool custom_support_outputs(List* exprs) {
  for (Node* expr : each<Node>(exprs))
    if (!custom_support_output(expr)) return false;
  return true;
}

bool custom_support_collation(Oid type, Oid collation) {
  // A type without collation passes whatever `collation` holds; any other is judged by how text
  // compares under it.
  return !type_is_collatable(type) || custom_support_key_comparator(TEXTOID, collation);
}

bool custom_support_grouping(List* exprs) {
  for (Node* expr : each<Node>(exprs))
    if (!custom_support_collation(exprType(expr), exprCollation(expr))) return false;
  return true;
}

struct QualItem {
  Node* clause;
  Cost cost;
  Index security_level;
};

// The level decides before the cost: level 0 at cost 5 precedes level 1 at cost 1.
static bool goes_before(const QualItem& a, const QualItem& b) {
  return a.security_level != b.security_level ? a.security_level < b.security_level : a.cost < b.cost;
}

List* order_qual_clauses(PlannerInfo* root, List* clauses) {
  int count = list_length(clauses);
  // Here the caller gets its own list back, not a new one.
  if (count < 2) return clauses;
  QualItem* items = static_cast<QualItem*>(palloc(static_cast<Size>(count) * sizeof(QualItem)));
  int sorted = 0;
  for (Node* clause : each<Node>(clauses)) {
    QualCost cost;
    cost_qual_eval_node(&cost, clause, root);
    QualItem item = {clause, cost.per_tuple, 0};
    if (IsA(clause, RestrictInfo)) {
      const RestrictInfo* restriction = reinterpret_cast<RestrictInfo*>(clause);
      // A leakproof clause cheaper than ten operators stays at level 0, as bare clauses do, and so
      // may pass those of higher levels.
      if (!restriction->leakproof || cost.per_tuple >= 10 * cpu_operator_cost)
        item.security_level = restriction->security_level;
    }
    // Lists are short, and equal clauses keep their order.
    int place = sorted++;
    for (; place > 0 && goes_before(item, items[place - 1]); place--) items[place] = items[place - 1];
    items[place] = item;
  }
  List* result = NIL;
  for (int i = 0; i < count; i++) result = lappend(result, items[i].clause);
  return result;
}

OpExpr* commuted(const OpExpr* clause) {
  OpExpr* copy = flat_copy(clause);
  // `CommuteOpExpr` swaps the arguments inside their list, so sharing it would turn the original's
  // sides around under its old operator.
  copy->args = list_copy(clause->args);
  CommuteOpExpr(copy);
  return copy;
}

List* get_switched_clauses(List* clauses, Relids outerrelids) {
  List* result = NIL;
  for (RestrictInfo* restriction : each<RestrictInfo>(clauses)) {
    OpExpr* clause = reinterpret_cast<OpExpr*>(restriction->clause);
    Assert(IsA(clause, OpExpr));
    // With outer relations {1}, `b.y = a.x` whose right side needs {1} gets false and is commuted
    // to `a.x = b.y`. The flag is written to the shared restriction, so it reflects the latest
    // call only.
    restriction->outer_is_left = !bms_is_subset(restriction->right_relids, outerrelids);
    if (!restriction->outer_is_left) {
      clause = commuted(clause);
    } else {
      Assert(bms_is_subset(restriction->left_relids, outerrelids));
    }
    result = lappend(result, clause);
  }
  return result;
}

Node* without_relabelling(void* expr) {
  while (IsA(expr, RelabelType)) expr = static_cast<RelabelType*>(expr)->arg;
  return static_cast<Node*>(expr);
}
