// The planner's records of relations, and the columns that each must deliver.

#include <utility>

#include "host/catalog/tables.hpp"
#include "host/planner/stages.hpp"

// Builds the planner's record for each relation of a query and tracks which columns each must
// still deliver. Partitions are first appended to the range table as entries of their own; then
// the arrays are sized, and records are built from the named relations down to their partitions.
// Range table numbers start at 1 and index these arrays directly, so slot 0 stays unused and a
// number outside the range is an error here. Subqueries are planned while their record is built,
// and the columns they want from neighbours are registered as needed.
RelOptInfo* find_base_rel(PlannerInfo* root, int relid) {
  if (relid < 1 || relid >= root->simple_rel_array_size) elog(ERROR, "no relation entry for relid %d", relid);
  return root->simple_rel_array[relid];
}

RelOptInfo* fetch_upper_rel(PlannerInfo* root, UpperRelationKind kind, Relids relids) {
  // There is one record for each kind and set of relations, made at the first request; later calls
  // get the same one.
  for (RelOptInfo* rel : host::each<RelOptInfo>(root->upper_rels[kind]))
    if (bms_equal(rel->relids, relids)) return rel;
  RelOptInfo* rel = makeNode(RelOptInfo);
  rel->reloptkind = RELOPT_UPPER_REL;
  rel->relids = bms_copy(relids);
  // Fast startup matters only if a part of the result is to be fetched.
  rel->consider_startup = root->tuple_fraction > 0;
  rel->reltarget = create_empty_pathtarget();
  root->upper_rels[kind] = lappend(root->upper_rels[kind], rel);
  return rel;
}

