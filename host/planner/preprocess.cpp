// What is done to a query's expressions before it has any paths.

#include <utility>

#include "host/planner/stages.hpp"

namespace host {
namespace {

// Prepares the expressions of one query level: sub-selects are planned on the spot and become a
// SubPlan or a parameter, and variables of outer levels become parameters of the level that owns
// them. Only then are the expressions simplified. Planning a sub-select leaves its requests for
// outer values in this level's plan_params, where plan_sublink collects them. Results are written
// back into the query, so later steps see only the rewritten form.
Node* preprocess(PlannerInfo* root, const void* expr);

/// A sub-select with one answer for the whole query becomes a parameter, filled by an init plan.
Node* plan_sublink(PlannerInfo* root, const SubLink* sublink) {
  PlannerGlobal* glob = root->glob;
  SubPlan* subplan = makeNode(SubPlan);
  subplan->subLinkType = sublink->subLinkType;
  subplan->firstColType = type_of(sublink);
  subplan->firstColTypmod = typmod_of(sublink);
  subplan->firstColCollation = collation_of(sublink);
  Node* test = preprocess(root, sublink->testexpr);

  PlannerInfo* subroot = plan_level(glob, sublink->subselect, root);
  // Planning the sub-select has put the values that it wants from this level here. Emptying the
  // list keeps them from being counted for the next sub-select.
  for (NestLoopParam* param : each<NestLoopParam>(std::exchange(root->plan_params, NIL))) {
    subplan->parParam = lappend_int(subplan->parParam, param->paramno);
    subplan->args = lappend(subplan->args, param->paramval);
  }
  Path* path = final_relation(subroot)->cheapest_total_path;
  subplan->startup_cost = path->startup_cost;
  subplan->per_call_cost = path->total_cost;
  // The id is taken only after the append, as sub-selects planned further down may have added
  // plans of their own. Ids count from 1, and subroots must grow in step with subplans.
  glob->subplans = lappend(glob->subplans, create_plan(subroot, path));
  glob->subroots = lappend(glob->subroots, subroot);
  subplan->plan_id = list_length(glob->subplans);

  auto set_by_subplan = [=](const void* value) {
    Param* param = new_exec_param(glob, value);
    subplan->setParam = list_make1_int(param->paramid);
    return param;
  };
  // A test or arguments tie the result to the current row, so the SubPlan stays in the expression.
  if (test || subplan->args) {
    subplan->plan_name = psprintf("SubPlan %d", subplan->plan_id);
    subplan->testexpr = rewrite(test, [=](Node* node) {
      return IsA(node, Param) && as<Param>(node)->paramkind == PARAM_SUBLINK ? set_by_subplan(node) : nullptr;
    });
    return as<Node>(subplan);
  }
  // Nothing depends on the row: the expression keeps just the parameter, and the level's
  // init_plans keep the subplan that sets it.
  Param* param = set_by_subplan(subplan);
  subplan->plan_name = psprintf("InitPlan %d (returns $%d)", subplan->plan_id, param->paramid);
  root->init_plans = lappend(root->init_plans, subplan);
  return as<Node>(param);
}

Node* preprocess(PlannerInfo* root, const void* expr) {
  Node* local = rewrite(as<Node>(expr), [root](Node* node) -> void* {
    if (auto sublink = if_is(SubLink, node)) return plan_sublink(root, sublink);
    if (auto var = if_is(Var, node); var && var->varlevelsup > 0) return replace_outer_var(root, var);
    return nullptr;
  });
  return estimate_expression_value(root, local);
}

void preprocess_join_tree(PlannerInfo* root, Node* tree) {
  JoinExpr* join = tree ? if_is(JoinExpr, tree) : nullptr;
  if (!join) return;
  // Both inputs come before the join's own conditions. Anything but a join, or an empty tree, ends
  // the descent.
  preprocess_join_tree(root, join->larg);
  preprocess_join_tree(root, join->rarg);
  join->quals = as<List>(preprocess(root, join->quals));
}

}  // namespace

void preprocess_query(PlannerInfo* root) {
  Query* query = root->parse;
  query->targetList = as<List>(preprocess(root, query->targetList));
  preprocess_join_tree(root, query->jointree);
  query->quals = as<List>(preprocess(root, query->quals));
  // Going through the addresses lets each result replace its clause in the query.
  for (Node** clause : {&query->havingQual, &query->limitOffset, &query->limitCount})
    *clause = preprocess(root, *clause);
}

}  // namespace host
