#pragma once
// What the files of the planner share.

#include "host/planner.h"

namespace host {

/// Plans the query, which becomes the planner's.
PlannedStmt* plan_query(::Query* query);

// Clauses.
RestrictInfo* make_restriction(Expr* clause, Relids scope);
double selectivity(List* restrictinfo_list);

// Paths of a relation.
PathTarget* make_target(List* exprs);
bool same_expressions(const PathTarget* a, const PathTarget* b);
Path* create_seqscan_path(RelOptInfo* rel);
Path* create_result_path(RelOptInfo* rel, PathTarget* target, List* quals);
Path* create_dummy_path(RelOptInfo* rel);
Path* create_remote_path(RelOptInfo* rel);
/// Null when the inner path needs something of the outer side that isn't there.
Path* create_plain_loop(PlannerInfo* root, RelOptInfo* joinrel, Path* outer, Path* inner, List* clauses);

// From the best path to a plan.
Plan* create_plan(PlannerInfo* root, Path* path);
/// `tlist` and `clauses` refer to the relation.
RemotePlan* create_remote_plan(PlannerInfo* root, RemotePath* path, List* tlist, List* clauses);
/// Lets every reference of the finished plan name a place in the rows that its node sees, and gathers the range table.
Plan* set_plan_references(PlannerInfo* root, Plan* plan);
/// Notes for every node which parameters it depends on.
void finalize_parameters(Plan* plan, List* subplans);

// References to rows outside of a plan become parameters.
Param* new_exec_param(PlannerGlobal* glob, Oid type, int32 typmod, Oid collation);
/// The parameter for a reference to a query further out, which will pass the value down.
Param* replace_outer_var(PlannerInfo* root, Var* var);
Node* replace_nestloop_params(PlannerInfo* root, Node* expr);
/// The values that a subquery wants from relations outside of it become those of the enclosing nested loop.
void pass_subquery_params(PlannerInfo* root, List* subplan_params);
/// Takes from the planner's list what the outer side of a nested loop can give.
List* take_nestloop_params(PlannerInfo* root, Relids outer);

}  // namespace host
