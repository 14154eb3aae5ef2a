/*
 * Runs SQL over one libpq connection, which lives exactly as long as its Session. Results are
 * copied into Rows, so that they outlast libpq's own, and failures become an SqlError. Notices
 * arrive through a callback while libpq works, and gather until they are taken.
 */
#include "testing/cluster/session.hpp"

#include <libpq-fe.h>

#include <memory>

Session::Session(const std::string& address) : connection_(PQconnectdb(address.c_str())) {
  if (PQstatus(connection_) != CONNECTION_OK) {
    // The message belongs to the connection, so it is copied before PQfinish. The destructor won't
    // run after a throw from here.
    SqlError error(PQerrorMessage(connection_), "");
    PQfinish(connection_);
    throw error;
  }
  auto note = [](void* session, const char* notice) {
    std::string text = notice;
    static_cast<Session*>(session)->notices_.push_back(text.substr(0, text.find_last_not_of('\n') + 1));
  };
  PQsetNoticeProcessor(connection_, note, this);
}

Session::~Session() { PQfinish(connection_); }

Rows Session::run(const std::string& statements) {
  std::unique_ptr<PGresult, decltype(&PQclear)> result(PQexec(connection_, statements.c_str()), PQclear);
  // A null result counts as PGRES_FATAL_ERROR, so it takes the error path too.
  ExecStatusType status = PQresultStatus(result.get());
  if (status != PGRES_TUPLES_OK && status != PGRES_COMMAND_OK && status != PGRES_EMPTY_QUERY) {
    auto field = [&](int code) {
      const char* text = PQresultErrorField(result.get(), code);
      return std::string(text ? text : "");
    };
    std::string message = field(PG_DIAG_MESSAGE_PRIMARY);
    // Errors that libpq itself raises, as for a lost connection, lack these fields. The
    // connection's message stands in then, and the SQLSTATE stays empty.
    throw SqlError(message.empty() ? PQerrorMessage(connection_) : message, field(PG_DIAG_SQLSTATE));
  }
  Rows answer;
  int columns = PQnfields(result.get());
  for (int i = 0; i < columns; i++) answer.columns.push_back(PQfname(result.get(), i));
  for (int row = 0; row < PQntuples(result.get()); row++) {
    // Cells start as nullopt, which keeps NULL apart from an empty string.
    auto& cells = answer.rows.emplace_back(columns);
    for (int i = 0; i < columns; i++)
      if (!PQgetisnull(result.get(), row, i)) cells[i] = PQgetvalue(result.get(), row, i);
  }
  return answer;
}

std::string Session::text(const std::string& query) {
  std::string all;
  for (const auto& row : run(query).rows) all += row.at(0).value_or("") + "\n";
  return all;
}

void Session::cancel() const {
  // The request travels over a connection of its own, so it needn't wait for the statement that
  // occupies this one.
  std::unique_ptr<PGcancel, decltype(&PQfreeCancel)> request(PQgetCancel(connection_), PQfreeCancel);
  char error[256];
  PQcancel(request.get(), error, sizeof error);
}

int Session::process() const { return PQbackendPID(connection_); }
