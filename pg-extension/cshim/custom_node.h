#pragma once
// What all kinds of custom plan nodes have in common. A kind is a record of its name and of what only it does:
//
//   struct Sort {
//     static constexpr const char* name = "Pipelined sort";       // shown by EXPLAIN
//     static constexpr const char* recheck = "custom_scan_recheck";  // almost all are called so
//     struct State : CustomNodeState { ... };
//     static Plan* create_plan(PlannerInfo*, RelOptInfo*, CustomPath*, List* tlist, List* clauses, List* children);
//     static void begin(State* state);                            // reads the plan's private list
//     static void explain(const State*, ExplainState*);           // may be left out
//   };
//
// `CustomNode<Sort>` then has the three method tables. A node is of a kind if it refers to the kind's tables.

#include "cshim/cache.h"

struct CustomNodeState : CustomScanState {
  uint64 taskid;  // 0 while no task runs
  BatchCache cache;
};

inline CustomNodeState* custom_state(CustomScanState* node) { return static_cast<CustomNodeState*>(node); }

// The executor's callbacks, as far as they don't depend on the kind.

void begin_custom_node(CustomNodeState* node, EState* estate, int eflags);
/// A row of the node's task, which starts with the first one.
TupleTableSlot* custom_node_next(ScanState* node);
void rescan_custom_node(CustomScanState* node);
void end_custom_node(CustomScanState* node);
/// Ends the task, so that the engine's counters are there when the host prints them.
void explain_custom_node(CustomNodeState* node);

template <class Kind>
struct CustomNode {
  using State = typename Kind::State;

  static Node* create_state(CustomScan* plan) {
    Assert(plan->methods == &scan_methods);
    State* state = reinterpret_cast<State*>(newNode(sizeof(State), T_CustomScanState));
    state->flags = plan->flags;
    state->methods = &exec_methods;
    return reinterpret_cast<Node*>(state);
  }

  static void begin(CustomScanState* node, EState* estate, int eflags) {
    begin_custom_node(custom_state(node), estate, eflags);
    Kind::begin(static_cast<State*>(node));
  }

  static bool recheck(ScanState*, TupleTableSlot*) { elog(ERROR, "%s not implemented!", Kind::recheck); }

  static TupleTableSlot* exec(CustomScanState* node) { return ExecScan(&node->ss, custom_node_next, recheck); }

  static void explain(CustomScanState* node, List*, ExplainState* es) {
    explain_custom_node(custom_state(node));
    if constexpr (requires { Kind::explain; }) Kind::explain(static_cast<State*>(node), es);
  }

  static bool is_state(const CustomScanState* node) { return node->methods == &exec_methods; }
  static bool is_path(const Path* path) {
    return IsA(path, CustomPath) && reinterpret_cast<const CustomPath*>(path)->methods == &path_methods;
  }

  static constexpr CustomPathMethods path_methods = {Kind::name, Kind::create_plan, nullptr};
  static constexpr CustomScanMethods scan_methods = {Kind::name, create_state};
  static constexpr CustomExecMethods exec_methods = {.CustomName = Kind::name,
                                                     .BeginCustomScan = begin,
                                                     .ExecCustomScan = exec,
                                                     .EndCustomScan = end_custom_node,
                                                     .ReScanCustomScan = rescan_custom_node,
                                                     .ExplainCustomScan = explain};
};

// ---- paths and plans ----

/// A custom path over one other path. Its target and costs are still those of that path.
CustomPath* make_custom_path(RelOptInfo* rel, const Path* model, Path* child, const CustomPathMethods* methods);

/// A plan whose rows are computed from those of one child: what it delivers is also its scan target list.
CustomScan* make_custom_plan_over(PlannerInfo* root, CustomPath* path, List* tlist, Plan* child,
                                  const CustomScanMethods* methods);

/// The host puts conditions that are the same for every row into a Result above the plan of each path of a relation. A
/// custom path of the relation over another one gets its own, so the one below can go.
inline Plan* without_gate(Plan* plan) { return IsA(plan, Result) && outerPlan(plan) ? outerPlan(plan) : plan; }
