#pragma once
// Target lists of plans, and what their references mean in the node that evaluates them.

#include "host/host.h"

/// One entry for each expression that the path delivers.
List* build_path_tlist(PlannerInfo* root, Path* path);
/// For a node that delivers rows without columns: one constant.
List* build_dummy_path_tlist();

/// The expression, referring to the rows of the plan's children.
Node* fix_custom_expr_refs(Node* expr, Plan* plan);
inline List* fix_custom_expr_refs(List* exprs, Plan* plan) {
  return reinterpret_cast<List*>(fix_custom_expr_refs(reinterpret_cast<Node*>(exprs), plan));
}

/// Appends the parameters in the expression to the list.
List* extract_custom_params(Node* expr, List* params);

/// References to relations outside of the plan become parameters, which the enclosing nested loop sets.
Node* replace_nestloop_params(PlannerInfo* root, Node* expr);
