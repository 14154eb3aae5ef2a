#pragma once
// The remote scan: SQL that the host has written for a shard, run by the engine instead of the host.

#include "cshim/custom_node.h"
#include "cshim/execution/shard.h"

struct RemoteScanPrivate {
  Node* query;  // a string
  List* param_locations;
  List* query_params;  // values for the parameter markers in the SQL
  auto cells() { return std::tie(query, param_locations, query_params); }
};

/// The columns of its scan slot are those that the SQL returns.
struct CustomRemoteScanState : CustomNodeState, RemoteScanPrivate {
  ShardNode source;
  List* quals;  // what the engine filters the rows by
};

struct CustomRemoteScan {
  static constexpr const char* name = "CustomRemoteScan";
  using Private = RemoteScanPrivate;
  using State = CustomRemoteScanState;
  static PlanBuilder create_plan;
  static void begin(State* state);
};

void register_set_rel_pathlist_hook();
