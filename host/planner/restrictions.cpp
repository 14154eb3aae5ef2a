// Where each condition of a query is checked: as early as the outer joins around it allow.

#include "host/catalog/entries.hpp"
#include "host/planner/stages.hpp"

namespace host {
namespace {

// ---- left joins that only keep the rows without a match ----

/// Whether no row whose column is null can pass the conditions.
bool rules_out_null(List* conditions, const Expr* column) {
  for (OpExpr* condition : each<OpExpr>(conditions))
    if (IsA(condition, OpExpr))
      for (Expr* operand : each<Expr>(condition->args))
        if (equal(without_relabel(operand), column)) return true;
  return false;
}

/// Makes anti joins of the left joins where WHERE wants an inner key to be null, and drops that test.
void find_anti_joins(Query* query, Node* tree) {
  JoinExpr* join = if_is(JoinExpr, tree);
  if (!join) return;
  find_anti_joins(query, join->larg);
  if (join->jointype == JOIN_INNER) find_anti_joins(query, join->rarg);
  if (join->jointype != JOIN_LEFT) return;
  for (NullTest* test : each<NullTest>(query->quals)) {
    if (!IsA(test, NullTest) || test->nulltesttype != IS_NULL || !IsA(test->arg, Var)) continue;
    if (!bms_is_member(as<Var>(test->arg)->varno, relations_in(join->rarg)) || !rules_out_null(join->quals, test->arg))
      continue;
    join->jointype = JOIN_ANTI;
    query->quals = list_delete_ptr(query->quals, test);
    return;
  }
}

// ---- conditions ----

RestrictInfo* make_restriction(Expr* clause) {
  RestrictInfo* restriction = makeNode(RestrictInfo);
  restriction->clause = clause;
  restriction->is_pushed_down = true;
  restriction->clause_relids = restriction->required_relids = referenced_relations(clause);
  restriction->left_bucketsize = restriction->right_bucketsize = -1;  // not estimated yet
  restriction->left_mcvfreq = restriction->right_mcvfreq = -1;
  const OpExpr* op = if_is(OpExpr, clause);
  if (!op) return restriction;
  Relids left = restriction->left_relids = referenced_relations(linitial(op->args));
  Relids right = restriction->right_relids = referenced_relations(lsecond(op->args));
  restriction->can_join = left && right && !bms_overlap(left, right);
  if (get_op_opfamily_strategy(op->opno, operator_family(HASH_AM_OID, operator_row(op->opno)->oprleft)))
    restriction->hashjoinoperator = op->opno;
  return restriction;
}

/// A condition on what an outer join below it may make null waits for that join.
void wait_for_outer_joins(const PlannerInfo* root, RestrictInfo* restriction) {
  for (SpecialJoinInfo* join : each<SpecialJoinInfo>(root->join_info_list)) {
    if (!IS_OUTER_JOIN(join->jointype) || !bms_overlap(restriction->clause_relids, join->min_righthand)) continue;
    restriction->nullable_relids = bms_union(restriction->nullable_relids, join->min_righthand);
    restriction->required_relids =
        bms_union(restriction->required_relids, bms_union(join->min_lefthand, join->min_righthand));
  }
}

void hand_out(PlannerInfo* root, RestrictInfo* restriction) {
  bool joins = bms_num_members(restriction->required_relids) > 1;
  if (joins) need_columns(root, restriction->clause, restriction->required_relids);
  for (int relid : members(restriction->required_relids)) {
    List*& list = joins ? find_base_rel(root, relid)->joininfo : find_base_rel(root, relid)->baserestrictinfo;
    list = lappend(list, restriction);
  }
}

/// `gated` is what a condition without columns decides about. `own` is the join whose conditions these are, if special.
void place(PlannerInfo* root, List* conditions, Relids gated, const SpecialJoinInfo* own) {
  for (Expr* condition : each<Expr>(conditions)) {
    RestrictInfo* restriction = make_restriction(condition);
    Relids referenced = restriction->clause_relids;
    wait_for_outer_joins(root, restriction);
    // What an outer join asks of its inner side alone may as well be checked there. The rest decides what matches.
    if (own && IS_OUTER_JOIN(own->jointype) && (!referenced || bms_overlap(referenced, own->syn_lefthand))) {
      restriction->is_pushed_down = false;
      restriction->required_relids = bms_union(own->min_lefthand, own->min_righthand);
      restriction->outer_relids = own->syn_lefthand;
    } else if (!referenced) {
      restriction->pseudoconstant = true;
      restriction->required_relids = gated;
    } else if (restriction->can_join && restriction->hashjoinoperator && !restriction->nullable_relids) {
      restriction->parent_ec = makeNode(EquivalenceClass);
    }
    hand_out(root, restriction);
  }
}

SpecialJoinInfo* make_special_join(const JoinExpr* join) {
  SpecialJoinInfo* special = makeNode(SpecialJoinInfo);
  Relids left = relations_in(join->larg), right = relations_in(join->rarg);
  Relids needed = bms_intersect(referenced_relations(join->quals), left);
  *special = {T_SpecialJoinInfo, bms_is_empty(needed) ? left : needed, right, left, right, join->jointype};
  return special;
}

/// From the bottom, so that a condition knows the special joins below it and no others that concern it.
void place_join_conditions(PlannerInfo* root, Node* tree, bool nullable) {
  const JoinExpr* join = if_is(JoinExpr, tree);
  if (!join) return;
  place_join_conditions(root, join->larg, nullable);
  place_join_conditions(root, join->rarg, nullable || IS_OUTER_JOIN(join->jointype));
  SpecialJoinInfo* special = join->jointype == JOIN_INNER ? nullptr : make_special_join(join);
  place(root, join->quals, nullable ? relations_in(tree) : root->all_baserels, special);
  if (special) root->join_info_list = lappend(root->join_info_list, special);
}

}  // namespace

void place_restrictions(PlannerInfo* root) {
  Query* query = root->parse;
  find_anti_joins(query, query->jointree);
  place_join_conditions(root, query->jointree, false);
  place(root, query->quals, root->all_baserels, nullptr);
}

}  // namespace host
