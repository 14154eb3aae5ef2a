#pragma once
// Nodes: the records that queries, expressions and plans are made of, with lists and sets of small numbers.

#include "host/base.h"

#pragma GCC visibility push(default)
extern "C" {

enum NodeTag {
  T_Invalid = 0,
  // lists and values
  T_List,
  T_IntList,
  T_OidList,
  T_Integer,
  T_String,
  // expressions
  T_Var,
  T_Const,
  T_Param,
  T_Aggref,
  T_FuncExpr,
  T_OpExpr,
  T_BoolExpr,
  T_RelabelType,
  T_CoalesceExpr,
  T_NullTest,
  T_SubLink,
  T_SubPlan,
  T_PlaceHolderVar,
  T_TargetEntry,
  T_RestrictInfo,
  T_NestLoopParam,
  T_SortGroupClause,
  T_PartitionPruneStepOp,
  T_PartitionPruneStepCombine,
  // queries
  T_RangeTblEntry,
  T_RangeTblRef,
  T_JoinExpr,
  T_SetOperationStmt,
  T_Query,
  // plans
  T_PlannedStmt,
  T_Result,
  T_Append,
  T_SeqScan,
  T_SubqueryScan,
  T_RemotePlan,
  T_CustomScan,
  T_NestLoop,
  T_Agg,
  T_Sort,
  T_Limit,
  T_Unique,
  T_PartitionedRelPruneInfo,
  // planner
  T_PlannerInfo,
  T_PlannerGlobal,
  T_RelOptInfo,
  T_IndexOptInfo,
  T_AppendRelInfo,
  T_SpecialJoinInfo,
  T_EquivalenceClass,
  T_EquivalenceMember,
  T_PathKey,
  T_PathTarget,
  T_ParamPathInfo,
  T_Path,
  T_ResultPath,
  T_AppendPath,
  T_SubqueryScanPath,
  T_ProjectionPath,
  T_RemotePath,
  T_CustomPath,
  T_NestPath,
  T_UpperPath,
  // executor
  T_EState,
  T_ExprContext,
  T_ExprState,
  T_ProjectionInfo,
  T_TupleTableSlot,
  T_SubPlanState,
  T_ResultState,
  T_AppendState,
  T_SeqScanState,
  T_SubqueryScanState,
  T_RemotePlanState,
  T_CustomScanState,
  T_NestLoopState,
  T_OrderingState,
  T_LimitState,
  NUMBER_OF_NODE_TAGS
};

struct Node {
  NodeTag type;
};

#define nodeTag(node) (reinterpret_cast<const Node*>(node)->type)
#define IsA(node, Type) (nodeTag(node) == T_##Type)

/// A zeroed node of the given size in the current context.
Node* newNode(Size size, NodeTag tag);
#define makeNode(Type) (reinterpret_cast<Type*>(newNode(sizeof(Type), T_##Type)))

// ---- lists ----

struct ListCell {
  union {
    void* ptr_value;
    int int_value;
    Oid oid_value;
  } data;
  ListCell* next;
};

/// A list of pointers, integers or object ids. The empty list is the null pointer.
struct List {
  NodeTag type;
  int length;
  ListCell *head, *tail;
};

#define NIL (static_cast<List*>(nullptr))

inline ListCell* list_head(const List* list) { return list ? list->head : nullptr; }
inline ListCell* list_tail(const List* list) { return list ? list->tail : nullptr; }
inline int list_length(const List* list) { return list ? list->length : 0; }

#define lnext(cell) ((cell)->next)
#define lfirst(cell) ((cell)->data.ptr_value)
#define lfirst_int(cell) ((cell)->data.int_value)
#define lfirst_oid(cell) ((cell)->data.oid_value)
#define lfirst_node(Type, cell) (static_cast<Type*>(lfirst(cell)))
#define linitial(list) lfirst(list_head(list))
#define linitial_int(list) lfirst_int(list_head(list))
#define linitial_oid(list) lfirst_oid(list_head(list))
#define linitial_node(Type, list) lfirst_node(Type, list_head(list))
#define lsecond(list) lfirst(lnext(list_head(list)))
#define list_nth_node(Type, list, n) (static_cast<Type*>(list_nth(list, n)))
#define llast(list) lfirst(list_tail(list))

#define foreach(cell, list) for ((cell) = list_head(list); (cell); (cell) = lnext(cell))
#define forboth(cell1, list1, cell2, list2)                                        \
  for ((cell1) = list_head(list1), (cell2) = list_head(list2); (cell1) && (cell2); \
       (cell1) = lnext(cell1), (cell2) = lnext(cell2))

List* lappend(List* list, void* datum);
List* lappend_int(List* list, int datum);
List* lappend_oid(List* list, Oid datum);
List* lcons(void* datum, List* list);
List* lcons_int(int datum, List* list);
#define list_make1(a) lcons((a), NIL)
#define list_make2(a, b) lcons((a), list_make1(b))
#define list_make3(a, b, c) lcons((a), list_make2(b, c))
#define list_make4(a, b, c, d) lcons((a), list_make3(b, c, d))
#define list_make1_int(a) lcons_int((a), NIL)
#define list_make2_int(a, b) lcons_int((a), list_make1_int(b))
#define list_make1_oid(a) lappend_oid(NIL, (a))

/// Appends the second list's cells to the first; the second must not be used afterwards.
List* list_concat(List* list1, List* list2);
List* list_truncate(List* list, int length);
void* list_nth(const List* list, int n);
int list_nth_int(const List* list, int n);
Oid list_nth_oid(const List* list, int n);
bool list_member(const List* list, const void* datum);  // by `equal`
bool list_member_ptr(const List* list, const void* datum);
List* list_delete_ptr(List* list, void* datum);
/// `previous` is the cell before, or null for the first one.
List* list_delete_cell(List* list, ListCell* cell, ListCell* previous);
List* list_difference(const List* list1, const List* list2);  // by `equal`
List* list_copy(const List* list);
void list_free(List* list);
void list_free_deep(List* list);

/// A number or text as a node.
struct Value {
  NodeTag type;
  union {
    int ival;
    char* str;
  } val;
};
#define intVal(value) (reinterpret_cast<const Value*>(value)->val.ival)
#define strVal(value) (reinterpret_cast<const Value*>(value)->val.str)
Value* makeInteger(int value);
Value* makeString(char* value);

// ---- sets ----

/// A set of small non-negative numbers. The empty set is the null pointer. The functions that say so recycle their
/// first argument.
struct Bitmapset {
  int nwords;
  uint64 words[];
};
using Relids = Bitmapset*;

enum BMS_Comparison { BMS_EQUAL, BMS_SUBSET1, BMS_SUBSET2, BMS_DIFFERENT };

Bitmapset* bms_copy(const Bitmapset* a);
void bms_free(Bitmapset* a);
Bitmapset* bms_make_singleton(int x);
Bitmapset* bms_union(const Bitmapset* a, const Bitmapset* b);
Bitmapset* bms_intersect(const Bitmapset* a, const Bitmapset* b);
Bitmapset* bms_difference(const Bitmapset* a, const Bitmapset* b);
bool bms_equal(const Bitmapset* a, const Bitmapset* b);
bool bms_is_subset(const Bitmapset* a, const Bitmapset* b);
BMS_Comparison bms_subset_compare(const Bitmapset* a, const Bitmapset* b);
bool bms_is_member(int x, const Bitmapset* a);
bool bms_overlap(const Bitmapset* a, const Bitmapset* b);
bool bms_nonempty_difference(const Bitmapset* a, const Bitmapset* b);
bool bms_is_empty(const Bitmapset* a);
int bms_num_members(const Bitmapset* a);
Bitmapset* bms_add_member(Bitmapset* a, int x);                // recycles a
Bitmapset* bms_del_member(Bitmapset* a, int x);                // recycles a
Bitmapset* bms_add_members(Bitmapset* a, const Bitmapset* b);  // recycles a
Bitmapset* bms_del_members(Bitmapset* a, const Bitmapset* b);  // recycles a
/// The next member above `previous` (start with -1), or -2 when there is none.
int bms_next_member(const Bitmapset* a, int previous);

// ---- expressions ----

struct Expr {
  NodeTag type;
};

/// `varno` is a range-table index, or one of these in a finished plan.
enum { INNER_VAR = 65000, OUTER_VAR = 65001, INDEX_VAR = 65002 };
#define IS_SPECIAL_VARNO(varno) ((varno) >= INNER_VAR)

struct Var {
  Expr xpr;
  Index varno;
  AttrNumber varattno;
  Oid vartype;
  int32 vartypmod;
  Oid varcollid;
  Index varlevelsup;  // 0 is this query, 1 the one around it
  Index varnoold;     // where the reference came from, for display only
  AttrNumber varoattno;
  int location;
};

struct Const {
  Expr xpr;
  Oid consttype;
  int32 consttypmod;
  Oid constcollid;
  int constlen;
  Datum constvalue;
  bool constisnull;
  bool constbyval;
  int location;
};

enum ParamKind { PARAM_EXTERN, PARAM_EXEC, PARAM_SUBLINK, PARAM_MULTIEXPR };

struct Param {
  Expr xpr;
  ParamKind paramkind;
  int paramid;
  Oid paramtype;
  int32 paramtypmod;
  Oid paramcollid;
  int location;
};

enum AggSplit { AGGSPLIT_SIMPLE = 0, AGGSPLIT_INITIAL_SERIAL = 6, AGGSPLIT_FINAL_DESERIAL = 9 };
#define DO_AGGSPLIT_COMBINE(split) (((split)&1) != 0)

struct Aggref {
  Expr xpr;
  Oid aggfnoid;
  Oid aggtype;
  Oid aggcollid;
  Oid inputcollid;
  List* aggargtypes;  // type ids
  List* args;         // target entries
  List* aggorder;
  List* aggdistinct;
  Expr* aggfilter;
  bool aggstar;
  AggSplit aggsplit;
  int location;
};

struct FuncExpr {
  Expr xpr;
  Oid funcid;
  Oid funcresulttype;
  Oid funccollid;
  Oid inputcollid;
  List* args;
  int location;
};

struct OpExpr {
  Expr xpr;
  Oid opno;
  Oid opresulttype;
  Oid opcollid;
  Oid inputcollid;
  List* args;
  int location;
};

enum BoolExprType { AND_EXPR, OR_EXPR, NOT_EXPR };

struct BoolExpr {
  Expr xpr;
  BoolExprType boolop;
  List* args;
  int location;
};

/// The same bytes under another type.
struct RelabelType {
  Expr xpr;
  Expr* arg;
  Oid resulttype;
  int32 resulttypmod;
  Oid resultcollid;
  int location;
};

struct CoalesceExpr {
  Expr xpr;
  Oid coalescetype;
  Oid coalescecollid;
  List* args;
  int location;
};

enum NullTestType { IS_NULL, IS_NOT_NULL };

struct NullTest {
  Expr xpr;
  Expr* arg;
  NullTestType nulltesttype;
  int location;
};

/// What a sub-select stands for: whether it has a row, whether one of its rows passes a test, or its one value.
enum SubLinkType { EXPR_SUBLINK, EXISTS_SUBLINK, ANY_SUBLINK };

/// A sub-select in an expression, before planning.
struct SubLink {
  Expr xpr;
  SubLinkType subLinkType;
  Node* testexpr;  // of ANY: a PARAM_SUBLINK stands for the sub-select's column
  struct Query* subselect;
  int location;
};

/// A planned sub-select. An init plan puts its value into the parameter of `setParam` when somebody first asks for it.
/// Any other stands in an expression and runs whenever that is evaluated.
struct SubPlan {
  Expr xpr;
  SubLinkType subLinkType;
  Node* testexpr;  // of ANY: reads each row's value from the parameter of `setParam`
  int plan_id;     // 1-based position in the statement's list of sub-plans
  const char* plan_name;
  Oid firstColType;  // of what it stands for
  int32 firstColTypmod;
  Oid firstColCollation;
  List* setParam;
  List* parParam;  // the parameters through which it gets the values of `args`
  List* args;
  double startup_cost, per_call_cost;
};

/// An expression that is evaluated below the top of the plan and passed up.
struct PlaceHolderVar {
  Expr xpr;
  Expr* phexpr;
  Relids phrels;
  Index phid;
  Index phlevelsup;
};

struct TargetEntry {
  Expr xpr;
  Expr* expr;
  AttrNumber resno;
  char* resname;
  Index ressortgroupref;
  bool resjunk;
};

/// A value that a nested loop takes from its outer row and passes to the inner side.
struct NestLoopParam {
  NodeTag type;
  int paramno;
  Var* paramval;
};

struct SortGroupClause {
  NodeTag type;
  Index tleSortGroupRef;
  Oid sortop;
  bool nulls_first;
  bool hashable;
};

/// Run-time pruning finds the partitions of one level in steps. The last one's result counts.
struct PartitionPruneStep {
  NodeTag type;
  int step_id;  // its position in the list
};

using StrategyNumber = uint16;

/// The partitions whose keys may compare with the values as the strategy says.
struct PartitionPruneStepOp {
  PartitionPruneStep step;
  StrategyNumber opstrategy;  // 0 for `<>` on a list, and where the key must be null
  List* exprs;
  List* cmpfns;  // ids of the functions that compare the key with each value, or hash the value
  Bitmapset* nullkeys;
};

enum PartitionPruneCombineOp { PARTPRUNE_COMBINE_UNION, PARTPRUNE_COMBINE_INTERSECT };

/// The results of earlier steps together. Without any: all partitions.
struct PartitionPruneStepCombine {
  PartitionPruneStep step;
  PartitionPruneCombineOp combineOp;
  List* source_stepids;
};

Const* makeConst(Oid consttype, int32 consttypmod, Oid constcollid, int constlen, Datum constvalue, bool constisnull,
                 bool constbyval);
Const* makeNullConst(Oid consttype, int32 consttypmod, Oid constcollid);
Node* makeBoolConst(bool value, bool isnull);
Var* makeVar(Index varno, AttrNumber varattno, Oid vartype, int32 vartypmod, Oid varcollid, Index varlevelsup);
Var* makeVarFromTargetEntry(Index varno, TargetEntry* tle);
TargetEntry* makeTargetEntry(Expr* expr, AttrNumber resno, char* resname, bool resjunk);
Expr* makeBoolExpr(BoolExprType boolop, List* args, int location);

/// Makes the aggregate one half of a split one. The first half delivers a serialised state.
void mark_partial_aggref(Aggref* agg, AggSplit aggsplit);

Oid exprType(const Node* expr);
int32 exprTypmod(const Node* expr);
Oid exprCollation(const Node* expr);

// ---- queries ----

enum RTEKind { RTE_RELATION, RTE_SUBQUERY };

struct Query;

struct RangeTblEntry {
  NodeTag type;
  RTEKind rtekind;
  Oid relid;
  char relkind;  // 'r' is a table, 'p' a partitioned one
  char* eref;    // the name it goes by
  Query* subquery;
  bool inh;  // stands for its partitions
  Bitmapset* updatedCols;
};

struct RangeTblRef {
  NodeTag type;
  int rtindex;
};

enum JoinType { JOIN_INNER, JOIN_LEFT, JOIN_FULL, JOIN_RIGHT, JOIN_SEMI, JOIN_ANTI };
#define IS_OUTER_JOIN(jointype) ((jointype) != JOIN_INNER && (jointype) != JOIN_SEMI)

struct JoinExpr {
  NodeTag type;
  JoinType jointype;
  Node *larg, *rarg;  // each a JoinExpr or a RangeTblRef
  List* quals;        // implicitly ANDed
};

enum SetOperation { SETOP_NONE, SETOP_UNION, SETOP_INTERSECT, SETOP_EXCEPT };

struct SetOperationStmt {
  NodeTag type;
  SetOperation op;
  bool all;
  Node *larg, *rarg;  // each a SetOperationStmt or the RangeTblRef of a subquery
  List *colTypes, *colTypmods, *colCollations;
};

/// A query after its names are resolved.
struct Query {
  NodeTag type;
  List* rtable;
  Node* jointree;    // a JoinExpr, a RangeTblRef, or null without FROM
  List* quals;       // implicitly ANDed
  List* targetList;  // what is only grouped or ordered by comes last, as junk
  bool hasAggs;
  List* groupClause;  // SortGroupClause
  List* groupingSets;
  Node* havingQual;  // a list, implicitly ANDed
  List* sortClause;  // SortGroupClause
  Node *limitOffset, *limitCount;
  Node* setOperations;  // in place of a join tree; the target list then refers to its columns by `varno` 0
};

#define rt_fetch(index, rangetable) (static_cast<RangeTblEntry*>(list_nth(rangetable, (index)-1)))

// ---- target lists ----

/// An ERROR when no entry has the reference.
TargetEntry* get_sortgroupref_tle(Index sortref, List* targetList);
/// The clause with that reference, or null.
SortGroupClause* get_sortgroupref_clause_noerr(Index sortref, List* clauses);
/// The expressions that the clauses refer to.
List* get_sortgrouplist_exprs(List* sgClauses, List* targetList);
bool grouping_is_hashable(List* groupClause);
/// The first entry that computes the expression, whatever it is relabelled as; or null.
TargetEntry* tlist_member_ignore_relabel(Expr* node, List* targetlist);

// ---- every node ----

/// A deep copy in the current context.
void* copyObjectImpl(const void* node);
#define copyObject(node) (static_cast<__typeof__(node)>(copyObjectImpl(node)))
/// The same structure and values, wherever in the query text they stood.
bool equal(const void* a, const void* b);
/// The node's text for a person to read, in the current context.
char* nodeToString(const void* node);

using expression_walker = bool (*)(Node* node, void* context);
using expression_mutator = Node* (*)(Node* node, void* context);
/// Calls the walker for every direct child until one answers true.
bool expression_tree_walker(Node* node, expression_walker walker, void* context);
/// A flat copy of the node with every direct child replaced by the mutator's answer.
Node* expression_tree_mutator(Node* node, expression_mutator mutator, void* context);

/// Without a flag for its kind, an aggregate or placeholder in the expression is an ERROR.
enum {
  PVC_INCLUDE_AGGREGATES = 0x01,
  PVC_RECURSE_AGGREGATES = 0x02,
  PVC_INCLUDE_WINDOWFUNCS = 0x04,
  PVC_INCLUDE_PLACEHOLDERS = 0x10,
  PVC_RECURSE_PLACEHOLDERS = 0x20,
};
List* pull_var_clause(Node* node, int flags);

}  // extern "C"
#pragma GCC visibility pop
