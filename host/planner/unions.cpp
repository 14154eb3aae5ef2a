// UNION and UNION ALL. The columns of a union are references with `varno` 0.

#include "host/planner/stages.hpp"
#include "host/sql/coercion.hpp"

namespace host {
namespace {

RelOptInfo* plan_operand(PlannerInfo* root, const Node* operand, const SetOperationStmt* above);

PathTarget* columns_of(const SetOperationStmt* op) {
  List* tlist = NIL;
  for (int i = 0; i < list_length(op->colTypes); i++)
    tlist = append_entry(tlist, makeVar(0, static_cast<AttrNumber>(i + 1), list_nth_oid(op->colTypes, i),
                                        list_nth_int(op->colTypmods, i), list_nth_oid(op->colCollations, i), 0));
  return make_target(tlist);
}

/// The first expressions, each as the type of the union's column.
PathTarget* as_columns_of(const SetOperationStmt* op, List* exprs) {
  List* tlist = NIL;
  for (Oid type : each<Oid>(op->colTypes))
    tlist = append_entry(tlist, coerce(list_nth_node(Expr, exprs, list_length(tlist)), type));
  return make_target(tlist);
}

RelOptInfo* plan_leaf(PlannerInfo* root, int index, const SetOperationStmt* above) {
  RelOptInfo* rel = find_base_rel(root, index);
  List* columns = NIL;
  for (TargetEntry* entry : each<TargetEntry>(rel->subroot->processed_tlist))  // a constant is worth knowing above
    columns = lappend(columns, IsA(entry->expr, Const) ? entry->expr : &makeVarFromTargetEntry(index, entry)->xpr);
  rel->reltarget = as_columns_of(above, columns);
  rel->rows = rel->tuples;
  add_path(rel,
           &create_subqueryscan_path(root, rel, final_relation(rel->subroot)->cheapest_total_path, NIL, nullptr)->path);
  return rel;
}

/// The cheapest paths of the operands, from the left. A union below is merged where that changes nothing.
List* operand_paths(PlannerInfo* root, const Node* operand, const SetOperationStmt* top) {
  const SetOperationStmt* op = if_is(SetOperationStmt, operand);
  if (!op || (top->all && !op->all) || !equal(op->colTypes, top->colTypes))
    return list_make1(plan_operand(root, operand, top)->cheapest_total_path);
  List* left = operand_paths(root, op->larg, top);
  return list_concat(left, operand_paths(root, op->rarg, top));
}

/// Where the union above has other types, the casts go on top of the server's own path. The relation's target has none.
RelOptInfo* plan_union(PlannerInfo* root, const SetOperationStmt* op, const SetOperationStmt* above) {
  List* subpaths = operand_paths(root, as<Node>(op), op);
  RelOptInfo* rel = fetch_upper_rel(root, UPPERREL_SETOP, relations_in(as<Node>(op)));
  rel->reltarget = columns_of(op);
  Path* path = create_append_path(root, rel, subpaths, nullptr);
  if (!op->all) {
    path = create_upper_path(T_Unique, rel, path);
    cost_sort(path, root, NIL, path->total_cost, path->rows, path->pathtarget->width, 0, work_mem, -1);
  }
  rel->rows = path->rows;
  add_own_path(rel, path);
  if (!equal(op->colTypes, above->colTypes)) project_paths(root, rel, as_columns_of(above, rel->reltarget->exprs));
  return rel;
}

RelOptInfo* plan_operand(PlannerInfo* root, const Node* operand, const SetOperationStmt* above) {
  const RangeTblRef* leaf = if_is(RangeTblRef, operand);
  RelOptInfo* rel =
      leaf ? plan_leaf(root, leaf->rtindex, above) : plan_union(root, as<SetOperationStmt>(operand), above);
  finish_stage(root, UPPERREL_SETOP, nullptr, rel);
  return rel;
}

}  // namespace

RelOptInfo* plan_unions(PlannerInfo* root) {
  build_base_relations(root);
  return plan_operand(root, root->parse->setOperations, as<SetOperationStmt>(root->parse->setOperations));
}

}  // namespace host
