// Partitioned tables: what is asked of the whole is asked of each partition, and their rows are appended.

#include <span>

#include "host/planner/stages.hpp"

using namespace host;

// Plans a partitioned table as an append of its partitions. add_partitioned_paths first plans the
// partitions with the parent's target, restrictions and join clauses, which for_partition
// translates: it looks up the partition's AppendRelInfo and adjust_appendrel_attrs swaps the
// parent's range-table index for the child's. It then builds an append for the outer relations of
// each child path. append_partitions and path_needing call each other to descend through nested
// partitioning. They read the partitions' path lists, so planning the partitions has to come
// first.
AppendRelInfo** find_appinfos_by_relids(PlannerInfo* root, Relids relids, int* nappinfos) {
  AppendRelInfo** found = allocate<AppendRelInfo*>(bms_num_members(relids));
  *nappinfos = 0;
  for (AppendRelInfo* info : each<AppendRelInfo>(root->append_rel_list))
    if (bms_is_member(info->child_relid, relids)) found[(*nappinfos)++] = info;
  // A relid that is nobody's child in append_rel_list leaves the count short and ends in this
  // error.
  if (*nappinfos != bms_num_members(relids)) elog(ERROR, "did not find all requested child rels in append_rel_list");
  return found;
}

Node* adjust_appendrel_attrs(PlannerInfo* root, Node* node, int nappinfos, AppendRelInfo** appinfos) {
  // Relations that are not among the parents keep their number, so a join clause still names the
  // other table correctly.
  auto translated = [=](Index relid) {
    for (const AppendRelInfo* info : std::span(appinfos, nappinfos))
      if (relid == info->parent_relid) return info->child_relid;
    return relid;
  };
  return rewrite(node, [=](Node* part) -> void* {
    if (IsA(part, Var)) {
      Var* var = copyObject(as<Var>(part));
      // The varattno stays as it was: a column must have the same number in the partition as in
      // its parent.
      var->varno = var->varnoold = translated(var->varno);
      return var;
    }
    if (!IsA(part, RestrictInfo)) return nullptr;
    RestrictInfo* copy = makeNode(RestrictInfo);
    *copy = *as<RestrictInfo>(part);
    // The clause and the relid sets below must change together, as the planner reads the sets in
    // place of the clause. With parent 1 and child 4, a join clause over {1,3} gets the set {3,4}.
    copy->clause = as<Expr>(adjust_appendrel_attrs(root, as<Node>(copy->clause), nappinfos, appinfos));
    for (Relids* set : {&copy->clause_relids, &copy->required_relids, &copy->outer_relids, &copy->nullable_relids,
                        &copy->left_relids, &copy->right_relids}) {
      // Built from empty, because the struct copy still shares its sets with the parent's clause,
      // and adding members in place would alter that one.
      Relids relids = nullptr;
      for (int relid : members(*set)) relids = bms_add_member(relids, translated(relid));
      *set = relids;
    }
    return copy;
  });
}

namespace host {
namespace {

Path* path_needing(PlannerInfo* root, RelOptInfo* rel, Relids required_outer);

Path* append_partitions(PlannerInfo* root, RelOptInfo* rel, Relids required_outer) {
  List* subpaths = NIL;
  for (RelOptInfo* partition : std::span(rel->part_rels, rel->nparts)) {
    if (is_dummy_rel(partition)) continue;
    Path* path = path_needing(root, partition, required_outer);
    // A partition that is partitioned itself comes back as an append. Its children are taken over
    // instead, so the result is one flat append: leaves A and B under one partition plus a leaf C
    // give three subpaths.
    subpaths = IsA(path, AppendPath) ? joined(subpaths, as<AppendPath>(path)->subpaths) : lappend(subpaths, path);
  }
  return create_append_path(root, rel, subpaths, required_outer);
}

/// All children of an append apply the same join clauses: one that needs fewer relations won't do.
Path* path_needing(PlannerInfo* root, RelOptInfo* rel, Relids required_outer) {
  Path* best = get_cheapest_path_for_pathkeys(rel->pathlist, NIL, required_outer, TOTAL_COST, false);
  // The cheapest path may need fewer relations than were offered, so the sets are compared and,
  // where they differ, a path for exactly this set is made.
  if (bms_equal(PATH_REQ_OUTER(best), required_outer)) return best;
  return rel->part_scheme ? append_partitions(root, rel, required_outer) : create_scan_path(root, rel, required_outer);
}

void plan_partition(PlannerInfo* root, const RelOptInfo* parent, RelOptInfo* partition, bool pruned) {
  partition->reltarget = target_for_partition(root, partition, parent->reltarget);
  partition->baserestrictinfo = as<List>(for_partition(root, partition, parent->baserestrictinfo));
  partition->joininfo = as<List>(for_partition(root, partition, parent->joininfo));
  add_partition_members(root, parent, partition);
  // A pruned partition still goes through the steps around this one, but add_partitioned_paths
  // skips it afterwards.
  if (pruned) mark_dummy(partition);
  plan_base_relation(root, partition);
}

}  // namespace

Node* for_partition(PlannerInfo* root, const RelOptInfo* partition, const void* expr) {
  int count;
  AppendRelInfo** infos = find_appinfos_by_relids(root, partition->relids, &count);
  return adjust_appendrel_attrs(root, as<Node>(expr), count, infos);
}

PathTarget* target_for_partition(PlannerInfo* root, const RelOptInfo* partition, PathTarget* target) {
  PathTarget* copy = copy_pathtarget(target);
  copy->exprs = as<List>(for_partition(root, partition, target->exprs));
  return copy;
}

Path* create_append_path(PlannerInfo* root, RelOptInfo* rel, List* subpaths, Relids required_outer) {
  AppendPath* append = makeNode(AppendPath);
  append->path.pathtype = T_Append;
  append->path.parent = rel;
  append->path.pathtarget = rel->reltarget;
  append->path.param_info = get_baserel_parampathinfo(root, rel, required_outer);
  if (rel->part_scheme) append->partitioned_rels = list_make1(rel->partitioned_child_rels);
  append->subpaths = subpaths;
  // Subpaths from this index on would be partial ones; the list's length says that there are none.
  append->first_partial_path = list_length(subpaths);
  // Comes after the subpaths are set, since the costs and rows are summed from them.
  cost_append(append);
  return &append->path;
}

void add_partitioned_paths(PlannerInfo* root, RelOptInfo* rel) {
  // Holds positions in part_rels, not range-table indexes.
  Bitmapset* unpruned = unpruned_partitions(root, rel);
  List* child_paths = NIL;
  rel->rows = 0;
  for (int position = 0; position < rel->nparts; position++) {
    RelOptInfo* partition = rel->part_rels[position];
    plan_partition(root, rel, partition, !bms_is_member(position, unpruned));
    if (is_dummy_rel(partition)) continue;
    rel->rows += partition->rows;
    child_paths = joined(child_paths, partition->pathlist);
  }
  // With every partition empty or pruned, the whole table is marked as empty and gets no append.
  if (!child_paths) return mark_dummy(rel);
  // One append for each set of outer relations that a partition has a use for. Those that come twice lose.
  for (Path* path : each<Path>(child_paths)) add_own_path(rel, append_partitions(root, rel, PATH_REQ_OUTER(path)));
}

}  // namespace host
