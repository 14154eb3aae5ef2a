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

#define get_pathtarget_sortgroupref(target, column) ((target)->sortgrouprefs ? (target)->sortgrouprefs[column] : 0)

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
  List* needed_columns;  // the server's own record of how far up each column is needed
  List* join_info_list;  // SpecialJoinInfo, of every join but the inner ones
  List* init_plans;
  Relids curOuterRels;   // relations outside the plan being made
  List* curOuterParams;  // and the parameters that carry their values
  List* upper_rels[NUMBER_OF_UPPER_RELATIONS];
  PathTarget* upper_targets[NUMBER_OF_UPPER_RELATIONS];
  List* processed_tlist;
  List* sort_pathkeys;    // of ORDER BY, without keys that can't make a difference
  List* query_pathkeys;   // the order worth having from scans and joins
  List* append_rel_list;  // AppendRelInfo
  List* placeholder_list;
  double tuple_fraction;  // 0: all rows will be fetched; below 1: this share of them; else so many
  bool hasRecursion;
};

/// The "other" ones belong to a partition.
enum RelOptKind {
  RELOPT_BASEREL,
  RELOPT_JOINREL,
  RELOPT_OTHER_MEMBER_REL,
  RELOPT_OTHER_JOINREL,
  RELOPT_UPPER_REL,
  RELOPT_OTHER_UPPER_REL
};
#define IS_SIMPLE_REL(rel) ((rel)->reloptkind == RELOPT_BASEREL || (rel)->reloptkind == RELOPT_OTHER_MEMBER_REL)
#define IS_OTHER_REL(rel)                                                                       \
  ((rel)->reloptkind == RELOPT_OTHER_MEMBER_REL || (rel)->reloptkind == RELOPT_OTHER_JOINREL || \
   (rel)->reloptkind == RELOPT_OTHER_UPPER_REL)

/// The ordered and the final relation have an empty target and no estimate of rows: only their paths know them.
struct RelOptInfo {
  NodeTag type;
  RelOptKind reloptkind;
  Relids relids;
  double rows;
  bool consider_startup, consider_param_startup, consider_parallel;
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
  List* indexlist;  // IndexOptInfo
  uint32 pages;
  double tuples;
  PlannerInfo* subroot;  // of a subquery
  List* subplan_params;
  Oid relshardid;                 // 0: none, AnyShard: every shard has it
  struct FdwRoutine* fdwroutine;  // of a foreign table, whose wrapper then owns the next field
  void* fdw_private;
  List* baserestrictinfo;
  QualCost baserestrictcost;
  List* joininfo;  // restrictions that need other relations too
  // of a partitioned table
  PartitionScheme part_scheme;
  int nparts;
  PartitionBoundInfo boundinfo;
  RelOptInfo** part_rels;        // by position; a pruned one is a dummy
  List* partitioned_child_rels;  // range-table indexes: its own, and those of the partitioned tables below
};
#define IS_PARTITIONED_REL(rel) \
  ((rel)->part_scheme && (rel)->boundinfo && (rel)->nparts > 0 && (rel)->part_rels && !is_dummy_rel(rel))

/// The arrays have an entry for each column of the index.
struct IndexOptInfo {
  NodeTag type;
  Oid indexoid;
  Oid reltablespace;
  RelOptInfo* rel;
  uint32 pages;
  double tuples;
  int ncolumns, nkeycolumns;
  int* indexkeys;  // columns of the table
  Oid* indexcollations;
  Oid* opfamily;
  Oid relam;
  List* indexprs;
  List* indpred;          // of a partial index
  List* indrestrictinfo;  // the relation's restrictions
  bool predOK, unique, indisprimary;
};

/// A partition and the table that it is directly part of. Both have the same columns.
struct AppendRelInfo {
  NodeTag type;
  Index parent_relid, child_relid;
};

/// A join that can't be made in any order: its right side is joined as a whole, to something that has the left one.
struct SpecialJoinInfo {
  NodeTag type;
  Relids min_lefthand, min_righthand;
  Relids syn_lefthand, syn_righthand;  // as the query has them
  JoinType jointype;
};

struct RestrictInfo {
  NodeTag type;
  Expr* clause;
  bool is_pushed_down;  // all but the conditions of an outer join itself, which decide what matches
  bool can_join;
  bool pseudoconstant;  // the same for every row
  bool leakproof;
  Index security_level;
  Relids clause_relids, required_relids;
  Relids outer_relids;                 // of an outer join's condition: the side whose rows all stay
  Relids nullable_relids;              // what outer joins below it may have made null
  Relids left_relids, right_relids;    // of a binary operator's sides
  struct EquivalenceClass* parent_ec;  // of an equality between two relations that no outer join has a part in
  Oid hashjoinoperator;
  bool outer_is_left;
  double left_bucketsize, right_bucketsize;
  double left_mcvfreq, right_mcvfreq;
};

