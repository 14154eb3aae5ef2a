// Clauses: what they refer to, what they cost, how many rows they leave.

#include <algorithm>
#include <cmath>

#include "host/catalog/entries.hpp"
#include "host/planner/stages.hpp"

bool has_pseudoconstant_clauses(PlannerInfo*, List* restrictinfo_list) {
  ListCell* cell;
  foreach (cell, restrictinfo_list) {
    if (lfirst_node(RestrictInfo, cell)->pseudoconstant) return true;
  }
  return false;
}

List* extract_actual_clauses(List* restrictinfo_list, bool pseudoconstant) {
  List* result = NIL;
  ListCell* cell;
  foreach (cell, restrictinfo_list) {
    const RestrictInfo* restriction = lfirst_node(RestrictInfo, cell);
    if (restriction->pseudoconstant == pseudoconstant) result = lappend(result, restriction->clause);
  }
  return result;
}

namespace {

bool count_operators(Node* node, void* context) {
  if (node->type == T_OpExpr || node->type == T_FuncExpr)
    static_cast<QualCost*>(context)->per_tuple += cpu_operator_cost;
  return expression_tree_walker(node, count_operators, context);
}

bool find_nonstrict(Node* node, void* context) {
  if (node->type == T_CoalesceExpr || node->type == T_NullTest ||
      (node->type == T_BoolExpr && reinterpret_cast<BoolExpr*>(node)->boolop != NOT_EXPR))
    return true;
  return expression_tree_walker(node, find_nonstrict, context);
}

bool collect_relations(Node* node, void* context) {
  Relids& relations = *static_cast<Relids*>(context);
  if (node->type == T_Var) relations = bms_add_member(relations, reinterpret_cast<Var*>(node)->varno);
  return expression_tree_walker(node, collect_relations, context);
}

Relids referenced_relations(Node* expr) {
  Relids relations = nullptr;
  if (expr) collect_relations(expr, &relations);
  return relations;
}

/// Without statistics: an equality finds one row of a key and every two hundredth of another column.
double guess_selectivity(const Expr* clause) {
  if (clause->type != T_OpExpr) return 0.5;
  const host::OperatorRow* row = host::operator_row(reinterpret_cast<const OpExpr*>(clause)->opno);
  char name = row ? NameStr(row->oprname)[0] : '\0';
  return name == '=' ? 0.005 : name == '<' || name == '>' ? 1.0 / 3 : 0.5;
}

}  // namespace

void cost_qual_eval(QualCost* cost, List* quals, PlannerInfo* root) {
  cost_qual_eval_node(cost, reinterpret_cast<Node*>(quals), root);
}

void cost_qual_eval_node(QualCost* cost, Node* qual, PlannerInfo*) {
  *cost = {0, 0};
  if (qual) count_operators(qual, cost);
}

double clamp_row_est(double rows) { return rows <= 1 ? 1 : std::rint(rows); }

void get_tablespace_page_costs(Oid, double* random, double* sequential) {
  if (random) *random = random_page_cost;
  if (sequential) *sequential = seq_page_cost;
}

void CommuteOpExpr(OpExpr* clause) {
  const host::OperatorRow* row = host::operator_row(clause->opno);
  if (!row || !row->oprcom) elog(ERROR, "could not find commutator for operator %u", clause->opno);
  clause->opno = row->oprcom;
  clause->opfuncid = InvalidOid;
  std::swap(linitial(clause->args), lsecond(clause->args));
}

bool contain_nonstrict_functions(Node* clause) { return clause && find_nonstrict(clause, nullptr); }

namespace host {

RestrictInfo* make_restriction(Expr* clause, Relids scope) {
  RestrictInfo* restriction = makeNode(RestrictInfo);
  restriction->clause = clause;
  restriction->is_pushed_down = true;
  restriction->clause_relids = referenced_relations(reinterpret_cast<Node*>(clause));
  restriction->pseudoconstant = !restriction->clause_relids;
  restriction->required_relids = restriction->pseudoconstant ? scope : restriction->clause_relids;
  if (IsA(clause, OpExpr)) {
    List* args = reinterpret_cast<OpExpr*>(clause)->args;
    restriction->left_relids = referenced_relations(static_cast<Node*>(linitial(args)));
    restriction->right_relids = referenced_relations(static_cast<Node*>(lsecond(args)));
    restriction->can_join = restriction->left_relids && restriction->right_relids &&
                            !bms_overlap(restriction->left_relids, restriction->right_relids);
  }
  restriction->left_bucketsize = restriction->right_bucketsize = -1;  // not estimated yet
  restriction->left_mcvfreq = restriction->right_mcvfreq = -1;
  return restriction;
}

double selectivity(List* restrictinfo_list) {
  double result = 1;
  ListCell* cell;
  foreach (cell, restrictinfo_list) result *= guess_selectivity(lfirst_node(RestrictInfo, cell)->clause);
  return result;
}

}  // namespace host
