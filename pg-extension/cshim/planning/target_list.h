#pragma once
// Target lists of plans, and what their references mean in the node that evaluates them.

#include "cshim/lists.h"

/// One entry for each expression that the path delivers.
List* build_path_tlist(PlannerInfo* root, Path* path);
/// For a node that delivers rows without columns: one constant.
List* build_dummy_path_tlist();

/// The columns that an expression reads; aggregates and placeholders are columns here.
List* columns_in(Node* expr);

/// The expression, referring to the rows of the plan's children.
Node* fix_custom_expr_refs(Node* expr, Plan* plan);

/// Appends the parameters in the expression to the list.
List* extract_custom_params(Node* expr, List* params);

/// The host sends a node the values of the parameters that it finds in its plan, and doesn't look into the private
/// list. This shows it those of an expression that goes there.
template <class T>
T* with_params_noted(T* expr, CustomScan* plan) {
  linitial(plan->custom_exprs) = extract_custom_params(as_node(expr), linitial_node(List, plan->custom_exprs));
  return expr;
}

/// An expression or a list of them, for the private list of a plan that evaluates it over the rows of its children.
template <class T>
T* over_children(T* expr, CustomScan* plan) {
  return reinterpret_cast<T*>(fix_custom_expr_refs(as_node(with_params_noted(expr, plan)), &plan->scan.plan));
}

/// References to relations outside of the plan become parameters, which the enclosing nested loop sets.
Node* replace_nestloop_params(PlannerInfo* root, Node* expr);
/// The same for a list of expressions of this path, which has such references only if it is parameterised.
List* with_nestloop_params(PlannerInfo* root, const Path* path, List* exprs);
