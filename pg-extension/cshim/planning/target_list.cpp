/*
 * Builds target lists for plan nodes and rewrites expressions so that they can be evaluated there.
 * Two rewrites do the work: replace_params turns columns of the enclosing nested loop's outer side
 * into parameters, and fix_refs turns what the children deliver into references to their columns.
 * collect_params gathers the parameters, so it has to run after the first rewrite to find those
 * that it made.
 */
#include "cshim/planning/target_list.h"

List* build_path_tlist(PlannerInfo* root, Path* path) {
  return with_nestloop_params(root, path, make_tlist_from_pathtarget(path->pathtarget));
}

List* build_dummy_path_tlist() {
  Const* one = makeConst(INT4OID, 0, InvalidOid, sizeof(int32), Int32GetDatum(1), false, true);
  return list_make1(makeTargetEntry(reinterpret_cast<Expr*>(one), 1, pstrdup("dummy"), false));
}

List* columns_in(Node* expr) {
  // An aggregate, window function or placeholder is returned whole, without the columns inside it.
  return pull_var_clause(expr, PVC_INCLUDE_AGGREGATES | PVC_INCLUDE_WINDOWFUNCS | PVC_INCLUDE_PLACEHOLDERS);
}

// ---- references to children ----

/// The column of a child that holds the expression, or null.
static Node* find_column(const Node* expr, List* tlist, Index varno) {
  for (TargetEntry* entry : each<TargetEntry>(tlist))
    if (equal(entry->expr, expr)) return as_node(makeVarFromTargetEntry(varno, entry));
  return nullptr;
}

static List* tlist_of(const Plan* plan) { return plan ? plan->targetlist : NIL; }

static Node* fix_refs(Node* node, void* context) {
  // These hold no references, so the node itself is returned, not a copy.
  if (!node || IsA(node, Const) || IsA(node, IntList)) return node;
  Plan* plan = static_cast<Plan*>(context);
  if (IsA(node, NestLoopParam)) {
    // The parameter's number stays; its value is what has to be found among the children's
    // columns.
    NestLoopParam* param = makeNode(NestLoopParam);
    *param = *reinterpret_cast<NestLoopParam*>(node);
    param->paramval = reinterpret_cast<Var*>(fix_refs(as_node(param->paramval), context));
    return as_node(param);
  }
  // An Append is matched against its own target list; what isn't there goes on to the steps below.
  if (IsA(plan, Append))
    if (Node* column = find_column(node, plan->targetlist, OUTER_VAR)) return column;
  if (IsA(plan, SubqueryScan) && IsA(node, Var)) {
    Var* var = copyObject(reinterpret_cast<Var*>(node));
    // The column number stays as it is: column 3 of the subquery is column 3 of the outer row.
    var->varno = OUTER_VAR;
    var->varnoold = 0;
    var->varoattno = 0;
    return as_node(var);
  }
  // Tried before descending, so that a sum the child has already computed is read and not computed
  // again. If both children have the expression, the outer one is taken.
  if (Node* column = find_column(node, tlist_of(outerPlan(plan)), OUTER_VAR)) return column;
  if (Node* column = find_column(node, tlist_of(innerPlan(plan)), INNER_VAR)) return column;
  return expression_tree_mutator(node, fix_refs, context);
}

Node* fix_custom_expr_refs(Node* expr, Plan* plan) { return fix_refs(expr, plan); }

// ---- parameters ----

static bool collect_params(Node* node, void* context) {
  if (!node) return false;
  if (IsA(node, Param)) {
    List*& params = *static_cast<List**>(context);
    // The tree's own node is added, not a copy, and a parameter used twice is listed twice.
    params = lappend(params, node);
    return false;
  }
  // The general walker doesn't take a RestrictInfo, so its clause is entered by hand.
  if (IsA(node, RestrictInfo)) return collect_params(as_node(reinterpret_cast<RestrictInfo*>(node)->clause), context);
  return expression_tree_walker(node, collect_params, context);
}

List* extract_custom_params(Node* expr, List* params) {
  collect_params(expr, &params);
  return params;
}

static Node* replace_params(Node* node, void* context) {
  if (!node) return nullptr;
  PlannerInfo* root = static_cast<PlannerInfo*>(context);
  if (IsA(node, Var)) {
    Var* var = reinterpret_cast<Var*>(node);
    Assert(var->varlevelsup == 0);
    // Columns of the plan's own relations stay as they are; curOuterRels has those that the
    // enclosing loops supply.
    if (!bms_is_member(static_cast<int>(var->varno), root->curOuterRels)) return node;
    return as_node(replace_nestloop_param_var(root, var));
  }
  if (IsA(node, PlaceHolderVar)) {
    PlaceHolderVar* placeholder = reinterpret_cast<PlaceHolderVar*>(node);
    Assert(placeholder->phlevelsup == 0);
    // It comes from outside only if all of it does.
    if (bms_overlap(placeholder->phrels, root->curOuterRels) &&
        bms_is_subset(find_placeholder_info(root, placeholder, false)->ph_eval_at, root->curOuterRels))
      return as_node(replace_nestloop_param_placeholdervar(root, placeholder));
  }
  return expression_tree_mutator(node, replace_params, context);
}

Node* replace_nestloop_params(PlannerInfo* root, Node* expr) { return replace_params(expr, root); }

List* with_nestloop_params(PlannerInfo* root, const Path* path, List* exprs) {
  return path->param_info ? reinterpret_cast<List*>(replace_nestloop_params(root, as_node(exprs))) : exprs;
}
