#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

using Cell = std::optional<std::string>;

struct Rows {
  std::vector<std::string> columns;
  std::vector<std::vector<Cell>> rows;
};

/// An ERROR of the server.
struct SqlError : std::runtime_error {
  SqlError(const std::string& message, std::string sqlstate) : std::runtime_error(message), sqlstate(sqlstate) {}
  std::string sqlstate;  // empty if the connection is lost
};

/// A user's connection to the server.
class Session {
 public:
  /// `address` is one of libpq.
  explicit Session(const std::string& address);
  ~Session();
  Session(const Session&) = delete;

  /// Runs statements with semicolons between them, and gives the answer to the last one. Throws an SqlError.
  Rows run(const std::string& statements);
  /// The only value of an answer.
  std::string value(const std::string& query) { return run(query).rows.at(0).at(0).value_or("NULL"); }
  /// A plan, or another answer of one column, as one text.
  std::string text(const std::string& query);

  /// Asks the server to end the statement that runs. Other threads may call it.
  void cancel() const;
  int process() const;

  /// "WARNING:  ...", since the last call.
  std::vector<std::string> take_notices() { return std::exchange(notices_, {}); }

 private:
  struct pg_conn* connection_;
  std::vector<std::string> notices_;
};