/// Whether the clause filters the rows of an outer join, and isn't one of its conditions.
#define RINFO_IS_PUSHED_DOWN(rinfo, joinrelids) \
  ((rinfo)->is_pushed_down || !bms_is_subset((rinfo)->required_relids, joinrelids))

#define planner_rt_fetch(index, root) ((root)->simple_rte_array[index])
RelOptInfo* find_base_rel(PlannerInfo* root, int relid);
RelOptInfo* fetch_upper_rel(PlannerInfo* root, UpperRelationKind kind, Relids relids);

// ---- orders ----

struct EquivalenceMember {
  NodeTag type;
  Expr* em_expr;  // relabelled where its type has no operators of its own
  Relids em_relids;
  bool em_is_const;
  bool em_is_child;  // the expression as a partition has it
  Oid em_datatype;
};

/// Expressions of one value. This server draws no conclusions from equalities: the class of a sort key has one member
/// and its translations for partitions, and that of a join's equality only tells which restrictions are copies of it.
struct EquivalenceClass {
  NodeTag type;
  List* ec_members;
  Oid ec_collation;
  bool ec_has_volatile;
  Index ec_sortref;
};

/// There is one record for each order: keys are compared by their addresses.
struct PathKey {
  NodeTag type;
  EquivalenceClass* pk_eclass;
  Oid pk_opfamily;
  int pk_strategy;  // BTLessStrategyNumber ascends, BTGreaterStrategyNumber descends
  bool pk_nulls_first;
};

enum PathKeysComparison { PATHKEYS_EQUAL, PATHKEYS_BETTER1, PATHKEYS_BETTER2, PATHKEYS_DIFFERENT };
PathKeysComparison compare_pathkeys(List* keys1, List* keys2);
/// Whether the first keys are a prefix of the second.
bool pathkeys_contained_in(List* keys1, List* keys2);
bool has_useful_pathkeys(PlannerInfo* root, RelOptInfo* rel);
List* truncate_useless_pathkeys(PlannerInfo* root, RelOptInfo* rel, List* pathkeys);
/// The order of the index, as far as the query knows its columns as keys. A hash index has none.
List* build_index_pathkeys(PlannerInfo* root, IndexOptInfo* index, ScanDirection scandir);
List* build_join_pathkeys(PlannerInfo* root, RelOptInfo* joinrel, JoinType jointype, List* outer_pathkeys);
List* convert_subquery_pathkeys(PlannerInfo* root, RelOptInfo* rel, List* subquery_pathkeys, List* subquery_tlist);

// ---- targets ----

PathTarget* create_empty_pathtarget();
/// The list and the references are copied, the expressions are shared.
PathTarget* copy_pathtarget(PathTarget* src);
void add_column_to_pathtarget(PathTarget* target, Expr* expr, Index sortgroupref);
/// Adds the expression unless an equal one is there.
void add_new_column_to_pathtarget(PathTarget* target, Expr* expr);
PathTarget* set_pathtarget_cost_width(PlannerInfo* root, PathTarget* target);
List* make_tlist_from_pathtarget(PathTarget* target);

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
  List* partitioned_rels;  // a list with the relation's `partitioned_child_rels`; without it nothing is pruned at run
                           // time
  List* subpaths;
  int first_partial_path;
};

struct SubqueryScanPath {
  Path path;
  Path* subpath;
};