namespace host {
namespace {

// A column stays needed until all relations in `until` are joined; a null set means that it is
// needed to the very end.
struct NeededColumn {
  Var* column;
  Relids until;
};

/// Appends entries for the partitions of that one, and for theirs.
void expand_partitions(PlannerInfo* root, Index parent) {
  // A reference, so that entries appended here and in the recursion land in the query itself.
  List*& rtable = root->parse->rtable;
  if (!rt_fetch(parent, rtable)->inh) return;
  for (Table* partition : each<Table>(table(rt_fetch(parent, rtable)->relid)->partitions->tables)) {
    RangeTblEntry* entry = copyObject(rt_fetch(parent, rtable));
    entry->relid = partition->rd_id;
    entry->relkind = partition->rd_rel->relkind;
    entry->eref = pstrdup(RelationGetRelationName(partition));
    // Set only if the partition is itself partitioned, which ends the recursion at the leaves.
    entry->inh = partition->partitions != nullptr;
    rtable = lappend(rtable, entry);
    AppendRelInfo* info = makeNode(AppendRelInfo);
    *info = {T_AppendRelInfo, parent, static_cast<Index>(list_length(rtable))};
    root->append_rel_list = lappend(root->append_rel_list, info);
    // Goes deep before wide: if table 1 has partitions A and B, and A has A1, the entries are A 2,
    // A1 3 and B 4.
    expand_partitions(root, info->child_relid);
  }
}

// Needed ahead because partitions are built recursively: build_relation reaches
// describe_partitions, which calls it for each child.
RelOptInfo* build_relation(PlannerInfo* root, Index index, const RelOptInfo* parent);

void describe_partitions(PlannerInfo* root, RelOptInfo* rel, Partitions* partitions) {
  rel->part_scheme = &partitions->scheme;
  rel->boundinfo = &partitions->bounds;
  rel->part_rels = allocate<RelOptInfo*>(list_length(partitions->tables));
  rel->partitioned_child_rels = list_make1_int(rel->relid);
  for (AppendRelInfo* info : each<AppendRelInfo>(root->append_rel_list)) {
    if (info->parent_relid != rel->relid) continue;
    // Children come in the order in which expand_partitions appended them, which is that of the
    // partition list, so positions in part_rels match it.
    RelOptInfo* child = rel->part_rels[rel->nparts++] = build_relation(root, info->child_relid, rel);
    rel->partitioned_child_rels = joined(rel->partitioned_child_rels, child->partitioned_child_rels);
  }
}

void describe_table(PlannerInfo* root, RelOptInfo* rel, const Table* relation) {
  rel->tuples = relation->rows;
  rel->pages = static_cast<uint32>(relation->rd_rel->relpages);
  rel->relshardid = relation->rd_rel->relshardid;
  // A partitioned table stops here and gets no index list; its partitions get their own.
  if (relation->partitions) return describe_partitions(root, rel, relation->partitions);
  for (Relation index : each<RelationData>(relation->indexes))
    rel->indexlist = lappend(rel->indexlist, describe_index(rel, index));
}

/// What a lateral one wants from other relations must stay with them until it is joined.
void plan_subquery(PlannerInfo* root, RelOptInfo* rel, Query* subquery) {
  rel->subroot = plan_level(root->glob, subquery, root);
  rel->tuples = final_relation(rel->subroot)->cheapest_total_path->rows;
  // Planning the subquery has left its requests for this level's values here. They move to the
  // relation, and the list is empty for the next one.
  rel->subplan_params = std::exchange(root->plan_params, NIL);
  for (NestLoopParam* param : each<NestLoopParam>(rel->subplan_params)) {
    rel->lateral_relids = bms_add_member(rel->lateral_relids, param->paramval->varno);
    // The column must be delivered until this relation is in the join, as the subquery reads it as
    // a parameter.
    need_columns(root, param->paramval, rel->relids);
  }
}

RelOptInfo* build_relation(PlannerInfo* root, Index index, const RelOptInfo* parent) {
  RangeTblEntry* entry = root->simple_rte_array[index] = rt_fetch(index, root->parse->rtable);
  RelOptInfo* rel = root->simple_rel_array[index] = makeNode(RelOptInfo);
  rel->reloptkind = parent ? RELOPT_OTHER_MEMBER_REL : RELOPT_BASEREL;
  rel->relid = index;
  rel->relids = bms_make_singleton(index);
  // Passes the topmost ancestor down, so a partition of a partition names the root table and not
  // its direct parent.
  if (parent) rel->top_parent_relids = parent->top_parent_relids ? parent->top_parent_relids : parent->relids;
  rel->rtekind = entry->rtekind;
  rel->consider_startup = root->tuple_fraction > 0;
  rel->reltarget = create_empty_pathtarget();
  if (entry->rtekind == RTE_RELATION)
    describe_table(root, rel, table(entry->relid));
  else
    plan_subquery(root, rel, entry->subquery);
  return rel;
}

}  // namespace

void build_base_relations(PlannerInfo* root) {
  Index named = list_length(root->parse->rtable);
  // Must come before the arrays are sized, as it lengthens the range table. `named` was taken
  // before, so the appended entries aren't expanded twice.
  for (Index index = 1; index <= named; index++) expand_partitions(root, index);
  root->simple_rel_array_size = list_length(root->parse->rtable) + 1;
  root->simple_rel_array = allocate<RelOptInfo*>(root->simple_rel_array_size);
  root->simple_rte_array = allocate<RangeTblEntry*>(root->simple_rel_array_size);
  // Only the named relations start here; records of partitions are built through their parents.
  for (Index index = 1; index <= named; index++) build_relation(root, index, nullptr);
}

// The set is kept by pointer, not copied, so it must not change or be freed while columns are
// being looked up.
void need_columns(PlannerInfo* root, const void* expr, Relids until) {
  for (Var* column : each<Var>(pull_var_clause(as<Node>(expr), PVC_RECURSE_AGGREGATES))) {
    NeededColumn* needed = allocate<NeededColumn>();
    *needed = {column, until};
    root->needed_columns = lappend(root->needed_columns, needed);
  }
}

PathTarget* needed_target(PlannerInfo* root, Relids relids) {
  PathTarget* target = create_empty_pathtarget();
  // A column of relation 1 with `until` {1, 2} is part of the target for {1}, but no longer for
  // {1, 2}, where its last use has been served.
  for (NeededColumn* needed : each<NeededColumn>(root->needed_columns))
    if (bms_is_member(needed->column->varno, relids) && (!needed->until || !bms_is_subset(needed->until, relids)))
      add_new_column_to_pathtarget(target, &needed->column->xpr);
  return set_pathtarget_cost_width(root, target);
}

}  // namespace host
