// GROUP BY and aggregates.

#include "host/planner/stages.hpp"

namespace host {

// Plans the aggregation step in two parts. grouping_input determines what the rows below must
// contain, and plan_grouping puts a single aggregate path over the cheapest input path. That path
// is added before finish_stage is called for the stage.
PathTarget* grouping_input(PlannerInfo* root) {
  const Query* query = root->parse;
  PathTarget* input = create_empty_pathtarget();
  List* others = NIL;
  for (TargetEntry* entry : each<TargetEntry>(query->targetList)) {
    // Grouping expressions are computed below and keep their reference number; of the others, just
    // the columns are needed, including those inside aggregates. For SELECT a + 1, sum(b) GROUP BY
    // a + 1, the input delivers a + 1 and b.
    if (get_sortgroupref_clause_noerr(entry->ressortgroupref, query->groupClause))
      add_column_to_pathtarget(input, entry->expr, entry->ressortgroupref);
    else
      others = lappend(others, entry->expr);
  }
  for (Expr* column : each<Expr>(pull_var_clause(as<Node>(lappend(others, query->havingQual)), PVC_RECURSE_AGGREGATES)))
    add_new_column_to_pathtarget(input, column);
  return set_pathtarget_cost_width(root, input);
}

RelOptInfo* plan_grouping(PlannerInfo* root, RelOptInfo* input) {
  const Query* query = root->parse;
  GroupPathExtraData extra = {query->havingQual, query->targetList};
  // This server has no partial paths, but the stage is there.
  if (create_upper_paths_hook)
    create_upper_paths_hook(root, UPPERREL_PARTIAL_GROUP_AGG, input,
                            fetch_upper_rel(root, UPPERREL_PARTIAL_GROUP_AGG, nullptr), &extra);

  RelOptInfo* rel = fetch_upper_rel(root, UPPERREL_GROUP_AGG, nullptr);
  Path *below = input->cheapest_total_path, *path = create_upper_path(T_Agg, rel, below);
  PathTarget* target = path->pathtarget = rel->reltarget = root->upper_targets[UPPERREL_GROUP_AGG];
  // Starts at zero because get_agg_clause_costs adds to it. HAVING is passed along too, as it can
  // contain aggregates of its own.
  AggClauseCosts costs = {};
  get_agg_clause_costs(root, as<Node>(list_make2(query->targetList, query->havingQual)), AGGSPLIT_SIMPLE, &costs);
  List* keys = get_sortgrouplist_exprs(query->groupClause, query->targetList);
  cost_agg(path, root, keys ? AGG_HASHED : AGG_PLAIN, &costs, list_length(keys),
           estimate_num_groups(root, keys, below->rows, nullptr), as<List>(query->havingQual), below->startup_cost,
           below->total_cost, below->rows);
  // The output expressions are charged just for groups that pass HAVING, which path->rows already
  // reflects.
  path->total_cost += target->cost.per_tuple * path->rows;
  add_own_path(rel, path);
  finish_stage(root, UPPERREL_GROUP_AGG, input, rel, &extra);
  return rel;
}

}  // namespace host
