// Parameters that plans set for themselves: values of outer rows for inner plans, and results of init plans.

#include "host/planner/stages.hpp"

namespace {

/// The list's parameter for that reference; a new one where there is none.
Param* parameter_for(PlannerGlobal* glob, List** params, Node* reference) {
  Oid type = exprType(reference), collation = exprCollation(reference);
  int32 typmod = exprTypmod(reference);
  ListCell* cell;
  foreach (cell, *params) {
    const NestLoopParam* known = lfirst_node(NestLoopParam, cell);
    if (!equal(known->paramval, reference)) continue;
    Param* param = makeNode(Param);
    *param = {{T_Param}, PARAM_EXEC, known->paramno, type, typmod, collation, -1};
    return param;
  }
  Param* param = host::new_exec_param(glob, type, typmod, collation);
  NestLoopParam* added = makeNode(NestLoopParam);
  added->paramno = param->paramid;
  added->paramval = reinterpret_cast<Var*>(copyObject(reference));
  *params = lappend(*params, added);
  return param;
}

Node* replace_params(Node* node, void* context) {
  PlannerInfo* root = static_cast<PlannerInfo*>(context);
  if (node->type == T_Var) {
    Var* var = reinterpret_cast<Var*>(node);
    return bms_is_member(static_cast<int>(var->varno), root->curOuterRels)
               ? reinterpret_cast<Node*>(replace_nestloop_param_var(root, var))
               : node;
  }
  return expression_tree_mutator(node, replace_params, context);
}

bool collect_params(Node* node, void* context) {
  const Param* param = reinterpret_cast<const Param*>(node);
  if (node->type == T_Param && param->paramkind == PARAM_EXEC) {
    Bitmapset*& ids = *static_cast<Bitmapset**>(context);
    ids = bms_add_member(ids, param->paramid);
  }
  return expression_tree_walker(node, collect_params, context);
}

/// What the plan needs from outside, after noting it in the plan.
Bitmapset* finalize(Plan* plan, List* subplans);

Bitmapset* finalize_all(List* plans, List* subplans) {
  Bitmapset* needed = nullptr;
  ListCell* cell;
  foreach (cell, plans) needed = bms_add_members(needed, finalize(lfirst_node(Plan, cell), subplans));
  return needed;
}

Bitmapset* finalize(Plan* plan, List* subplans) {
  if (!plan) return nullptr;
  Bitmapset* needed = nullptr;
  auto add_expression = [&needed](void* expression) {
    if (expression) collect_params(static_cast<Node*>(expression), &needed);
  };
  add_expression(plan->targetlist);
  add_expression(plan->qual);
  Bitmapset* inner = bms_copy(finalize(plan->righttree, subplans));
  switch (plan->type) {
    case T_Result:
      add_expression(reinterpret_cast<Result*>(plan)->resconstantqual);
      break;
    case T_RemotePlan:
      add_expression(reinterpret_cast<RemotePlan*>(plan)->params);
      break;
    case T_Append:
      needed = bms_add_members(needed, finalize_all(reinterpret_cast<Append*>(plan)->appendplans, subplans));
      break;
    case T_SubqueryScan:
      needed = bms_add_members(needed, finalize(reinterpret_cast<SubqueryScan*>(plan)->subplan, subplans));
      break;
    case T_CustomScan:  // its private list and scan target list don't count
      add_expression(reinterpret_cast<CustomScan*>(plan)->custom_exprs);
      needed = bms_add_members(needed, finalize_all(reinterpret_cast<CustomScan*>(plan)->custom_plans, subplans));
      break;
    case T_NestLoop: {
      add_expression(reinterpret_cast<NestLoop*>(plan)->join.joinqual);
      ListCell* cell;
      foreach (cell, reinterpret_cast<NestLoop*>(plan)->nestParams) {
        inner = bms_del_member(inner, lfirst_node(NestLoopParam, cell)->paramno);
      }
      break;
    }
    default:
      break;
  }
  needed = bms_add_members(needed, inner);
  needed = bms_add_members(needed, finalize(plan->lefttree, subplans));

  Bitmapset* set_here = nullptr;
  ListCell *cell, *param;
  foreach (cell, plan->initPlan) {
    const SubPlan* init = lfirst_node(SubPlan, cell);
    needed = bms_add_members(needed, static_cast<Plan*>(list_nth(subplans, init->plan_id - 1))->extParam);
    foreach (param, init->setParam) set_here = bms_add_member(set_here, lfirst_int(param));
  }
  plan->allParam = bms_union(needed, set_here);
  plan->extParam = bms_difference(needed, set_here);
  return plan->extParam;
}

}  // namespace

Param* replace_nestloop_param_var(PlannerInfo* root, Var* var) {
  return parameter_for(root->glob, &root->curOuterParams, reinterpret_cast<Node*>(var));
}

Param* replace_nestloop_param_placeholdervar(PlannerInfo* root, PlaceHolderVar* placeholder) {
  return parameter_for(root->glob, &root->curOuterParams, reinterpret_cast<Node*>(placeholder));
}

PlaceHolderInfo* find_placeholder_info(PlannerInfo* root, PlaceHolderVar* placeholder, bool) {
  ListCell* cell;
  foreach (cell, root->placeholder_list) {
    PlaceHolderInfo* info = static_cast<PlaceHolderInfo*>(lfirst(cell));
    if (info->phid == placeholder->phid) return info;
  }
  elog(ERROR, "too late to create a new PlaceHolderInfo");
}

namespace host {

Param* new_exec_param(PlannerGlobal* glob, Oid type, int32 typmod, Oid collation) {
  Param* param = makeNode(Param);
  param->paramkind = PARAM_EXEC;
  param->paramid = list_length(glob->paramExecTypes);
  param->paramtype = type;
  param->paramtypmod = typmod;
  param->paramcollid = collation;
  param->location = -1;
  glob->paramExecTypes = lappend_oid(glob->paramExecTypes, type);
  return param;
}

Param* replace_outer_var(PlannerInfo* root, Var* var) {
  PlannerInfo* owner = root;
  for (Index level = var->varlevelsup; level > 0; level--) owner = owner->parent_root;
  Var* there = copyObject(var);
  there->varlevelsup = 0;
  return parameter_for(root->glob, &owner->plan_params, reinterpret_cast<Node*>(there));
}

Node* replace_nestloop_params(PlannerInfo* root, Node* expr) { return expr ? replace_params(expr, root) : nullptr; }

void pass_subquery_params(PlannerInfo* root, List* subplan_params) {
  ListCell* cell;
  foreach (cell, subplan_params) {
    if (!list_member(root->curOuterParams, lfirst(cell)))
      root->curOuterParams = lappend(root->curOuterParams, copyObject(lfirst_node(NestLoopParam, cell)));
  }
}

List* take_nestloop_params(PlannerInfo* root, Relids outer) {
  List *taken = NIL, *kept = NIL;
  ListCell* cell;
  foreach (cell, root->curOuterParams) {
    bool ours = bms_is_member(static_cast<int>(lfirst_node(NestLoopParam, cell)->paramval->varno), outer);
    (ours ? taken : kept) = lappend(ours ? taken : kept, lfirst(cell));
  }
  root->curOuterParams = kept;
  return taken;
}

void finalize_parameters(Plan* plan, List* subplans) { finalize(plan, subplans); }

}  // namespace host
