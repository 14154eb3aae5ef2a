#pragma once
// Plans and what runs them: plan nodes, their states, slots, expression evaluation, EXPLAIN and the custom-scan
// interface.

#include "host/catalog.h"

#pragma GCC visibility push(default)
extern "C" {

using Cost = double;

struct EState;
struct PlanState;
struct CustomScan;
struct CustomScanState;
struct ExplainState;

// ---- plans ----

struct Plan {
  NodeTag type;
  Cost startup_cost, total_cost;
  double plan_rows;
  int plan_width;
  bool parallel_aware, parallel_safe;
  List* targetlist;
  List* qual;
  Plan *lefttree, *righttree;
  List* initPlan;       // sub-plans whose values this node and those below may ask for
  Bitmapset* extParam;  // parameters set outside this node
  Bitmapset* allParam;  // these, and the ones that its init plans set
};
#define outerPlan(node) (reinterpret_cast<const Plan*>(node)->lefttree)
#define innerPlan(node) (reinterpret_cast<const Plan*>(node)->righttree)

/// A statement that is ready to run. Plans refer to its flat range table.
struct PlannedStmt {
  NodeTag type;
  Plan* planTree;
  List* rtable;
  List* subplans;        // plans of the SubPlan nodes
  List* paramExecTypes;  // type ids
};

struct Result {
  Plan plan;
  Node* resconstantqual;  // decides once whether there are rows at all
};

struct Append {
  Plan plan;
  List* appendplans;
  List* part_prune_infos;  // the levels of a partitioned table, where parameters decide which children have rows
};

struct Scan {
  Plan plan;
  Index scanrelid;
};
using SeqScan = Scan;

struct SubqueryScan {
  Scan scan;
  Plan* subplan;
};

/// SQL for a storage node.
struct RemotePlan {
  Scan scan;        // its qual is what the storage node doesn't filter
  List* scan_list;  // the expressions whose values the SQL returns, in order
  char* prepared_sql;
  List* params;           // one expression per parameter marker
  List* param_locations;  // byte positions of the markers in the SQL
};

struct Join {
  Plan plan;
  JoinType jointype;
  bool inner_unique;
  List* joinqual;
};

struct NestLoop {
  Join join;
  List* nestParams;
};

struct CustomScanMethods {
  const char* CustomName;
  Node* (*CreateCustomScanState)(CustomScan* scan);
};

/// A plan node of an extension. With a `custom_scan_tlist`, the node's target list, quals and `custom_exprs` refer to
/// its entries in the finished plan. The private list is only copied.
struct CustomScan {
  Scan scan;
  uint32 flags;
  List* custom_plans;
  List* custom_exprs;
  List* custom_private;
  List* custom_scan_tlist;
  const CustomScanMethods* methods;
};

// ---- slots ----

/// The place where a node leaves its row.
struct TupleTableSlot {
  NodeTag type;
  bool tts_isempty;
  int tts_nvalid;
  TupleDesc tts_tupleDescriptor;
  Datum* tts_values;
  bool* tts_isnull;
};
inline bool TupIsNull(const TupleTableSlot* slot) { return !slot || slot->tts_isempty; }

TupleDesc ExecTypeFromTL(List* targetList, bool hasoid);
TupleTableSlot* ExecAllocTableSlot(TupleDesc descriptor);
TupleTableSlot* ExecClearTuple(TupleTableSlot* slot);
/// The row whose values and null flags the caller has put into the slot.
TupleTableSlot* ExecStoreVirtualTuple(TupleTableSlot* slot);

// ---- the state of a query ----

struct ExprContext {
  NodeTag type;
  TupleTableSlot *ecxt_scantuple, *ecxt_innertuple, *ecxt_outertuple;
  MemoryContext ecxt_per_tuple_memory;
  EState* ecxt_estate;
  List* ecxt_group;  // the slots that an aggregate reads
};

/// A parameter that the plan sets for itself. With a pending plan, that plan must run before the value is read.
struct ParamExecData {
  void* execPlan;  // a SubPlanState
  Datum value;
  bool isnull;
};

/// A parameter of the query's caller.
struct ParamExternData {
  Datum value;
  bool isnull;
  Oid ptype;
};

using ParamListInfo = struct ParamListInfoData*;
struct ParamListInfoData {
  ParamExternData* (*paramFetch)(ParamListInfo params, int paramid, bool speculative, ParamExternData* workspace);
  int numParams;
  ParamExternData params[];
};

enum ScanDirection { BackwardScanDirection = -1, ForwardScanDirection = 1 };
enum { EXEC_FLAG_EXPLAIN_ONLY = 0x0001 };

struct EState {
  NodeTag type;
  List* es_range_table;
  PlannedStmt* es_plannedstmt;
  MemoryContext es_query_cxt;
  ParamListInfo es_param_list_info;
  ParamExecData* es_param_exec_vals;
  bool es_instrument;
  List* es_subplanstates;
  ExprContext* es_per_tuple_exprcontext;
};

ExprContext* CreateExprContext(EState* estate);
ExprContext* MakePerTupleExprContext(EState* estate);
#define GetPerTupleExprContext(estate) \
  ((estate)->es_per_tuple_exprcontext ? (estate)->es_per_tuple_exprcontext : MakePerTupleExprContext(estate))
#define ResetExprContext(econtext) MemoryContextReset((econtext)->ecxt_per_tuple_memory)

// ---- expressions ----

struct ExprState {
  NodeTag type;
  Expr* expr;  // of a qual: a list of clauses
  PlanState* parent;
};

struct ProjectionInfo {
  NodeTag type;
  List* targetlist;
  ExprContext* econtext;
  TupleTableSlot* result;
};

ExprState* ExecInitQual(List* qual, PlanState* parent);
/// True when every clause is true; without clauses too.
bool ExecQual(ExprState* state, ExprContext* econtext);
TupleTableSlot* ExecProject(ProjectionInfo* projection);

// ---- plan states ----

struct Instrumentation {
  bool running;
  double counter, firsttuple, tuplecount;  // of the current loop; seconds
  double startup, total, ntuples, nloops;  // of the finished ones
};

struct PlanState {
  NodeTag type;
  Plan* plan;
  EState* state;
  TupleTableSlot* (*ExecProcNode)(PlanState* node);
  TupleTableSlot* (*ExecProcNodeReal)(PlanState* node);  // under the measuring one
  Instrumentation* instrument;                           // null unless the query is being measured
  ExprState* qual;
  PlanState *lefttree, *righttree;
  List* initPlan;
  Bitmapset* chgParam;  // parameters that changed since the last scan
  TupleTableSlot* ps_ResultTupleSlot;
  ExprContext* ps_ExprContext;
  ProjectionInfo* ps_ProjInfo;  // null when the scanned row is the result
};

struct SubPlanState {
  NodeTag type;
  SubPlan* subplan;
  PlanState* planstate;
  PlanState* parent;
};

struct ResultState {
  PlanState ps;
  ExprState* resconstantqual;
  bool rs_done;  // the one row of a result without input is out
  bool rs_checkqual;
};

/// What the steps of one level are evaluated against.
struct PartitionPruneContext {
  char strategy;
  int partnatts;
  PartitionBoundInfo boundinfo;
  Oid* partcollation;
  FmgrInfo* partsupfunc;
};

/// One level of a partitioned table. The maps go by the position of a partition; -1 is none.
struct PartitionedRelPruningData {
  int nparts;
  int* subplan_map;  // its place in `appendplans`
  int* subpart_map;  // its own level
  Bitmapset* present_parts;
  List* exec_pruning_steps;  // PartitionPruneStep; none when the level doesn't depend on the plan's parameters
  PartitionPruneContext exec_context;  // filled only where there are steps
};

/// The levels of one partitioned table, the top one first.
struct PartitionPruningData {
  int num_partrelprunedata;
  PartitionedRelPruningData* partrelprunedata;
};

struct PartitionPruneState {
  Bitmapset* other_subplans;  // never pruned
  bool do_exec_prune;         // some level has steps
  int num_partprunedata;
  PartitionPruningData** partprunedata;
};

/// Children that the caller's parameters rule out are not started and have no place here. If that is all of them, the
/// first one stays for EXPLAIN to show.
struct AppendState {
  PlanState ps;
  PlanState** appendplans;
  int as_nplans;
  int as_whichplan;
  PartitionPruneState* as_prune_state;  // or null
};

struct ScanState {
  PlanState ps;
  Relation ss_currentRelation;
  TupleTableSlot* ss_ScanTupleSlot;
};

struct SubqueryScanState {
  ScanState ss;
  PlanState* subplan;
};

struct JoinState {
  PlanState ps;
  JoinType jointype;
  ExprState* joinqual;
};

struct NestLoopState {
  JoinState js;
  bool nl_NeedNewOuter, nl_MatchedOuter;
  TupleTableSlot* nl_NullInnerTupleSlot;
};

struct CustomExecMethods {
  const char* CustomName;
  void (*BeginCustomScan)(CustomScanState* node, EState* estate, int eflags);
  TupleTableSlot* (*ExecCustomScan)(CustomScanState* node);
  void (*EndCustomScan)(CustomScanState* node);
  void (*ReScanCustomScan)(CustomScanState* node);
  void (*ExplainCustomScan)(CustomScanState* node, List* ancestors, ExplainState* es) = nullptr;  // may be left out
};

/// An extension's own state record starts with this one.
struct CustomScanState {
  ScanState ss;
  uint32 flags;
  List* custom_ps;  // states of the plans below, kept by the extension
  const CustomExecMethods* methods;
};

PlanState* ExecInitNode(Plan* node, EState* estate, int eflags);
void ExecEndNode(PlanState* node);
/// Starts the node over, with the parameters that its `chgParam` names changed.
void ExecReScan(PlanState* node);
inline TupleTableSlot* ExecProcNode(PlanState* node) {
  if (node->chgParam != nullptr) ExecReScan(node);
  return node->ExecProcNode(node);
}

/// Gives the node a scan slot for rows of that shape; a later call replaces it.
void ExecInitScanTupleSlot(EState* estate, ScanState* scanstate, TupleDesc descriptor);
using ExecScanAccessMtd = TupleTableSlot* (*)(ScanState* node);
using ExecScanRecheckMtd = bool (*)(ScanState* node, TupleTableSlot* slot);
/// The next row from `access` that passes the node's quals, projected.
TupleTableSlot* ExecScan(ScanState* node, ExecScanAccessMtd access, ExecScanRecheckMtd recheck);
void ExecScanReScan(ScanState* node);
void ExecFreeExprContext(PlanState* node);
/// Runs a pending init plan and stores its value in its parameter.
void ExecSetParamPlan(SubPlanState* node, ExprContext* econtext);

/// Sizes a hash table for so many rows. The counts are powers of two; there is one batch while the rows fit `work_mem`.
void ExecChooseHashTableSize(double ntuples, int tupwidth, bool useskew, bool try_combined_work_mem,
                             int parallel_workers, size_t* space_allowed, int* numbuckets, int* numbatches,
                             int* num_skew_mcvs);
/// Bytes that a group takes in a hash table beside its key and the states of its aggregates.
Size hash_agg_entry_size(int numAggs);

// ---- EXPLAIN ----

enum ExplainFormat { EXPLAIN_FORMAT_TEXT, EXPLAIN_FORMAT_YAML };

struct ExplainState {
  StringInfo str;
  bool analyze;
  ExplainFormat format;
  int indent;
  List* rtable;
};

void ExplainPropertyText(const char* label, const char* value, ExplainState* es);
void ExplainPropertyBool(const char* label, bool value, ExplainState* es);
void ExplainPropertyInteger(const char* label, const char* unit, int64 value, ExplainState* es);
void ExplainPropertyFloat(const char* label, const char* unit, double value, int digits, ExplainState* es);

}  // extern "C"
#pragma GCC visibility pop
