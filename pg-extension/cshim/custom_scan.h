#pragma once
// The remote scan: SQL that the host has written for a shard, run by the engine instead of the host.

#include "cshim/custom_node.h"

struct CustomRemoteScanState : CustomNodeState {
  char *url, *query;
  List* query_params;  // values for the parameter markers in the SQL
  List* quals;         // what the engine filters the rows by
  Oid* query_result_types;
  size_t query_natts;
  Oid shard, node;
};

struct CustomRemoteScan {
  static constexpr const char* name = "CustomRemoteScan";
  static constexpr const char* recheck = "custom_scan_recheck";
  using State = CustomRemoteScanState;
  static Plan* create_plan(PlannerInfo* root, RelOptInfo* rel, CustomPath* path, List* tlist, List* clauses,
                           List* children);
  static void begin(State* state);
};

void register_set_rel_pathlist_hook();
