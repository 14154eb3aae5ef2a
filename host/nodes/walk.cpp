// Walks over expressions.

#include "host/nodes/node_table.hpp"
#include "host/nodes/traversal.hpp"

using host::as;
using host::each;
using host::Field;
using host::FieldKind;

namespace {

// Walks and copies expression trees by the field table of each node type, with no case for every
// type. expression_tree_walker and expression_tree_mutator go down one level only: they call the
// callback on each child, and the callback calls them again to go deeper, as collect_vars does. A
// walker's true ends the whole walk, while a mutator's result replaces the child in a copy. A node
// that is neither a list nor an expression raises an error.
const host::NodeType& expression_type(const Node* node) {
  const host::NodeType& type = host::node_type(node);
  if (!type.expression) elog(ERROR, "a %s is no expression", type.name);
  return type;
}

struct VarCollector {
  List* vars;
  int flags;
};

bool collect_vars(Node* node, void* context) {
  VarCollector* collector = static_cast<VarCollector*>(context);
  // With neither set, an ordinary node is just walked through. For aggregates and placeholders the
  // caller must choose one by a flag, or meeting them is an error.
  int include = 0, recurse = 0;
  switch (node->type) {
    case T_Var:
      if (as<Var>(node)->varlevelsup != 0) elog(ERROR, "Upper-level Var found where not expected");
      include = 1;
      break;
    case T_Aggref:
      include = collector->flags & PVC_INCLUDE_AGGREGATES;
      recurse = collector->flags & PVC_RECURSE_AGGREGATES;
      if (!include && !recurse) elog(ERROR, "Aggref found where not expected");
      break;
    case T_PlaceHolderVar:
      include = collector->flags & PVC_INCLUDE_PLACEHOLDERS;
      recurse = collector->flags & PVC_RECURSE_PLACEHOLDERS;
      if (!include && !recurse) elog(ERROR, "PlaceHolderVar found where not expected");
      break;
    default:
      break;
  }
  // A collected node isn't entered. For sum(a), the include flag gives the Aggref alone, the
  // recurse flag gives a; with both, include wins. A Var that occurs twice is listed twice.
  if (include) {
    collector->vars = lappend(collector->vars, node);
    return false;
  }
  return expression_tree_walker(node, collect_vars, context);
}

}  // namespace

bool expression_tree_walker(Node* node, expression_walker walker, void* context) {
  // Lists of numbers have no nodes to visit.
  if (!node || node->type == T_IntList || node->type == T_OidList) return false;
  if (node->type == T_List) {
    for (Node* element : each<Node>(as<List>(node)))
      if (element && walker(element, context)) return true;
    return false;
  }
  return expression_type(node).any_field([=](const Field& field) {
    if (field.kind != FieldKind::Node) return false;
    Node* child = field.in<Node*>(node);
    return child && walker(child, context);
  });
}

Node* expression_tree_mutator(Node* node, expression_mutator mutator, void* context) {
  if (!node) return nullptr;
  if (node->type == T_IntList || node->type == T_OidList) return static_cast<Node*>(copyObjectImpl(node));
  if (node->type == T_List) {
    // The cells are copied first, so that the new elements don't end up in the original list.
    List* copy = list_copy(as<List>(node));
    ListCell* cell;
    foreach (cell, copy) {
      if (lfirst(cell)) lfirst(cell) = mutator(static_cast<Node*>(lfirst(cell)), context);
    }
    return as<Node>(copy);
  }
  const host::NodeType& type = expression_type(node);
  // This copy is shallow: sets, strings and other fields that aren't nodes still point to what the
  // original has.
  Node* copy = static_cast<Node*>(memcpy(palloc(type.size), node, type.size));
  type.any_field([=](const Field& field) {
    if (field.kind != FieldKind::Node) return false;
    // A reference into the copy, which still points to the original child here. The mutator reads
    // that child, and its answer is stored in the copy alone.
    Node*& child = field.in<Node*>(copy);
    if (child) child = mutator(child, context);
    return false;
  });
  return copy;
}

List* pull_var_clause(Node* node, int flags) {
  VarCollector collector = {NIL, flags};
  // The root goes to the collector itself, since the walker would show it only the children and
  // miss a bare Var.
  if (node) collect_vars(node, &collector);
  return collector.vars;
}

Relids host::relations_in(const Node* tree) {
  if (auto join = if_is(JoinExpr, tree)) return bms_union(relations_in(join->larg), relations_in(join->rarg));
  if (auto op = if_is(SetOperationStmt, tree)) return bms_union(relations_in(op->larg), relations_in(op->rarg));
  // Whatever is neither a join nor a set operation is taken for a RangeTblRef unchecked, so no
  // other node may be passed.
  return bms_make_singleton(as<RangeTblRef>(tree)->rtindex);
}
