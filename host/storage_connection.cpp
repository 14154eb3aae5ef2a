#include "host/storage_connection.h"

#include <errmsg.h>
#include <mysql.h>
#include <mysqld_error.h>
#include <poll.h>
#include <sys/socket.h>

#include <chrono>

extern "C" {
#include <postgres.h>

#include <miscadmin.h>
#include <utils/memutils.h>

bool pq_check_connection();  // its header wants those of Kerberos
}

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// The connection whose statement runs, and how long the session still waits for it after a cancel.
static struct {
  MYSQL* connection = nullptr;
  Clock::time_point end = {};  // none before the cancel
} running;

/// False if the socket isn't ready soon, or a signal has come.
static bool is_ready(my_socket socket, my_bool to_read) {
  constexpr int look_every_ms = 50;
  pollfd wanted = {socket, short(to_read ? POLLIN : POLLOUT), 0};
  return poll(&wanted, 1, look_every_ms) > 0;
}

static int wait_until_end(my_socket socket, my_bool to_read, int /*time_limit*/) {
  while (Clock::now() < running.end)
    if (is_ready(socket, to_read)) return 1;
  return 0;
}

/// A client that waits for its node by the function. Null without memory.
static MYSQL* new_client(int (*wait)(my_socket, my_bool, int)) {
  MYSQL* client = mysql_init(nullptr);
  if (!client) return nullptr;
  mysql_options(client, MYSQL_SET_CHARSET_NAME, "utf8mb4");
  mysql_optionsv(client, MARIADB_OPT_IO_WAIT, wait);
  unsigned tcp = MYSQL_PROTOCOL_TCP;  // or "localhost" would be some local socket
  mysql_options(client, MYSQL_OPT_PROTOCOL, &tcp);
  return client;
}

/// Has the node end the statement, which by itself would go on until it has rows to send. False if no answer comes
/// soon: the node may be full or silent.
static bool end_statement(my_socket answer) {
  running.end = Clock::now() + 500ms;
  MYSQL *client = new_client(wait_until_end), *busy = running.connection;
  if (!client) return false;
  char kill[40];
  snprintf(kill, sizeof kill, "KILL QUERY %lu", mysql_thread_id(busy));
  bool ended = false;
  if (mysql_real_connect(client, busy->host, busy->user, busy->passwd, nullptr, busy->port, nullptr, 0))
    // Again and again: where the statement hasn't begun yet, it has no effect.
    while (!ended && Clock::now() < running.end && mysql_query(client, kill) == 0) ended = is_ready(answer, true);
  mysql_close(client);
  return ended;
}

/// Whether the session has been told to end the statement, or its client has gone.
static bool is_unwanted() {
  return QueryCancelPending || ProcDiePending ||
         (running.connection && CheckClientConnectionPending && !pq_check_connection());
}

/// How the client library waits for a node. Once nobody wants the statement any more, it ends there, and the connection
/// lives on with its transaction. Where that isn't possible, the call fails as if the node were gone.
static int wait_for_node(my_socket socket, my_bool to_read, int time_limit) {
  const auto commit_end = Clock::now() + 1s;
  do {
    if (is_unwanted()) {
      if (!running.connection || !to_read) return 0;
      return running.end == Clock::time_point() ? end_statement(socket) : wait_until_end(socket, to_read, time_limit);
    }
    // Nothing cancels a commit, and others may wait for the locks of the session.
    if (InterruptHoldoffCount > 0 && Clock::now() >= commit_end) return 0;
  } while (!is_ready(socket, to_read));
  return 1;
}

[[noreturn]] static void report(const char* message) {
  CHECK_FOR_INTERRUPTS();
  ereport(ERROR, (errcode(ERRCODE_CONNECTION_FAILURE), errmsg("storage node: %s", message)));
  pg_unreachable();
}

MYSQL* connect_to_node(const char* hostaddr, uint16_t port, const char* user_name, const char* passwd) {
  // A full node has room again as soon as other sessions' queries end.
  for (auto end = Clock::now() + 15s;;) {
    MYSQL* connection = new_client(wait_for_node);
    if (!connection) report("out of memory");
    // The client library would forget an initial command for which it has no memory.
    if (mysql_real_connect(connection, hostaddr, user_name, passwd, nullptr, port, nullptr, 0) &&
        mysql_query(connection, "SET time_zone = '+00:00'") == 0)
      return connection;
    bool full = mysql_errno(connection) == ER_CON_COUNT_ERROR;
    const char* message = pstrdup(mysql_error(connection));
    mysql_close(connection);
    if (!full || Clock::now() >= end) report(message);
    pg_usleep(200'000);  // a signal ends it
    CHECK_FOR_INTERRUPTS();
  }
}

void disconnect(MYSQL* connection) { mysql_close(connection); }

bool is_open(MYSQL* connection) {
  char farewell;  // a node never speaks first
  return recv(mysql_get_socket(connection), &farewell, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && errno == EAGAIN;
}

bool in_transaction(const MYSQL* connection) { return connection->server_status & SERVER_STATUS_IN_TRANS; }

void start_transaction(MYSQL* connection) {
  if (!in_transaction(connection)) run_sql(connection, "START TRANSACTION");
}

bool commit_transaction(MYSQL* connection) { return !in_transaction(connection) || mysql_commit(connection) == 0; }

[[noreturn]] static void fail(MYSQL* connection) {
  // Without memory the library leaves the rest of an answer unread, and the next statement would take it for its own.
  if (mysql_errno(connection) == CR_OUT_OF_MEMORY) shutdown(mysql_get_socket(connection), SHUT_RDWR);
  report(mysql_error(connection));
}

MYSQL_RES* run_sql(MYSQL* connection, const char* sql) {
  // Allocated first: nothing may jump while the answer has no owner.
  auto* end = static_cast<MemoryContextCallback*>(palloc0(sizeof(MemoryContextCallback)));
  running = {connection};
  bool failed = mysql_query(connection, sql) != 0;
  MYSQL_RES* answer = failed ? nullptr : mysql_store_result(connection);
  running = {};
  if (failed || (!answer && mysql_errno(connection))) fail(connection);
  end->func = [](void* result) { mysql_free_result(static_cast<MYSQL_RES*>(result)); };
  end->arg = answer;
  MemoryContextRegisterResetCallback(CurrentMemoryContext, end);
  return answer;
}

char** next_row(MYSQL_RES* answer) { return mysql_fetch_row(answer); }

void rewind_answer(MYSQL_RES* answer) { mysql_data_seek(answer, 0); }
