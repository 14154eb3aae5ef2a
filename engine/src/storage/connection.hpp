#pragma once
// The client of the storage nodes. While a node takes its time, other coroutines use the thread.

#include <mysql.h>

#include <chrono>
#include <memory>
#include <span>
#include <stop_token>
#include <string>

#include "async/async.hpp"

namespace engine {

/// A connection from the pool of its URL. It returns there with the end of this object, unless something failed or
/// rows are left unread: then it is closed. So are those in the pool that nobody uses.
class StorageConnection {
 public:
  /// Once `unwanted` signals, whoever waits or reads for long fails. A statement that the node is still busy with is
  /// then ended there.
  static Async<StorageConnection> open(std::string url, std::stop_token unwanted = {});
  StorageConnection(StorageConnection&&) = default;
  ~StorageConnection() { give_back(); }
  /// Returns the connection to the pool now if the node has sent everything. It then has no more rows.
  void give_back();

  /// Runs a statement with a value for each of its placeholders. The rows of its result must then be read.
  Async<void> execute(const std::string& sql, std::span<MYSQL_BIND> values);
  /// The columns of the result; none if the statement has no result.
  std::span<const MYSQL_FIELD> fields() const;
  /// Says where the fields of a row are written to.
  void bind(std::span<MYSQL_BIND> buffers);
  /// Reads one row after the other and calls `take_row` for each, until that gives false or the result ends.
  template <class TakeRow>
  Async<void> read_rows(TakeRow take_row);
  /// Reads a field of the current row again.
  void read_field(size_t field, MYSQL_BIND& buffer);

  /// The first field of the first row that a query yields.
  Async<int32_t> query_number(const std::string& sql);

 private:
  using Clock = std::chrono::steady_clock;

  struct Link {
    MYSQL* client;
    MYSQL_STMT* statement = nullptr;
    std::string sql;    // that the statement was prepared from
    bool idle = false;  // nothing is left to be read
    Clock::time_point unused_since;
    Link();
    ~Link();
    bool alive() const;
  };

  struct Node;
  struct Pool;

  StorageConnection(std::string url, std::stop_token unwanted);

  Async<void> take_link_or_turn(Node& node);
  Async<void> connect_when_there_is_room(Node& node);
  /// False if the node has no room for another connection.
  Async<bool> connect();
  Async<void> run(const std::string& sql);
  Async<int> ready(int events);
  template <class Result, class Target, class... Args>
  Async<Result> call(int (*start)(Result*, Target*, Args...), int (*resume)(Result*, Target*, int), Target* target,
                     std::type_identity_t<Args>... args);
  void check_wanted() const;
  void end_statement() const;
  static Async<void> kill(std::string url, unsigned long connection);
  static Async<void> run_alone(std::string url, std::string sql, std::stop_token unwanted);
  void result_ended();
  [[noreturn]] void fail() const;

  std::string url_;
  std::stop_token unwanted_;
  std::unique_ptr<Link> link_;
  bool executes_ = false;  // a statement that may take long
};

template <class TakeRow>
Async<void> StorageConnection::read_rows(TakeRow take_row) {
  check_wanted();
  if (!link_ || fields().empty()) co_return;
  do {
    int result;
    int waits_for = mysql_stmt_fetch_start(&result, link_->statement);
    while (waits_for) waits_for = mysql_stmt_fetch_cont(&result, link_->statement, co_await ready(waits_for));
    if (result == MYSQL_NO_DATA) co_return result_ended();
    if (result != 0 && result != MYSQL_DATA_TRUNCATED) fail();
  } while (take_row());
}

}  // namespace engine
