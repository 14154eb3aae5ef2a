// Parameters that plans set for themselves: values of outer rows for inner plans, and results of init plans.

#include "host/nodes/own_plans.hpp"
#include "host/planner/stages.hpp"

using namespace host;

namespace {

// Numbers the parameters by which one part of a plan hands values to another, and works out which
// of them each plan node depends on. While plans are built, references to outer rows turn into
// parameters, collected in curOuterParams for nested loops and in plan_params for the level that
// owns the variable. A nested loop then takes those that its outer side supplies. When the plan is
// complete, finalize walks it recursively and notes in every node what its subtree needs.
Param* exec_param(int id, const void* value) {
  return make_param(PARAM_EXEC, id, type_of(value), typmod_of(value), collation_of(value));
}

/// The list's parameter for that reference; a new one where there is none.
Param* parameter_for(PlannerGlobal* glob, List** params, Node* reference) {
  // An equal reference gets the same number again, so one outer value fills one parameter however
  // often it is read.
  for (NestLoopParam* known : each<NestLoopParam>(*params))
    if (equal(known->paramval, reference)) return exec_param(known->paramno, reference);
  Param* param = new_exec_param(glob, reference);
  NestLoopParam* added = makeNode(NestLoopParam);
  *added = {T_NestLoopParam, param->paramid, as<Var>(copyObject(reference))};
  *params = lappend(*params, added);
  return param;
}

Bitmapset* as_set(List* numbers) {
  Bitmapset* set = nullptr;
  for (int number : each<int>(numbers)) set = bms_add_member(set, number);
  return set;
}

// Plan ids count from 1. The subplan's extParam must be set by then, so it has to be finalized
// before the plan that uses it.
const Bitmapset* needed_by(const SubPlan* subplan, List* subplans) {
  return list_nth_node(Plan, subplans, subplan->plan_id - 1)->extParam;
}

/// The parameters that the expressions read and don't set themselves.
Bitmapset* parameters_in(const void* exprs, List* subplans) {
  // Removal waits until the end because a Param may be met before or after the SubPlan that sets
  // it. If $0 and $1 are read and a SubPlan sets $1, the result is {0}.
  Bitmapset *read = nullptr, *set = nullptr;
  walk(exprs, [&](Node* node) {
    if (auto param = if_is(Param, node); param && param->paramkind == PARAM_EXEC)
      read = bms_add_member(read, param->paramid);
    if (auto subplan = if_is(SubPlan, node)) {
      read = bms_add_members(read, needed_by(subplan, subplans));
      set = bms_add_members(set, as_set(joined(subplan->parParam, subplan->setParam)));
    }
    return true;
  });
  return bms_del_members(read, set);
}

/// What the plan needs from outside, after noting it in the plan.
const Bitmapset* finalize(Plan* plan, List* subplans) {
  List *exprs = list_make2(plan->targetlist, plan->qual), *children = list_make2(plan->lefttree, plan->righttree);
  // Numbers that a nested loop sets for its children; they are satisfied here and must not count
  // as needs of the loop.
  Bitmapset* passed_inwards = nullptr;
  if (auto result = if_is(Result, plan)) exprs = lappend(exprs, result->resconstantqual);
  if (auto remote = if_is(RemotePlan, plan)) exprs = lappend(exprs, remote->params);
  if (auto limit = if_is(Limit, plan)) exprs = lappend(exprs, list_make2(limit->limitOffset, limit->limitCount));
  if (auto append = if_is(Append, plan)) children = append->appendplans;
  if (auto scan = if_is(SubqueryScan, plan)) children = list_make1(scan->subplan);
  if (auto custom = if_is(CustomScan, plan)) {  // its private list and scan target list don't count
    exprs = lappend(exprs, custom->custom_exprs);
    children = joined(children, custom->custom_plans);
  }
  if (auto loop = if_is(NestLoop, plan)) {
    exprs = lappend(exprs, loop->join.joinqual);
    for (NestLoopParam* param : each<NestLoopParam>(loop->nestParams))
      passed_inwards = bms_add_member(passed_inwards, param->paramno);
  }

  Bitmapset *needed = parameters_in(exprs, subplans), *set_here = nullptr;
  // If a child needs {1, 2} and the loop passes 1, only 2 is added. bms_difference makes a new
  // set, so the one noted in the child stays unchanged.
  for (Plan* child : each<Plan>(children))
    if (child) needed = bms_add_members(needed, bms_difference(finalize(child, subplans), passed_inwards));
  for (SubPlan* init : each<SubPlan>(plan->initPlan)) {
    // An init plan runs on behalf of this node, so what it needs from outside is needed here too.
    needed = bms_add_members(needed, needed_by(init, subplans));
    set_here = bms_add_members(set_here, as_set(init->setParam));
  }
  // Results of init plans count in allParam but not in extParam: with needs {0, 3} and an init
  // plan setting 3, these are {0, 3} and {0}.
  plan->allParam = bms_union(needed, set_here);
  return plan->extParam = bms_difference(needed, set_here);
}

}  // namespace

