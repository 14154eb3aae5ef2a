#pragma once
// A connection to a storage node. Apart from the nodes: the client library has lists of its own with the same names.

#include "host/base.h"

struct st_mysql;

namespace host {

st_mysql* connect(const char* hostaddr, uint16 port, const char* user_name, const char* passwd);
/// Rolls back what isn't committed.
void disconnect(st_mysql* connection);
/// False once the node has gone. It costs no question to the node.
bool is_open(st_mysql* connection);

/// Each does nothing where there is nothing to do. A commit gives false if it fails.
void start_transaction(st_mysql* connection);
bool commit_transaction(st_mysql* connection);

/// Gives every row of the answer to `take`, which copies what it needs and raises no ERROR. Null for NULL.
void run_sql(st_mysql* connection, const char* sql, void (*take)(void* context, char** row, unsigned columns),
             void* context);

}  // namespace host
