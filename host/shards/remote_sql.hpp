#pragma once
// The SQL that a storage node is sent for a scan of one of its tables.

#include "host/executor.h"

namespace host {

/// Fills in a plan that has its target list and quals. Of these it keeps what the storage node can't check.
void write_remote_sql(RemotePlan* plan, Oid relation);
/// The plan's SQL with the present values of its parameters. One that storage nodes don't know, like NaN, is an ERROR.
char* remote_sql_with_values(const RemotePlan* plan, ExprContext* context);

}  // namespace host