Param* replace_nestloop_param_var(PlannerInfo* root, Var* var) {
  return parameter_for(root->glob, &root->curOuterParams, as<Node>(var));
}

Param* replace_nestloop_param_placeholdervar(PlannerInfo* root, PlaceHolderVar* placeholder) {
  return parameter_for(root->glob, &root->curOuterParams, as<Node>(placeholder));
}

// Only looks up; an unknown placeholder ends in an error, whatever the unnamed flag says.
PlaceHolderInfo* find_placeholder_info(PlannerInfo* root, PlaceHolderVar* placeholder, bool) {
  for (PlaceHolderInfo* info : each<PlaceHolderInfo>(root->placeholder_list))
    if (info->phid == placeholder->phid) return info;
  elog(ERROR, "too late to create a new PlaceHolderInfo");
}

namespace host {

Param* new_exec_param(PlannerGlobal* glob, const void* value) {
  // The type goes in first because the number is its position: the first parameter gets 0, and
  // types and numbers stay in step.
  glob->paramExecTypes = lappend_oid(glob->paramExecTypes, type_of(value));
  return exec_param(list_length(glob->paramExecTypes) - 1, value);
}

Param* replace_outer_var(PlannerInfo* root, Var* var) {
  PlannerInfo* owner = root;
  // Climbs one parent per level: varlevelsup 2 ends at the grandparent, whose plan_params get the
  // entry.
  for (Index level = var->varlevelsup; level > 0; level--) owner = owner->parent_root;
  Var* there = copyObject(var);
  // Seen from its owner the variable is local. Resetting the level also lets references from
  // different depths compare equal and share a parameter.
  there->varlevelsup = 0;
  return parameter_for(root->glob, &owner->plan_params, as<Node>(there));
}

List* replace_nestloop_params(PlannerInfo* root, List* exprs) {
  return rewrite(exprs, [root](Node* node) {
    Var* var = if_is(Var, node);
    // Variables of other relations stay as they are, since only the current outer relations are
    // supplied by a loop above.
    return var && bms_is_member(var->varno, root->curOuterRels) ? replace_nestloop_param_var(root, var) : nullptr;
  });
}

// The copies keep their numbers, so the nested loop fills the very parameters that the subquery's
// plan already reads.
void pass_subquery_params(PlannerInfo* root, List* subplan_params) {
  for (NestLoopParam* param : each<NestLoopParam>(subplan_params))
    if (!list_member(root->curOuterParams, param))
      root->curOuterParams = lappend(root->curOuterParams, copyObject(param));
}

List* take_nestloop_params(PlannerInfo* root, Relids outer) {
  List *taken = NIL, *kept = NIL;
  for (NestLoopParam* param : each<NestLoopParam>(root->curOuterParams)) {
    // Those not supplied by this outer side stay in the list for a loop further up.
    bool ours = bms_is_member(static_cast<int>(param->paramval->varno), outer);
    (ours ? taken : kept) = lappend(ours ? taken : kept, param);
  }
  root->curOuterParams = kept;
  return taken;
}

// Plans in the list must be finalized before any plan that refers to them, as their extParam is
// read here.
void finalize_parameters(Plan* plan, List* subplans) { finalize(plan, subplans); }

}  // namespace host
