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
}

using Clock = std::chrono::steady_clock;

/// How the client library waits for a node: until a cancel at the longest. The call then fails as if the node were
/// gone.
static int wait_for_node(my_socket socket, my_bool to_read, int /*time_limit*/) {
  constexpr int look_every_ms = 50;
  const auto commit_end = Clock::now() + std::chrono::seconds(1);
  pollfd wanted = {socket, short(to_read ? POLLIN : POLLOUT), 0};
  do {
    if (QueryCancelPending || ProcDiePending) return 0;  // looked at first: a long answer may come without a pause
    // Nothing cancels a commit, and others may wait for the locks of the session.
    if (InterruptHoldoffCount > 0 && Clock::now() >= commit_end) return 0;
  } while (poll(&wanted, 1, look_every_ms) <= 0);  // also ended by a signal
  return 1;
}

[[noreturn]] static void report(const char* message) {
  CHECK_FOR_INTERRUPTS();
  ereport(ERROR, (errcode(ERRCODE_CONNECTION_FAILURE), errmsg("storage node: %s", message)));
  pg_unreachable();
}

MYSQL* connect_to_node(const char* hostaddr, uint16_t port, const char* user_name, const char* passwd) {
  // A full node has room again as soon as other sessions' queries end.
  for (auto end = Clock::now() + std::chrono::seconds(15);;) {
    MYSQL* connection = mysql_init(nullptr);
    if (!connection) report("out of memory");
    mysql_options(connection, MYSQL_SET_CHARSET_NAME, "utf8mb4");
    mysql_optionsv(connection, MARIADB_OPT_IO_WAIT, wait_for_node);
    unsigned tcp = MYSQL_PROTOCOL_TCP;  // or "localhost" would be some local socket
    mysql_options(connection, MYSQL_OPT_PROTOCOL, &tcp);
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
  if (mysql_query(connection, sql)) fail(connection);
  MYSQL_RES* answer = mysql_store_result(connection);
  if (!answer && mysql_errno(connection)) fail(connection);
  end->func = [](void* result) { mysql_free_result(static_cast<MYSQL_RES*>(result)); };
  end->arg = answer;
  MemoryContextRegisterResetCallback(CurrentMemoryContext, end);
  return answer;
}

char** next_row(MYSQL_RES* answer) { return mysql_fetch_row(answer); }

void rewind_answer(MYSQL_RES* answer) { mysql_data_seek(answer, 0); }
