#pragma once
// What all kinds of custom plan nodes have in common. A kind is a record of its name and of what only it does:
//
//   struct CustomSort {
//     static constexpr const char* name = "Pipelined sort";  // shown by EXPLAIN
//     using Private = SortPrivate;                           // what its plans keep (private_list.h)
//     using State = CustomSortState;                         // a CustomNodeState and a Private, filled in for it
//     static PlanBuilder create_plan;
//     // These may be left out:
//     static void begin(State* state);
//     static void explain(const State*, ExplainState*);
//     static constexpr const char* recheck = "custom_scan_recheck";
//     static constexpr const char* runs_only_next_to_a_shard = "sort";
//   };
//
// `CustomNode<CustomSort>` then has the three method tables. A node is of a kind if it refers to the kind's tables.

#include "cshim/execution/callbacks.h"
#include "cshim/planning/custom_path.h"
#include "cshim/planning/private_list.h"

/// Makes the plan of a path. `clauses` are the relation's restrictions; `children` are the plans of the paths below.
using PlanBuilder = Plan*(PlannerInfo* root, RelOptInfo* rel, CustomPath* path, List* tlist, List* clauses,
                          List* children);

template <class Kind>
struct CustomNode {
  using State = typename Kind::State;

  /// A path without rows, costs and order so far.
  static CustomPath* new_path(RelOptInfo* rel, PathTarget* target, List* children) {
    Path model = {};
    model.parent = rel;
    model.pathtarget = target;
    return make_custom_path(model, children, &path_methods);
  }
  /// A path over another one, whose target, rows, costs, order and outer relations it has so far.
  static CustomPath* path_over(RelOptInfo* rel, Path* child) {
    CustomPath* path = make_custom_path(*child, list_make1(child), &path_methods);
    path->path.parent = rel;
    return path;
  }
  /// A plan that scans what it delivers: `tlist`, or the path's target where the host gives none.
  static CustomScan* new_plan(PlannerInfo* root, CustomPath* path, List* tlist, Plan* outer = nullptr,
                              Plan* inner = nullptr) {
    return make_custom_plan(root, path, tlist, outer, inner, &scan_methods);
  }

  static bool is_path(const Path* path) {
    return IsA(path, CustomPath) && reinterpret_cast<const CustomPath*>(path)->methods == &path_methods;
  }

  static Node* create_state(CustomScan* plan) {
    Assert(plan->methods == &scan_methods);
    show_names(plan);
    State* state = reinterpret_cast<State*>(newNode(sizeof(State), T_CustomScanState));
    state->flags = plan->flags;
    state->methods = &exec_methods;
    return as_node(state);
  }

  static void begin(CustomScanState* node, EState* estate, int eflags) {
    using Private = typename Kind::Private;
    State* state = static_cast<State*>(node);
    begin_custom_node(state, estate, eflags);
    static_cast<Private&>(*state) = decode_private<Private>(plan_of(node)->custom_private);
    if constexpr (requires { Kind::begin; }) Kind::begin(state);
  }

  static bool recheck(ScanState*, TupleTableSlot*) {
    if constexpr (requires { Kind::recheck; }) elog(ERROR, "%s not implemented!", Kind::recheck);
    elog(ERROR, "custom_scan_recheck not implemented!");
  }

  static TupleTableSlot* exec(CustomScanState* node) {
    if constexpr (requires { Kind::runs_only_next_to_a_shard; })
      elog(ERROR, "Bug! The custom %s cannot be executed on computer node.", Kind::runs_only_next_to_a_shard);
    return ExecScan(&node->ss, custom_node_next, recheck);
  }

  static void explain(CustomScanState* node, List*, ExplainState* es) {
    explain_custom_node(custom_state(node));
    if constexpr (requires { Kind::explain; }) Kind::explain(static_cast<State*>(node), es);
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
