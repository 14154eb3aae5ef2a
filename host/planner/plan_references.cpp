// The last step of planning: every reference names a place in the rows that its plan node will see, and the range
// tables of all levels become one.

#include "host/executor/node_kind.hpp"
#include "host/nodes/own_plans.hpp"
#include "host/planner/stages.hpp"

namespace host {
namespace {

/// Where an expression may be found ready: in the rows below, under their special number.
struct Input {
  List* tlist;
  Index varno;
};

/// One level of the query.
struct Fixer {
  PlannerInfo* root;
  Index offset;  // of its range table in the common one

  /// The reference to an entry of an input, which remembers the column that it once was.
  Var* reference(TargetEntry* entry, Index varno) const {
    Var* var = makeVarFromTargetEntry(varno, entry);
    const Var* origin = if_is(Var, entry->expr);
    var->varnoold = origin && origin->varnoold ? origin->varnoold + offset : 0;
    var->varoattno = origin ? origin->varoattno : 0;
    return var;
  }

  /// Without inputs, references stay those to the scanned relation.
  List* fix(List* exprs, std::initializer_list<Input> inputs = {}) const {
    return rewrite(exprs, [&](Node* node) -> void* {
      if (IsA(node, Const) || IsA(node, Param)) return node;
      for (const Input& input : inputs)
        for (TargetEntry* entry : each<TargetEntry>(input.tlist))
          if (equal(entry->expr, node)) return reference(entry, input.varno);
      if (!IsA(node, Var)) return nullptr;
      if (inputs.size() > 0) elog(ERROR, "variable not found in subplan target list");
      Var* var = copyObject(as<Var>(node));
      if (!IS_SPECIAL_VARNO(var->varno)) var->varno += offset;
      if (var->varnoold) var->varnoold += offset;
      return var;
    });
  }

  void fix_outputs(Plan* plan, std::initializer_list<Input> inputs = {}) const {
    plan->targetlist = fix(plan->targetlist, inputs);
    plan->qual = fix(plan->qual, inputs);
  }

  /// For a node that passes its input's rows on as they are.
  void pass_through(Plan* plan) const {
    plan->targetlist = copyObject(plan->targetlist);
    for (TargetEntry* entry : each<TargetEntry>(plan->targetlist)) entry->expr = &reference(entry, OUTER_VAR)->xpr;
  }

  void fix_all(List* plans) const {
    ListCell* cell;
    foreach (cell, plans) lfirst(cell) = fix_plan(lfirst_node(Plan, cell));
  }

  Plan* fix_subquery_scan(SubqueryScan* scan) const {
    Plan* plan = &scan->scan.plan;
    scan->subplan = set_plan_references(find_base_rel(root, scan->scan.scanrelid)->subroot, scan->subplan);
    if (plan->qual || !is_identity(plan->targetlist, list_length(scan->subplan->targetlist))) {
      scan->scan.scanrelid += offset;
      fix_outputs(plan);
      return plan;
    }
    // The scan has nothing to do.
    ListCell *below, *here;
    forboth(below, scan->subplan->targetlist, here, plan->targetlist) {
      lfirst_node(TargetEntry, below)->resname = lfirst_node(TargetEntry, here)->resname;
      lfirst_node(TargetEntry, below)->resjunk = lfirst_node(TargetEntry, here)->resjunk;
    }
    scan->subplan->initPlan = joined(plan->initPlan, scan->subplan->initPlan);
    return scan->subplan;
  }

  void fix_remote_scan(RemotePlan* remote) const {
    fix_outputs(&remote->scan.plan, {{entries_for(remote->scan_list), INDEX_VAR}});
    remote->scan.scanrelid += offset;
  }

  void fix_custom_scan(CustomScan* scan) const {
    if (scan->custom_scan_tlist || scan->scan.scanrelid == 0) {
      Input scanned = {scan->custom_scan_tlist, INDEX_VAR};
      fix_outputs(&scan->scan.plan, {scanned});
      scan->custom_exprs = fix(scan->custom_exprs, {scanned});
      scan->custom_scan_tlist = fix(scan->custom_scan_tlist);
    } else {
      fix_outputs(&scan->scan.plan);
      scan->custom_exprs = fix(scan->custom_exprs);
    }
    if (scan->scan.scanrelid) scan->scan.scanrelid += offset;
    fix_all(scan->custom_plans);
  }

  void fix_nestloop(NestLoop* loop) const {
    Plan* plan = &loop->join.plan;
    Input outer = {plan->lefttree->targetlist, OUTER_VAR}, inner = {plan->righttree->targetlist, INNER_VAR};
    fix_outputs(plan, {outer, inner});
    loop->join.joinqual = fix(loop->join.joinqual, {outer, inner});
    loop->nestParams = fix(loop->nestParams, {outer});
  }

  /// From the top: a node is matched against the lists of its children as the planner made them.
  Plan* fix_plan(Plan* plan) const {
    if (!plan) return nullptr;
    switch (plan->type) {
      case T_SeqScan:
        as<SeqScan>(plan)->scanrelid += offset;
        fix_outputs(plan);
        break;
      case T_RemotePlan:
        fix_remote_scan(as<RemotePlan>(plan));
        break;
      case T_SubqueryScan:
        return fix_subquery_scan(as<SubqueryScan>(plan));
      case T_CustomScan:
        fix_custom_scan(as<CustomScan>(plan));
        break;
      case T_NestLoop:
        fix_nestloop(as<NestLoop>(plan));
        break;
      case T_Result:
      case T_Agg:
        if (plan->lefttree)
          fix_outputs(plan, {{plan->lefttree->targetlist, OUTER_VAR}});
        else
          fix_outputs(plan);
        break;
      case T_Append:
        fix_all(as<Append>(plan)->appendplans);
        [[fallthrough]];
      case T_Sort:
      case T_Unique:
      case T_Limit:
        pass_through(plan);
        break;
      default:
        elog(ERROR, "unrecognized node type: %d", plan->type);
    }
    plan->lefttree = fix_plan(plan->lefttree);
    plan->righttree = fix_plan(plan->righttree);
    return plan;
  }
};

}  // namespace

Plan* set_plan_references(PlannerInfo* root, Plan* plan) {
  Fixer fixer = {root, static_cast<Index>(list_length(root->glob->finalrtable))};
  root->glob->finalrtable = joined(root->glob->finalrtable, root->parse->rtable);
  return fixer.fix_plan(plan);
}

}  // namespace host
