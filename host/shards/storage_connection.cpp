/*
 * Wraps the MySQL client library so that its failures become ERRORs and a cancel can end a wait.
 * `connect` installs `wait_for_node`, through which later calls wait for the socket, and `report`
 * turns a failed call into the fitting ERROR. Transaction state is read from the status that came
 * with the node's last reply.
 */
#include "host/shards/storage_connection.hpp"

#include <mysql.h>
#include <poll.h>

namespace host {
namespace {

/// How the client library waits for a node: until a cancel at the longest. The call then fails as if the node were
/// gone.
int wait_for_node(my_socket socket, my_bool to_read, int /*time_limit*/) {
  constexpr int look_every_ms = 50;
  pollfd wanted = {socket, static_cast<short>(to_read ? POLLIN : POLLOUT), 0};
  // `poll` gives 0 after 50 ms without news and -1 if a signal interrupts it. Both lead to a look
  // at the cancel flag and another round.
  while (poll(&wanted, 1, look_every_ms) <= 0)
    if (QueryCancelPending) return 0;
  return 1;
}

// The interrupt check goes first: a cancelled wait then ends as a cancel, not as a connection
// failure.
[[noreturn]] void report(MYSQL* connection) {
  CHECK_FOR_INTERRUPTS();
  ereport(ERROR, (errcode(ERRCODE_CONNECTION_FAILURE), errmsg("storage node: %s", mysql_error(connection))));
}

bool in_transaction(const MYSQL* connection) { return connection->server_status & SERVER_STATUS_IN_TRANS; }

}  // namespace

MYSQL* connect(const char* hostaddr, uint16 port, const char* user_name, const char* passwd) {
  MYSQL* connection = mysql_init(nullptr);
  unsigned tcp = MYSQL_PROTOCOL_TCP;
  mysql_options(connection, MYSQL_OPT_PROTOCOL, &tcp);  // else "localhost" is a socket, whatever the port
  mysql_options(connection, MYSQL_SET_CHARSET_NAME, "utf8mb4");
  mysql_options(connection, MYSQL_INIT_COMMAND, "SET time_zone = '+00:00'");  // the server lives in UTC
  mysql_optionsv(connection, MARIADB_OPT_IO_WAIT, wait_for_node);
  if (mysql_real_connect(connection, hostaddr, user_name, passwd, nullptr, port, nullptr, 0)) return connection;
  // Copied because `mysql_close` frees the connection that holds the text.
  char* message = pstrdup(mysql_error(connection));
  mysql_close(connection);
  CHECK_FOR_INTERRUPTS();
  ereport(ERROR, (errcode(ERRCODE_CONNECTION_FAILURE), errmsg("storage node %s:%d: %s", hostaddr, port, message)));
}

void disconnect(MYSQL* connection) { mysql_close(connection); }

bool is_open(MYSQL* connection) {
  // Between statements, something to read can only mean that the node has hung up, so a timeout of
  // 0 answers at once.
  pollfd farewell = {mysql_get_socket(connection), POLLIN, 0};  // a node never speaks first
  return poll(&farewell, 1, 0) == 0;
}

void start_transaction(MYSQL* connection) {
  if (!in_transaction(connection)) run_sql(connection, "START TRANSACTION", nullptr, nullptr);
}

bool commit_transaction(MYSQL* connection) { return !in_transaction(connection) || mysql_commit(connection) == 0; }

void run_sql(MYSQL* connection, const char* sql, void (*take)(void* context, char** row, unsigned columns),
             void* context) {
  if (mysql_query(connection, sql)) report(connection);
  MYSQL_RES* result = mysql_store_result(connection);
  // No result is normal for a statement without columns, like START TRANSACTION. With columns, it
  // means that fetching the rows failed.
  if (!result && mysql_field_count(connection) > 0) report(connection);
  if (!result) return;
  while (MYSQL_ROW row = mysql_fetch_row(result)) take(context, row, mysql_num_fields(result));
  mysql_free_result(result);
}

}  // namespace host
