#pragma once
// A connection to a storage node. Apart from the nodes: the client library has lists of its own with the same names.

#include "host/base.h"

struct st_mysql;

namespace host {

st_mysql* connect(const char* hostaddr, uint16 port, const char* user_name, const char* passwd);
void disconnect(st_mysql* connection, bool commit);

/// Gives every row of the answer to `take`, which copies what it needs and raises no ERROR. Null for NULL.
void run_sql(st_mysql* connection, const char* sql, void (*take)(void* context, char** row, unsigned columns),
             void* context);

}  // namespace host
