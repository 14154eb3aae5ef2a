// The last step of planning: every reference names a place in the rows that its plan node will see, and the range
// tables of all levels become one.

#include "host/executor/node_kind.hpp"
#include "host/planner/stages.hpp"

namespace host {
namespace {

/// Where an expression may be found ready: in the rows below, under their special number.
struct Source {
  List* tlist;
  Index varno;
};

struct Fixing {
  Source first, second;
  int offset;  // of the level's range table in the common one; used without sources
};

Var* find(const Source& source, const Node* expr) {
  ListCell* cell;
  foreach (cell, source.tlist) {
    TargetEntry* entry = lfirst_node(TargetEntry, cell);
    if (equal(entry->expr, expr)) return makeVarFromTargetEntry(source.varno, entry);
  }
  return nullptr;
}

Node* fix(Node* node, void* context) {
  const Fixing* fixing = static_cast<Fixing*>(context);
  if (node->type == T_Const || node->type == T_Param) return node;
  if (node->type != T_List && node->type != T_TargetEntry) {
    Var* found = find(fixing->first, node);
    if (!found) found = find(fixing->second, node);
    if (found) {
      if (node->type == T_Var) {
        found->varnoold = reinterpret_cast<Var*>(node)->varnoold + static_cast<Index>(fixing->offset);
        found->varoattno = reinterpret_cast<Var*>(node)->varoattno;
      }
      return reinterpret_cast<Node*>(found);
    }
  }
  if (node->type == T_Var) {
    if (fixing->first.varno) elog(ERROR, "variable not found in subplan target list");
    Var* var = copyObject(reinterpret_cast<Var*>(node));
    var->varno += static_cast<Index>(fixing->offset);
    var->varnoold += static_cast<Index>(fixing->offset);
    return reinterpret_cast<Node*>(var);
  }
  return expression_tree_mutator(node, fix, context);
}

List* fix_list(List* expressions, Fixing fixing) {
  return expressions ? reinterpret_cast<List*>(fix(reinterpret_cast<Node*>(expressions), &fixing)) : NIL;
}

void fix_plan(Plan* plan, const Fixing& fixing) {
  plan->targetlist = fix_list(plan->targetlist, fixing);
  plan->qual = fix_list(plan->qual, fixing);
}

Plan* fix_references(PlannerInfo* root, Plan* plan, int offset);

Plan* fix_subquery_scan(PlannerInfo* root, SubqueryScan* scan, int offset) {
  Plan* plan = &scan->scan.plan;
  scan->subplan = set_plan_references(root->simple_rel_array[scan->scan.scanrelid]->subroot, scan->subplan);
  if (!plan->qual && is_identity(plan->targetlist, list_length(scan->subplan->targetlist))) {
    // The scan has nothing to do.
    ListCell *below, *here;
    forboth(below, scan->subplan->targetlist, here, plan->targetlist) {
      if (char* name = lfirst_node(TargetEntry, here)->resname) lfirst_node(TargetEntry, below)->resname = name;
    }
    scan->subplan->initPlan = list_concat(plan->initPlan, scan->subplan->initPlan);
    return scan->subplan;
  }
  scan->scan.scanrelid += static_cast<Index>(offset);
  fix_plan(plan, {{}, {}, offset});
  return plan;
}

void fix_custom_scan(PlannerInfo* root, CustomScan* scan, int offset) {
  Plan* plan = &scan->scan.plan;
  if (scan->custom_scan_tlist || scan->scan.scanrelid == 0) {
    Fixing fixing = {{scan->custom_scan_tlist, INDEX_VAR}, {}, offset};
    fix_plan(plan, fixing);
    scan->custom_exprs = fix_list(scan->custom_exprs, fixing);
  } else {
    fix_plan(plan, {{}, {}, offset});
    scan->custom_exprs = fix_list(scan->custom_exprs, {{}, {}, offset});
  }
  if (scan->scan.scanrelid) scan->scan.scanrelid += static_cast<Index>(offset);
  ListCell* cell;
  foreach (cell, scan->custom_plans) lfirst(cell) = fix_references(root, lfirst_node(Plan, cell), offset);
}

void fix_nestloop(NestLoop* loop, int offset) {
  const Plan* plan = &loop->join.plan;
  Source outer = {plan->lefttree->targetlist, OUTER_VAR}, inner = {plan->righttree->targetlist, INNER_VAR};
  fix_plan(&loop->join.plan, {outer, inner, offset});
  loop->join.joinqual = fix_list(loop->join.joinqual, {outer, inner, offset});
  loop->nestParams = fix_list(loop->nestParams, {outer, {}, offset});
}

Plan* fix_references(PlannerInfo* root, Plan* plan, int offset) {
  if (!plan) return nullptr;
  switch (plan->type) {
    case T_SeqScan:
      reinterpret_cast<SeqScan*>(plan)->scanrelid += static_cast<Index>(offset);
      fix_plan(plan, {{}, {}, offset});
      break;
    case T_RemotePlan: {
      RemotePlan* remote = reinterpret_cast<RemotePlan*>(plan);
      fix_plan(plan, {{make_tlist_from_pathtarget(make_target(remote->scan_list)), INDEX_VAR}, {}, offset});
      remote->scan.scanrelid += static_cast<Index>(offset);
      break;
    }
    case T_SubqueryScan:
      return fix_subquery_scan(root, reinterpret_cast<SubqueryScan*>(plan), offset);
    case T_CustomScan:
      fix_custom_scan(root, reinterpret_cast<CustomScan*>(plan), offset);
      break;
    case T_NestLoop:
      fix_nestloop(reinterpret_cast<NestLoop*>(plan), offset);
      break;
    case T_Result:
      if (plan->lefttree) fix_plan(plan, {{plan->lefttree->targetlist, OUTER_VAR}, {}, offset});
      break;
    case T_Append: {
      ListCell* cell;
      foreach (cell, reinterpret_cast<Append*>(plan)->appendplans) {
        lfirst(cell) = fix_references(root, lfirst_node(Plan, cell), offset);
      }
      break;
    }
    default:
      elog(ERROR, "unrecognized node type: %d", plan->type);
  }
  plan->lefttree = fix_references(root, plan->lefttree, offset);
  plan->righttree = fix_references(root, plan->righttree, offset);
  return plan;
}

}  // namespace

Plan* set_plan_references(PlannerInfo* root, Plan* plan) {
  int offset = list_length(root->glob->finalrtable);
  root->glob->finalrtable = list_concat(root->glob->finalrtable, list_copy(root->parse->rtable));
  return fix_references(root, plan, offset);
}

}  // namespace host
