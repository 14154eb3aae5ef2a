#pragma once
// What the files of the executor share: one `NodeKind` for each kind of plan node.

#include "host/executor.h"
#include "host/nodes/traversal.hpp"

namespace host {

struct NodeKind {
  PlanState* (*init)(Plan* plan, EState* estate, int eflags);
  TupleTableSlot* (*next)(PlanState* node);
  void (*rescan)(PlanState* node);
  void (*end)(PlanState* node);
};

extern const NodeKind result_kind, append_kind, nestloop_kind;
extern const NodeKind aggregate_kind, sort_kind, unique_kind, limit_kind;
extern const NodeKind seqscan_kind, subquery_scan_kind, remote_kind, custom_kind;

/// The plan, an expression context and the quals.
void init_plan_state(PlanState* node, Plan* plan, EState* estate);
/// Whether the target list passes on rows of so many columns as they are.
bool is_identity(List* targetlist, int columns);
/// The target list over the input's rows; no projection where it is the input's row as it is.
void init_projection(PlanState* node, TupleDesc input);
/// The row itself or its projection; the quals are the caller's.
TupleTableSlot* project(PlanState* node, TupleTableSlot* row);
void open_scan_relation(ScanState* node, Index scanrelid);
void close_scan_relation(ScanState* node);

/// Rescans a child that hangs on no `lefttree` or `righttree`.
void rescan_child(PlanState* parent, PlanState* child);

void end_children(PlanState* node);

Datum evaluate(const void* expr, ExprContext* context, bool* isnull);
Datum evaluate_subplan(const SubPlan* subplan, ExprContext* context, bool* isnull);

void end_measured_loop(Instrumentation* instrument);

// A statement from the start to the end of its execution.
EState* start_execution(PlannedStmt* statement, ParamListInfo parameters, bool measured, int eflags, PlanState** top);
void end_execution(EState* estate, PlanState* top);

/// The text of EXPLAIN for a started statement; after a run with the measured counters.
char* explain_plan(PlanState* top, ExplainFormat format);

}  // namespace host
