/*
 * Plans UNION and UNION ALL as one append over the branches, with a CustomUnique above it where
 * duplicates have to go. At the stage of set operations the hook hands leaves to the subquery
 * scan. For a union it looks up the operation that the relation stands for and flattens nested
 * unions into one list of children. From that list come a remote path, if one shard holds all the
 * children, and local paths.
 */
#include "cshim/kinds/custom_union.h"

#include "cshim/kinds/custom_append.h"
#include "cshim/kinds/custom_motion.h"
#include "cshim/kinds/custom_subquery.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"

using Kind = CustomNode<CustomUnique>;

// ---- the tree of set operations ----

static SetOperationStmt* as_operation(Node* node) {
  return IsA(node, SetOperationStmt) ? reinterpret_cast<SetOperationStmt*>(node) : nullptr;
}

/// The leaves below a node.
static Relids get_setop_relids(Node* node) {
  if (SetOperationStmt* operation = as_operation(node))
    return bms_union(get_setop_relids(operation->larg), get_setop_relids(operation->rarg));
  return bms_make_singleton(reinterpret_cast<RangeTblRef*>(node)->rtindex);
}

/// The operation whose result the relation is, or null.
static SetOperationStmt* get_setop_node(Node* node, const RelOptInfo* rel) {
  SetOperationStmt* operation = as_operation(node);
  // The search goes from the top down and stops at the first operation whose leaves all lie in the
  // relation. In (1 UNION 2) UNION 3, the relation {1, 2} fails at the top, which also has 3, and
  // matches on the left. A leaf gives null.
  if (!operation || bms_is_subset(get_setop_relids(node), rel->relids)) return operation;
  SetOperationStmt* left = get_setop_node(operation->larg, rel);
  return left ? left : get_setop_node(operation->rarg, rel);
}

/// The relations that the union appends, from left to right. A union below it that does nothing which this one doesn't
/// is part of it.
static List* get_setop_children(PlannerInfo* root, const SetOperationStmt* top, Node* node) {
  SetOperationStmt* operation = as_operation(node);
  if (!operation) return list_make1(find_base_rel(root, reinterpret_cast<RangeTblRef*>(node)->rtindex));
  // A UNION (B UNION ALL C) becomes A, B, C, since the outer union removes all duplicates anyway.
  // In A UNION ALL (B UNION C) the inner union stays a relation of its own, or its duplicates
  // would come through. So does one with other column types.
  if (operation->op != top->op || (top->all && !operation->all) || !equal(operation->colTypes, top->colTypes))
    return list_make1(fetch_upper_rel(root, UPPERREL_SETOP, get_setop_relids(node)));
  List* left = get_setop_children(root, top, operation->larg);
  return list_concat(left, get_setop_children(root, top, operation->rarg));
}

// ---- paths ----

static Path* union_over(RelOptInfo* rel, Path* append, const SetOperationStmt* operation) {
  if (operation->all) return append;
  Path* unique = &Kind::path_over(rel, append)->path;
  unique->pathtarget = rel->reltarget;
  unique->rows = rel->rows;
  // The node is priced as if it returned nothing before its whole input is read, and it promises
  // no order, whatever the append had.
  unique->startup_cost = unique->total_cost;
  unique->pathkeys = NIL;
  return unique;
}

static void custom_union_add_remote_path(PlannerInfo* root, RelOptInfo* rel, const SetOperationStmt* operation,
                                         List* children) {
  Oid shard = linitial_node(RelOptInfo, children)->relshardid;
  List* subpaths = NIL;
  Relids required_outer = nullptr;
  for (RelOptInfo* child : each<RelOptInfo>(children)) {
    Path* subpath = cheapest_remote_path(child);
    // Any child without a shard, on another shard or without a remote path ends the attempt. The
    // relation is changed only after the loop, so giving up leaves it as it was.
    if (shard == InvalidOid || child->relshardid != shard || !subpath) return;
    subpaths = lappend(subpaths, subpath);
    required_outer = bms_add_members(required_outer, PATH_REQ_OUTER(subpath));
  }
  rel->relshardid = shard;
  Path* path = union_over(rel, create_custom_append_path(root, rel, subpaths, required_outer, NIL), operation);
  create_custom_motion_path(rel, path, shard);
  add_remote_custom_path(rel, path);
}

static void custom_union_add_path(PlannerInfo* root, RelOptInfo* rel, const SetOperationStmt* operation,
                                  List* children) {
  // The bare appends compete in a relation of their own. Put straight into the union's, an append
  // for a plain UNION could win there and return duplicates.
  RelOptInfo* appended = make_internal_grouping_rel(root, rel, rel->reltarget);
  add_custom_paths_to_append_rel(root, appended, children);
  for (Path* append : each<Path>(appended->pathlist)) add_path(rel, union_over(rel, append, operation));
}

static void custom_union_add_paths(PlannerInfo* root, UpperRelationKind stage, RelOptInfo*, RelOptInfo* rel, void*) {
  if (stage != UPPERREL_SETOP || root->hasRecursion) return;
  if (!rel->reltarget->exprs || !custom_support_targets(rel->reltarget)) return;
  // The casts that a union above asks of this one are in the host's own paths only.
  if (!equal(linitial_node(Path, rel->pathlist)->pathtarget->exprs, rel->reltarget->exprs)) return;
  // The leaves are base relations and have a relid; the results of set operations have 0.
  if (rel->relid != 0) return add_custom_subquery_paths(root, rel);

  SetOperationStmt* operation = get_setop_node(root->parse->setOperations, rel);
  if (!operation || operation->op != SETOP_UNION) return;
  // Removing duplicates compares whole rows, so the engine must be able to group by each column.
  // UNION ALL compares nothing.
  if (!operation->all && !custom_support_grouping(rel->reltarget->exprs)) return;
  List* children = get_setop_children(root, operation, as_node(operation));
  custom_union_add_remote_path(root, rel, operation, children);
  custom_union_add_path(root, rel, operation, children);
}

void register_create_union_paths_hook() { install_hook<custom_union_add_paths>(create_upper_paths_hook); }

Plan* CustomUnique::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List*, List* children) {
  // Like a projection, the node needs no private data beyond its target list over the append's
  // rows.
  return with_projection(Kind::new_plan(root, path, tlist, only_subplan(path, children)));
}
