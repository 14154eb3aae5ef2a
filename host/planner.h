#pragma once
// The planner: relations, the paths that compete for them, and the hooks through which extensions offer their own.

#include "host/executor.h"

#pragma GCC visibility push(default)
extern "C" {

struct Path;
struct RelOptInfo;

// ---- the state of planning ----

enum UpperRelationKind {
  UPPERREL_SETOP,
  UPPERREL_PARTIAL_GROUP_AGG,
  UPPERREL_GROUP_AGG,
  UPPERREL_WINDOW,
  UPPERREL_DISTINCT,
  UPPERREL_ORDERED,
  UPPERREL_FINAL,
  NUMBER_OF_UPPER_RELATIONS
};

struct QualCost {
  Cost startup, per_tuple;
};

struct PathTarget {
  NodeTag type;
  List* exprs;
  Index* sortgrouprefs;  // one per expression, or null
  QualCost cost;
  int width;
};

/// What all levels of a query share.
struct PlannerGlobal {
  NodeTag type;
  List* subplans;
  List* subroots;
  List* finalrtable;
  List* paramExecTypes;
};

/// One level of a query.
struct PlannerInfo {
  NodeTag type;
  Query* parse;
  PlannerGlobal* glob;
  Index query_level;
  PlannerInfo* parent_root;
  List* plan_params;  // values that the level above passes down: NestLoopParams whose reference is one of that level
  RelOptInfo** simple_rel_array;  // by range-table index
  RangeTblEntry** simple_rte_array;
  int simple_rel_array_size;
  Relids all_baserels;
  List* init_plans;
  Relids curOuterRels;   // relations outside the plan being made
  List* curOuterParams;  // and the parameters that carry their values
  List* upper_rels[NUMBER_OF_UPPER_RELATIONS];
  PathTarget* upper_targets[NUMBER_OF_UPPER_RELATIONS];
  List* processed_tlist;
  List* sort_pathkeys;
  List* append_rel_list;
  List* placeholder_list;
};

enum RelOptKind { RELOPT_BASEREL, RELOPT_JOINREL, RELOPT_OTHER_MEMBER_REL, RELOPT_OTHER_JOINREL, RELOPT_UPPER_REL };

struct RelOptInfo {
  NodeTag type;
  RelOptKind reloptkind;
  Relids relids;
  double rows;
  bool consider_startup;
  PathTarget* reltarget;
  List* pathlist;
  List* ppilist;
  Path *cheapest_startup_path, *cheapest_total_path, *cheapest_unique_path;
  List* cheapest_parameterized_paths;
  Relids lateral_relids;
  Relids top_parent_relids;
  // of a base relation
  Index relid;
  Oid reltablespace;
  RTEKind rtekind;
  List* indexlist;
  uint32 pages;
  double tuples;
  PlannerInfo* subroot;  // of a subquery
  List* subplan_params;
  Oid relshardid;  // 0: none, AnyShard: every shard has it
  void* fdw_private;
  List* baserestrictinfo;
  QualCost baserestrictcost;
  List* joininfo;
};

struct RestrictInfo {
  NodeTag type;
  Expr* clause;
  bool is_pushed_down;
  bool can_join;
  bool pseudoconstant;  // the same for every row
  bool leakproof;
  Index security_level;
  Relids clause_relids, required_relids;
  Relids left_relids, right_relids;  // of a binary operator's sides
  struct EquivalenceClass* parent_ec;
  Oid hashjoinoperator;
  bool outer_is_left;
  double left_bucketsize, right_bucketsize;
  double left_mcvfreq, right_mcvfreq;
};

#define planner_rt_fetch(index, root) ((root)->simple_rte_array[index])

// ---- paths ----

/// The join clauses that move down to a relation when others are outside of it.
struct ParamPathInfo {
  NodeTag type;
  Relids ppi_req_outer;
  double ppi_rows;
  List* ppi_clauses;
};

struct Path {
  NodeTag type;
  NodeTag pathtype;  // of the plan it becomes
  RelOptInfo* parent;
  PathTarget* pathtarget;
  ParamPathInfo* param_info;
  bool parallel_aware, parallel_safe;
  int parallel_workers;
  double rows;
  Cost startup_cost, total_cost;
  List* pathkeys;
};
#define PATH_REQ_OUTER(path) ((path)->param_info ? (path)->param_info->ppi_req_outer : static_cast<Relids>(nullptr))

struct ResultPath {
  Path path;
  List* quals;
};

struct AppendPath {
  Path path;
  List* subpaths;
};

struct SubqueryScanPath {
  Path path;
  Path* subpath;
};

struct ProjectionPath {
  Path path;
  Path* subpath;
};

/// SQL that a storage node runs.
struct RemotePath {
  Path path;
  Node* limitOffset;  // a LIMIT or OFFSET that the SQL contains
  bool isjoin;
};

struct JoinPath {
  Path path;
  JoinType jointype;
  bool inner_unique;
  Path *outerjoinpath, *innerjoinpath;
  List* joinrestrictinfo;
};
using NestPath = JoinPath;

struct CustomPath;
struct CustomPathMethods {
  const char* CustomName;
  /// `clauses` are the relation's restrictions, still in their wrappers; `custom_plans` are made from `custom_paths`.
  Plan* (*PlanCustomPath)(PlannerInfo* root, RelOptInfo* rel, CustomPath* best_path, List* tlist, List* clauses,
                          List* custom_plans);
  List* (*ReparameterizeCustomPathByChild)(PlannerInfo* root, List* custom_private, RelOptInfo* child_rel);
};

struct CustomPath {
  Path path;
  uint32 flags;
  List* custom_paths;
  List* custom_private;
  const CustomPathMethods* methods;
};

// ---- hooks, called when the host's own paths are there ----

using set_rel_pathlist_hook_type = void (*)(PlannerInfo* root, RelOptInfo* rel, Index rti, RangeTblEntry* rte);
extern set_rel_pathlist_hook_type set_rel_pathlist_hook;

using set_join_pathlist_hook_type = void (*)(PlannerInfo* root, RelOptInfo* joinrel, RelOptInfo* outerrel,
                                             RelOptInfo* innerrel, JoinType jointype, struct JoinPathExtraData* extra);
extern set_join_pathlist_hook_type set_join_pathlist_hook;

using create_upper_paths_hook_type = void (*)(PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input_rel,
                                              RelOptInfo* output_rel, void* extra);
extern create_upper_paths_hook_type create_upper_paths_hook;

// ---- competing paths ----

enum CostSelector { STARTUP_COST, TOTAL_COST };
enum PathKeysComparison { PATHKEYS_EQUAL, PATHKEYS_BETTER1, PATHKEYS_BETTER2, PATHKEYS_DIFFERENT };

/// Keeps the path unless one of the list is as good in every respect, and drops those that it beats. A dropped path
/// is freed, but not what it refers to.
void add_path(RelOptInfo* parent_rel, Path* new_path);
void set_cheapest(RelOptInfo* parent_rel);
int compare_path_costs(Path* path1, Path* path2, CostSelector criterion);
PathKeysComparison compare_pathkeys(List* keys1, List* keys2);
bool is_dummy_rel(RelOptInfo* rel);
#define IS_DUMMY_REL(rel) is_dummy_rel(rel)

/// Null without outer relations; else the one record of this relation for them.
ParamPathInfo* get_baserel_parampathinfo(PlannerInfo* root, RelOptInfo* baserel, Relids required_outer);
/// True when the clause restricts the first relations and needs no others than the second.
bool join_clause_is_movable_into(RestrictInfo* clause, Relids current, Relids current_and_outer);
SubqueryScanPath* create_subqueryscan_path(PlannerInfo* root, RelOptInfo* rel, Path* subpath, List* pathkeys,
                                           Relids required_outer);
ProjectionPath* create_projection_path(PlannerInfo* root, RelOptInfo* rel, Path* subpath, PathTarget* target);
RelOptInfo* fetch_upper_rel(PlannerInfo* root, UpperRelationKind kind, Relids relids);
List* make_tlist_from_pathtarget(PathTarget* target);
List* convert_subquery_pathkeys(PlannerInfo* root, RelOptInfo* rel, List* subquery_pathkeys, List* subquery_tlist);

// ---- clauses ----

bool has_pseudoconstant_clauses(PlannerInfo* root, List* restrictinfo_list);
/// The bare clauses whose pseudo-constant flag equals the argument.
List* extract_actual_clauses(List* restrictinfo_list, bool pseudoconstant);
void cost_qual_eval(QualCost* cost, List* quals, PlannerInfo* root);
void cost_qual_eval_node(QualCost* cost, Node* qual, PlannerInfo* root);
double clamp_row_est(double rows);
void get_tablespace_page_costs(Oid tablespace, double* random, double* sequential);

// ---- references to outer relations ----

struct PlaceHolderInfo {
  NodeTag type;
  Index phid;
  PlaceHolderVar* ph_var;
  Relids ph_eval_at;
};

/// The parameter through which the enclosing nested loop will pass the reference.
Param* replace_nestloop_param_var(PlannerInfo* root, Var* var);
Param* replace_nestloop_param_placeholdervar(PlannerInfo* root, PlaceHolderVar* placeholder);
PlaceHolderInfo* find_placeholder_info(PlannerInfo* root, PlaceHolderVar* placeholder, bool create_new);

}  // extern "C"
#pragma GCC visibility pop
