#pragma once
// What the files of the planner share, in the order in which a query passes them.

#include <optional>

#include "host/nodes/traversal.hpp"
#include "host/planner.h"

namespace host {

// ---- levels.cpp ----

/// Plans the query, which becomes the planner's.
PlannedStmt* plan_query(Query* query);
/// Finds the paths of a query or a sub-select.
PlannerInfo* plan_level(PlannerGlobal* glob, Query* query, PlannerInfo* parent);
inline RelOptInfo* final_relation(PlannerInfo* root) { return fetch_upper_rel(root, UPPERREL_FINAL, nullptr); }
/// Lets extensions add their paths to a relation that has the server's own, and finds the cheapest.
void finish_stage(PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input, RelOptInfo* output,
                  void* extra = nullptr);

// ---- preprocess.cpp ----

/// In all expressions of the level: plans sub-selects, makes parameters of outer columns, and folds constants.
void preprocess_query(PlannerInfo* root);

// ---- relations.cpp ----

/// A record for each entry of the range table, and entries and records for their partitions. Subqueries are planned.
void build_base_relations(PlannerInfo* root);
/// The expression's columns must be passed up until all these relations are joined. Null: to the top.
void need_columns(PlannerInfo* root, const void* expr, Relids until);
/// The columns of a relation or a join that are needed above it, which may be none.
PathTarget* needed_target(PlannerInfo* root, Relids relids);

// ---- restrictions.cpp ----

/// Gives each condition of the join tree and of WHERE to the relations that it needs, and notes the special joins.
void place_restrictions(PlannerInfo* root);

// ---- scans.cpp, indexes.cpp, appends.cpp, pruning.cpp ----

/// The paths of a base relation or a partition.
void plan_base_relation(PlannerInfo* root, RelOptInfo* rel);
/// The server's own way to read a table without partitions.
Path* create_scan_path(PlannerInfo* root, RelOptInfo* rel, Relids required_outer);
/// The restrictions that a scan with these parameters applies.
List* scan_restrictions(const RelOptInfo* rel, const ParamPathInfo* param_info);

IndexOptInfo* describe_index(RelOptInfo* rel, Relation index);
/// A storage node keeps a table's rows in its primary index.
bool holds_the_rows(const IndexOptInfo* index);
/// Those of the restrictions that the index can look up in that column of its own, from 0.
List* index_restrictions(const IndexOptInfo* index, int column, List* restrictions);

void add_partitioned_paths(PlannerInfo* root, RelOptInfo* rel);
/// Without children it has no rows.
Path* create_append_path(PlannerInfo* root, RelOptInfo* rel, List* subpaths, Relids required_outer);
/// The expression with a partition's columns in place of those of the table that it is directly part of.
Node* for_partition(PlannerInfo* root, const RelOptInfo* partition, const void* expr);
PathTarget* target_for_partition(PlannerInfo* root, const RelOptInfo* partition, PathTarget* target);

/// The positions of the partitions that the constants among the relation's restrictions leave.
Bitmapset* unpruned_partitions(PlannerInfo* root, const RelOptInfo* rel);
/// PartitionedRelPruneInfo for each level, or none where no parameter could prune.
List* plan_run_time_pruning(PlannerInfo* root, const AppendPath* path);

// ---- joins.cpp, grouping.cpp, unions.cpp, ordering.cpp, pathkeys.cpp ----

RelOptInfo* plan_joins(PlannerInfo* root);

/// The grouping columns, then what the aggregates and the other outputs read: often another order than the paths have.
PathTarget* grouping_input(PlannerInfo* root);
RelOptInfo* plan_grouping(PlannerInfo* root, RelOptInfo* input);

RelOptInfo* plan_unions(PlannerInfo* root);

/// What `PlannerInfo::tuple_fraction` should say.
double fraction_fetched(const Query* query);
RelOptInfo* plan_order(PlannerInfo* root, RelOptInfo* input);
void plan_limit(PlannerInfo* root, RelOptInfo* input);

List* make_sort_pathkeys(PlannerInfo* root);
/// The first entry that has the value of the key, or null.
TargetEntry* find_key_entry(const PathKey* key, List* tlist);
/// Lets the keys of the query know the partition's columns.
void add_partition_members(PlannerInfo* root, const RelOptInfo* parent, const RelOptInfo* partition);

// ---- paths.cpp, targets.cpp, clauses.cpp, estimates.cpp ----

/// The server's own grouping, sort, limit or removal of duplicates; `pathtype` says which.
struct UpperPath {
  Path path;
  Path* subpath;
};
/// Its target, rows and costs are still those of its input.
Path* create_upper_path(NodeTag pathtype, RelOptInfo* rel, Path* subpath);
/// Adds the path of a node of the server's own, which costs a little more than an extension's.
void add_own_path(RelOptInfo* rel, Path* path);
void mark_dummy(RelOptInfo* rel);
/// Has all paths of the relation deliver the target. The relation's own stays.
void project_paths(PlannerInfo* root, RelOptInfo* rel, PathTarget* target);

PathTarget* make_target(List* tlist);

Relids referenced_relations(const void* expr);
/// A clause seen as "column operator value".
struct Comparison {
  Oid opno;
  Expr* value;  // doesn't refer to the column's relation
};
/// Nothing unless the clause is an operator on that column, either way round, under that collation.
std::optional<Comparison> as_comparison(const Expr* clause, Index relid, AttrNumber column, Oid collation);

inline Selectivity selectivity(PlannerInfo* root, List* clauses, Index relid = 0) {
  return clauselist_selectivity(root, clauses, static_cast<int>(relid), JOIN_INNER, nullptr);
}

// ---- create_plan.cpp, plan_parameters.cpp, plan_references.cpp ----

Plan* create_plan(PlannerInfo* root, Path* path);

Param* new_exec_param(PlannerGlobal* glob, const void* value);
/// The parameter for a reference to a query further out, which will pass the value down.
Param* replace_outer_var(PlannerInfo* root, Var* var);
/// Columns of relations outside of the plan being made become parameters.
List* replace_nestloop_params(PlannerInfo* root, List* exprs);
/// The values that a subquery wants from relations outside of it become those of the enclosing nested loop.
void pass_subquery_params(PlannerInfo* root, List* subplan_params);
/// Takes from the planner's list what the outer side of a nested loop can give.
List* take_nestloop_params(PlannerInfo* root, Relids outer);
/// Notes for every node which parameters it depends on. The sub-plans that it uses must have had their turn.
void finalize_parameters(Plan* plan, List* subplans);

/// Lets every reference of the finished plan name a place in the rows that its node sees, and gathers the range table.
Plan* set_plan_references(PlannerInfo* root, Plan* plan);

}  // namespace host
