// From a query to its best path, level by level and stage by stage.

#include <span>

#include "host/planner/stages.hpp"

// Takes a query to a finished statement. plan_level plans one query level in a fixed order:
// preprocessing, targets and sort keys, then FROM with any grouping or the set operation, then
// ORDER BY, then LIMIT. Each stage hands a relation with its paths to the next, and finish_stage
// lets a hook add paths before the cheapest are chosen. plan_query turns the cheapest path of the
// top level into a plan and completes it together with the subplans. The hooks start out null and
// are called only when set.
set_rel_pathlist_hook_type set_rel_pathlist_hook;
set_join_pathlist_hook_type set_join_pathlist_hook;
create_upper_paths_hook_type create_upper_paths_hook;

namespace host {
namespace {

/// Without FROM there is one row, or none.
RelOptInfo* plan_no_relation(PlannerInfo* root, PathTarget* target) {
  RelOptInfo* rel = makeNode(RelOptInfo);
  rel->reloptkind = RELOPT_BASEREL;
  // Empty only until apply_target puts the real target here; the path below has it from the start.
  rel->reltarget = create_empty_pathtarget();
  rel->rows = 1;
  ResultPath* path = makeNode(ResultPath);
  path->path.pathtype = T_Result;
  path->path.parent = rel;
  path->path.pathtarget = target;
  path->path.rows = 1;
  path->path.total_cost = cpu_tuple_cost + target->cost.per_tuple;
  // There is no relation on which WHERE could be placed, so the path itself checks it and delivers
  // no row when it fails.
  path->quals = root->parse->quals;
  add_path(rel, &path->path);
  return rel;
}

RelOptInfo* plan_from(PlannerInfo* root, PathTarget* target) {
  if (!root->parse->jointree) return plan_no_relation(root, target);
  root->all_baserels = relations_in(root->parse->jointree);
  need_columns(root, list_make2(root->processed_tlist, root->parse->havingQual), nullptr);
  build_base_relations(root);
  place_restrictions(root);
  // Comes after the restrictions are placed, because matching clauses to indexes reads them from
  // the relation, and before plan_joins, which combines the paths made here.
  for (int relid : members(root->all_baserels)) plan_base_relation(root, find_base_rel(root, relid));
  return plan_joins(root);
}

/// So far the paths have delivered bare columns. From now on they, and those of partitions, compute the target.
void apply_target(PlannerInfo* root, RelOptInfo* rel, PathTarget* target) {
  project_paths(root, rel, target);
  rel->reltarget = target;
  // Chosen anew, since computing the target can change what the paths cost.
  set_cheapest(rel);
  if (!IS_PARTITIONED_REL(rel)) return;
  for (RelOptInfo* partition : std::span(rel->part_rels, rel->nparts))
    apply_target(root, partition, target_for_partition(root, partition, target));
}

RelOptInfo* plan_select(PlannerInfo* root) {
  bool grouped = is_grouped(root->parse);
  // Must be set before plan_from: with NIL, truncate_useless_pathkeys returns NIL for any order,
  // so the joins below a grouping claim none.
  root->query_pathkeys = grouped ? NIL : root->sort_pathkeys;  // a grouping keeps no order
  PathTarget* target = grouped ? grouping_input(root) : root->upper_targets[UPPERREL_FINAL];
  RelOptInfo* rel = plan_from(root, target);
  apply_target(root, rel, target);
  return grouped ? plan_grouping(root, rel) : rel;
}

}  // namespace

PlannerInfo* plan_level(PlannerGlobal* glob, Query* query, PlannerInfo* parent) {
  PlannerInfo* root = makeNode(PlannerInfo);
  root->parse = query;
  root->glob = glob;
  root->parent_root = parent;
  root->query_level = parent ? parent->query_level + 1 : 1;
  preprocess_query(root);
  root->processed_tlist = query->targetList;
  // Both stages share one target object, so a change made through one is seen by the other.
  root->upper_targets[UPPERREL_FINAL] = root->upper_targets[UPPERREL_GROUP_AGG] = make_target(query->targetList);
  // LIMIT 10 OFFSET 20 gives 30 rows, a limit not yet known gives the fraction 0.1, and 0 means
  // all rows. Join relations read this to decide whether startup cost matters.
  root->tuple_fraction = fraction_fetched(query);
  root->sort_pathkeys = make_sort_pathkeys(root);

  RelOptInfo* rel = query->setOperations ? plan_unions(root) : plan_select(root);
  if (query->sortClause) rel = plan_order(root, rel);
  // Runs without a LIMIT too, because it fills the final relation from which plan_query takes its
  // path.
  plan_limit(root, rel);
  return root;
}

void finish_stage(PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input, RelOptInfo* output, void* extra) {
  if (create_upper_paths_hook) create_upper_paths_hook(root, stage, input, output, extra);
  set_cheapest(output);
}

PlannedStmt* plan_query(Query* query) {
  PlannerGlobal* glob = makeNode(PlannerGlobal);
  PlannerInfo* root = plan_level(glob, query, nullptr);
  Plan* top = create_plan(root, final_relation(root)->cheapest_total_path);
  // Before the references: these may hide a parameter in an expression that a node below has computed.
  for (Plan* plan : each<Plan>(glob->subplans)) finalize_parameters(plan, glob->subplans);
  finalize_parameters(top, glob->subplans);

  PlannedStmt* statement = makeNode(PlannedStmt);
  statement->planTree = set_plan_references(root, top);
  ListCell *plan, *subroot;
  forboth(plan, glob->subplans, subroot, glob->subroots) {
    // Each subplan is completed with the root of its own level, found at the same position in
    // subroots. The cell is overwritten, so the list handed to the statement below already has the
    // completed plans.
    lfirst(plan) = set_plan_references(lfirst_node(PlannerInfo, subroot), lfirst_node(Plan, plan));
  }
  statement->rtable = glob->finalrtable;
  statement->subplans = glob->subplans;
  statement->paramExecTypes = glob->paramExecTypes;
  return statement;
}

}  // namespace host
