#pragma once
// A connection to a storage node. Apart from the nodes of plans: the client library has lists of its own with the same
// names.

#include <cstdint>

struct st_mysql;
struct st_mysql_res;

st_mysql* connect_to_node(const char* hostaddr, uint16_t port, const char* user_name, const char* passwd);
/// Rolls back what isn't committed.
void disconnect(st_mysql* connection);
/// False once the node has gone. It costs no question to the node.
bool is_open(st_mysql* connection);

/// Also true where the node has gone in the midst of one.
bool in_transaction(const st_mysql* connection);
/// Each does nothing where there is nothing to do. A commit gives false if it fails.
void start_transaction(st_mysql* connection);
bool commit_transaction(st_mysql* connection);

/// The whole answer. It goes with the current memory context.
st_mysql_res* run_sql(st_mysql* connection, const char* sql);
/// The next row as texts, null for NULL; null after the last one.
char** next_row(st_mysql_res* answer);
/// Back to the first row.
void rewind_answer(st_mysql_res* answer);
