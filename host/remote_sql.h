#pragma once
// The SQL that a storage node is sent for a scan of one of its tables.

#include "host/host.h"

/// Whether the storage node of a relation can check the condition.
bool node_checks(PlannerInfo* root, Index relid, Node* condition);

/// Writes the SQL of a plan that has its target list and quals. Of these it keeps what the storage node can't check.
void write_remote_sql(PlannerInfo* root, RemotePlan* plan);

/// The SQL with its parameters' values. One that storage nodes don't know, like NaN, is an ERROR.
char* remote_sql_with_values(const char* sql, List* param_locations, List* param_states, ExprContext* context);