/// Over a custom path a projection is a dummy one: the plan builder below gets no target list, and the projection's
/// list replaces that of the plan which it returns.
struct ProjectionPath {
  Path path;
  Path* subpath;
  bool dummypp;  // needs no node of its own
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

struct SemiAntiJoinFactors {
  double outer_match_frac;  // the share of outer rows that have a match
  double match_count;       // and how many they have; at least 1
};

struct JoinPathExtraData {
  List* restrictlist;
  bool inner_unique;
  SpecialJoinInfo* sjinfo;  // made up for an inner join
  SemiAntiJoinFactors semifactors;
  Relids param_source_rels;  // a path of the join is worth having if it needs one of these
};

/// Called for every pair of relations that make up the join: for an inner join in both directions, for a left one
/// also turned round as JOIN_RIGHT.
using set_join_pathlist_hook_type = void (*)(PlannerInfo* root, RelOptInfo* joinrel, RelOptInfo* outerrel,
                                             RelOptInfo* innerrel, JoinType jointype, JoinPathExtraData* extra);
extern set_join_pathlist_hook_type set_join_pathlist_hook;

/// The `extra` of UPPERREL_GROUP_AGG.
struct GroupPathExtraData {
  Node* havingQual;
  List* targetList;
};

/// UPPERREL_SETOP comes for every leaf and for every set operation that isn't merged into the one above it, without an
/// input relation.
using create_upper_paths_hook_type = void (*)(PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input_rel,
                                              RelOptInfo* output_rel, void* extra);
extern create_upper_paths_hook_type create_upper_paths_hook;

// ---- competing paths ----

enum CostSelector { STARTUP_COST, TOTAL_COST };

/// Keeps the path unless one of the list is as good in every respect, and drops those that it beats. A dropped path
/// is freed, but not what it refers to.
void add_path(RelOptInfo* parent_rel, Path* new_path);
void set_cheapest(RelOptInfo* parent_rel);
int compare_path_costs(Path* path1, Path* path2, CostSelector criterion);
/// The cheapest path with at least these keys that needs no other relations than these; or null.
Path* get_cheapest_path_for_pathkeys(List* paths, List* pathkeys, Relids required_outer, CostSelector cost_criterion,
                                     bool require_parallel_safe);
bool is_dummy_rel(RelOptInfo* rel);

SubqueryScanPath* create_subqueryscan_path(PlannerInfo* root, RelOptInfo* rel, Path* subpath, List* pathkeys,
                                           Relids required_outer);
ProjectionPath* create_projection_path(PlannerInfo* root, RelOptInfo* rel, Path* subpath, PathTarget* target);

// ---- parameterised paths: each applies all join clauses that can move into it ----

/// Null without outer relations; else the one record of this relation for them.
ParamPathInfo* get_baserel_parampathinfo(PlannerInfo* root, RelOptInfo* baserel, Relids required_outer);
/// Likewise, but without clauses and rows, which are left to the children.
ParamPathInfo* get_appendrel_parampathinfo(RelOptInfo* appendrel, Relids required_outer);
/// Likewise. The clauses that move into the join but into neither input are not in the record: `restrict_clauses`
/// becomes a new list that has them too.
ParamPathInfo* get_joinrel_parampathinfo(PlannerInfo* root, RelOptInfo* joinrel, Path* outer_path, Path* inner_path,
                                         SpecialJoinInfo* sjinfo, Relids required_outer, List** restrict_clauses);
/// True when the clause restricts the first relations, needs no others than the second, and no outer join is in its
/// way.
bool join_clause_is_movable_into(RestrictInfo* clause, Relids current, Relids current_and_outer);

// ---- nested loops ----

struct JoinCostWorkspace {
  Cost startup_cost, total_cost;
  Cost run_cost;  // the difference, as it was estimated
};

Relids calc_nestloop_required_outer(Relids outerrelids, Relids outer_paramrels, Relids innerrelids,
                                    Relids inner_paramrels);
/// What the inputs cost. The inner one starts anew for each outer row.
void initial_cost_nestloop(PlannerInfo* root, JoinCostWorkspace* workspace, JoinType jointype, Path* outer_path,
                           Path* inner_path, JoinPathExtraData* extra);
/// Its costs start from the workspace's startup and run cost. It drops the restrictions that a parameterised inner
/// path applies already.
NestPath* create_nestloop_path(PlannerInfo* root, RelOptInfo* joinrel, JoinType jointype, JoinCostWorkspace* workspace,
                               JoinPathExtraData* extra, Path* outer_path, Path* inner_path, List* restrict_clauses,
                               List* pathkeys, Relids required_outer);

// This server makes no placeholders and joins no partitions.
inline bool have_dangerous_phv(PlannerInfo*, Relids, Relids) { return false; }
inline Path* reparameterize_path_by_child(PlannerInfo*, Path* path, RelOptInfo*) { return path; }

// ---- indexes ----

/// Restrictions "column operator value", either way round, by column of the index.
struct IndexClauseSet {
  bool nonempty;
  List* indexclauses[INDEX_MAX_KEYS];
};

void match_restriction_clauses_to_index(RelOptInfo* rel, IndexOptInfo* index, IndexClauseSet* clauseset);
/// The join clauses that belong to no equivalence class. No OR is ever added to `joinorclauses`.
void match_join_clauses_to_index(PlannerInfo* root, RelOptInfo* rel, IndexOptInfo* index, IndexClauseSet* clauseset,
                                 List** joinorclauses);
/// The others. Each is a fresh copy, which only its `parent_ec` ties to the clause among a path's `ppi_clauses`.
void match_eclass_clauses_to_index(PlannerInfo* root, IndexOptInfo* index, IndexClauseSet* clauseset);
/// Whether one of the restrictions comes from the same equivalence class.
bool is_redundant_derived_clause(RestrictInfo* rinfo, List* clauselist);
/// New lists of the same restrictions and their columns.
void expand_indexqual_conditions(IndexOptInfo* index, List* indexclauses, List* indexclausecols, List** indexquals,
                                 List** indexqualcols);
/// Whether the index can deliver every column that the query needs of the relation.
bool check_index_only(PlannerInfo* root, RelOptInfo* rel, IndexOptInfo* index);
/// The restrictions that neither say what one of the index's says nor are the same for every row.
List* extract_nonindex_conditions(List* qual_clauses, List* indexquals);

// ---- partitions ----

/// The records of the partitions with these range-table indexes.
AppendRelInfo** find_appinfos_by_relids(PlannerInfo* root, Relids relids, int* nappinfos);
/// A copy of the expression with the partitions' columns in place of their parents'.
Node* adjust_appendrel_attrs(PlannerInfo* root, Node* node, int nappinfos, AppendRelInfo** appinfos);

// ---- clauses ----

bool has_pseudoconstant_clauses(PlannerInfo* root, List* restrictinfo_list);
/// The bare clauses whose pseudo-constant flag equals the argument.
List* extract_actual_clauses(List* restrictinfo_list, bool pseudoconstant);
/// The bare clauses of an outer join, without the pseudo-constant ones: its conditions, and those pushed down to it.
void extract_actual_join_clauses(List* restrictinfo_list, Relids joinrelids, List** joinquals, List** otherquals);
/// The expression with all folded that is constant. Parameters stay.
Node* estimate_expression_value(PlannerInfo* root, Node* node);

// ---- estimates ----

using Selectivity = double;

double clamp_row_est(double rows);
/// A clause may be bare or a restriction. With a `varRelid`, columns of other relations count as constants.
Selectivity clause_selectivity(PlannerInfo* root, Node* clause, int varRelid, JoinType jointype,
                               SpecialJoinInfo* sjinfo);
Selectivity clauselist_selectivity(PlannerInfo* root, List* clauses, int varRelid, JoinType jointype,
                                   SpecialJoinInfo* sjinfo);
/// At least 1, and no more than there are rows.
double estimate_num_groups(PlannerInfo* root, List* groupExprs, double input_rows, List** pgset);
/// The share of the rows that have the most common value of the key, and that lie in one bucket.
void estimate_hash_bucket_stats(PlannerInfo* root, Node* hashkey, double nbuckets, Selectivity* mcv_freq,
                                Selectivity* bucketsize_frac);

// ---- costs ----

enum AggStrategy { AGG_PLAIN, AGG_HASHED };

struct AggClauseCosts {
  int numAggs;
  QualCost transCost;    // for each input row
  Cost finalCost;        // for each group
  Size transitionSpace;  // bytes for each group
};

void cost_qual_eval(QualCost* cost, List* quals, PlannerInfo* root);
void cost_qual_eval_node(QualCost* cost, Node* qual, PlannerInfo* root);
/// Either pointer may be null.
void get_tablespace_page_costs(Oid tablespace, double* random, double* sequential);
/// Adds the aggregates of the expression to the costs.
void get_agg_clause_costs(PlannerInfo* root, Node* clause, AggSplit aggsplit, AggClauseCosts* costs);

// These three fill in the path's rows, startup cost and total cost.
void cost_agg(Path* path, PlannerInfo* root, AggStrategy aggstrategy, const AggClauseCosts* aggcosts, int numGroupCols,
              double numGroups, List* quals, Cost input_startup_cost, Cost input_total_cost, double input_tuples);
/// `limit_tuples` is how many rows will be fetched, or negative for all.
void cost_sort(Path* path, PlannerInfo* root, List* pathkeys, Cost input_cost, double tuples, int width,
               Cost comparison_cost, int sort_mem, double limit_tuples);
void cost_append(AppendPath* path);

// ---- references to outer relations ----

struct PlaceHolderInfo {
  NodeTag type;
  Index phid;
  Relids ph_eval_at;
};

/// The parameter through which the enclosing nested loop will pass the reference.
Param* replace_nestloop_param_var(PlannerInfo* root, Var* var);
Param* replace_nestloop_param_placeholdervar(PlannerInfo* root, PlaceHolderVar* placeholder);
PlaceHolderInfo* find_placeholder_info(PlannerInfo* root, PlaceHolderVar* placeholder, bool create_new);

}  // extern "C"
#pragma GCC visibility pop
