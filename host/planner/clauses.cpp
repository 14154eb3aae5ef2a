// Clauses: what they refer to and what they say.

#include <algorithm>

#include "host/catalog/entries.hpp"
#include "host/executor/node_kind.hpp"
#include "host/planner/stages.hpp"

using namespace host;

// Answers questions about clauses and takes them apart for the rest of the planner. The extract
// functions turn lists of RestrictInfo into bare clauses, setting apart the pseudoconstant ones,
// which do not depend on the row. Others look inside an expression: whether it may be non-strict,
// which relations it names, whether it can be computed now. as_comparison uses
// referenced_relations to recognise a column compared with something from outside its table.
bool has_pseudoconstant_clauses(PlannerInfo*, List* restrictinfo_list) {
  for (RestrictInfo* restriction : each<RestrictInfo>(restrictinfo_list))
    if (restriction->pseudoconstant) return true;
  return false;
}

List* extract_actual_clauses(List* restrictinfo_list, bool pseudoconstant) {
  List* result = NIL;
  for (RestrictInfo* restriction : each<RestrictInfo>(restrictinfo_list))
    if (restriction->pseudoconstant == pseudoconstant) result = lappend(result, restriction->clause);
  return result;
}

void extract_actual_join_clauses(List* restrictinfo_list, Relids joinrelids, List** joinquals, List** otherquals) {
  *joinquals = *otherquals = NIL;
  for (RestrictInfo* restriction : each<RestrictInfo>(restrictinfo_list)) {
    // Clauses pushed down to the join filter its finished rows; the others decide which rows
    // match. An outer join needs the two apart, or rows that it fills with nulls would be treated
    // wrongly.
    List** list = RINFO_IS_PUSHED_DOWN(restriction, joinrelids) ? otherquals : joinquals;
    if (!restriction->pseudoconstant) *list = lappend(*list, restriction->clause);
  }
}

// Turns 5 < x into x > 5. The node is changed in place, so whoever shares it sees the change.
void CommuteOpExpr(OpExpr* clause) {
  const OperatorRow* row = operator_row(clause->opno);
  if (!row || !row->oprcom) elog(ERROR, "could not find commutator for operator %u", clause->opno);
  clause->opno = row->oprcom;
  std::swap(linitial(clause->args), lsecond(clause->args));
}

bool contain_nonstrict_functions(Node* clause) {
  bool found = false;
  walk(clause, [&found](Node* node) {
    // AND and OR count as non-strict because they can give a result despite a null input: false
    // AND null is false. NOT of null is null, so it doesn't count.
    found |= IsA(node, CoalesceExpr) || IsA(node, NullTest) || IsA(node, SubPlan) || IsA(node, Aggref) ||
             (IsA(node, BoolExpr) && as<BoolExpr>(node)->boolop != NOT_EXPR);
    return !found;
  });
  return found;
}

Node* estimate_expression_value(PlannerInfo*, Node* node) {
  return rewrite(node, [](Node* part) -> void* {
    bool computes = IsA(part, OpExpr) || IsA(part, FuncExpr) || IsA(part, RelabelType) || IsA(part, BoolExpr) ||
                    IsA(part, NullTest) || IsA(part, CoalesceExpr);
    if (!computes) return nullptr;
    // One column, parameter, aggregate or subplan anywhere inside prevents folding of this part.
    // In x + (1 + 2) the whole stays, but the inner sum can become 3.
    bool constant = true;
    walk(part, [&constant](Node* inner) {
      return constant &= !IsA(inner, Var) && !IsA(inner, Param) && !IsA(inner, Aggref) && !IsA(inner, SubPlan);
    });
    if (!constant) return nullptr;
    Const* value = makeNullConst(type_of(part), typmod_of(part), collation_of(part));
    value->constvalue = evaluate(part, nullptr, &value->constisnull);
    return value;
  });
}

Relids host::referenced_relations(const void* expr) {
  Relids relations = nullptr;
  for (Var* var : each<Var>(pull_var_clause(as<Node>(expr), PVC_RECURSE_AGGREGATES)))
    relations = bms_add_member(relations, var->varno);
  return relations;
}

// The result always reads as "column operator value". For 5 < x, the second attempt returns the
// commutator > with 5 as the value.
std::optional<Comparison> host::as_comparison(const Expr* clause, Index relid, AttrNumber column, Oid collation) {
  const OpExpr* op = if_is(OpExpr, clause);
  if (!op || op->inputcollid != collation) return std::nullopt;
  auto compares = [=](const void* side, const void* other) {
    const Var* var = if_is(Var, without_relabel(side));
    // The other side must not use the same table, as its value has to be known before a row of
    // that table is read: x = x + 1 is no comparison here.
    return var && var->varno == relid && var->varattno == column && !bms_is_member(relid, referenced_relations(other));
  };
  Expr *left = as<Expr>(linitial(op->args)), *right = as<Expr>(lsecond(op->args));
  if (compares(left, right)) return Comparison{op->opno, right};
  if (compares(right, left)) return Comparison{operator_row(op->opno)->oprcom, left};
  return std::nullopt;
}
