#pragma once
// What the host's executor calls to run a custom node, as far as that doesn't depend on the node's kind.

#include "cshim/execution/cache.h"

struct CustomNodeState : CustomScanState {
  uint64 taskid;  // 0 while no task runs
  BatchCache cache;
};

inline CustomNodeState* custom_state(CustomScanState* node) { return static_cast<CustomNodeState*>(node); }
inline CustomScan* plan_of(const CustomScanState* node) { return reinterpret_cast<CustomScan*>(node->ss.ps.plan); }

void begin_custom_node(CustomNodeState* node, EState* estate, int eflags);
/// A row of the node's task, which starts with the first one.
TupleTableSlot* custom_node_next(ScanState* node);
void rescan_custom_node(CustomScanState* node);
void end_custom_node(CustomScanState* node);
/// Ends the task, so that the engine's counters are there when the host prints them.
void explain_custom_node(CustomNodeState* node);
/// The text form leaves out a parallelism of 0.
void explain_parallelism(int parallelism, ExplainState* es);
