#include "storage/connection.hpp"

#include <errmsg.h>
#include <mysqld_error.h>
#include <poll.h>
#include <sys/socket.h>

#include <atomic>
#include <charconv>
#include <mutex>
#include <thread>
#include <unordered_map>

#include "async/job.hpp"
#include "async/name_lookup.hpp"
#include "async/socket.hpp"
#include "config.hpp"
#include "error.hpp"
#include "storage/client_library.hpp"
#include "storage/url.hpp"

namespace engine {

using namespace std::chrono_literals;

constexpr auto longest_wait_for_room = 15s;

/// The connections to one node.
struct StorageConnection::Node {
  /// Surplus ones are closed. Those in use have no limit: scans that waited for each other's would deadlock.
  static constexpr size_t most_idle = most_scans_at_once;

  std::vector<std::unique_ptr<Link>> idle;
  bool connecting = false;
  Clock::time_point full_until;  // for who connects
  Condvar changed;
  bool watched = false;  // `close_unused` runs

  Node() { idle.reserve(most_idle); }  // who puts one back can't fail

  std::unique_ptr<Link> take() {
    while (!idle.empty()) {
      std::unique_ptr<Link> link = std::move(idle.back());
      idle.pop_back();
      if (link->alive()) return link;
    }
    return nullptr;
  }

  /// Closes those that nobody uses, and ends once none is idle. A node takes only so many connections, and a server has
  /// many sessions, most of which wait for their users: those keep theirs for a tenth of a second. While a query runs,
  /// it is a whole one: where many users wait for each other, the next one often comes as late.
  Async<void> close_unused();
};

struct StorageConnection::Pool {
  std::mutex mutex;
  std::unordered_map<std::string, Node> nodes;  // by URL

  static Pool& instance() {
    static Pool& pool = *new Pool;  // never destroyed: workers use it until the process is gone
    return pool;
  }

  Node& node(const std::string& url) {
    std::lock_guard lock(mutex);
    return nodes[url];
  }
};

bool start_client_library() {
  static const int failure = mysql_server_init(0, nullptr, nullptr);  // once, however many threads come first
  return failure == 0;
}

StorageConnection::Link::Link() {
  client = start_client_library() ? mysql_init(nullptr) : nullptr;
  if (!client) fault("the client library of the storage nodes doesn't start");
  unsigned seconds = 10, no = 0, tcp = MYSQL_PROTOCOL_TCP;
  if (mysql_options(client, MYSQL_OPT_NONBLOCK, nullptr)) {
    mysql_close(client);
    throw std::bad_alloc();
  }
  mysql_options(client, MYSQL_OPT_PROTOCOL, &tcp);  // else "localhost" is this machine's own server, whatever the port
  mysql_options(client, MYSQL_OPT_CONNECT_TIMEOUT, &seconds);
  mysql_options(client, MYSQL_OPT_LOCAL_INFILE, &no);  // a node has no business with our files
  mysql_options(client, MYSQL_SET_CHARSET_NAME, "utf8mb4");
}

StorageConnection::Link::~Link() {
  bool connected = client->methods;
  if (connected && !idle) shutdown(mysql_get_socket(client), SHUT_RDWR);  // else the farewell awaits a silent node
  mysql_close(client);  // first: closing the statement would read all that it has left
  if (statement) mysql_stmt_close(statement);
}

/// A node never speaks first. If there is something to read, it is a farewell.
bool StorageConnection::Link::alive() const {
  char byte;
  return recv(mysql_get_socket(client), &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && errno == EAGAIN;
}

Async<void> StorageConnection::Node::close_unused() {
  bool can_wait = true;
  std::unique_lock lock(Pool::instance().mutex);
  for (; !idle.empty(); lock.lock()) {
    auto since = idle.front()->unused_since;
    auto rest = std::min(std::max(since, last_blocked()) + 100ms, since + 1s) - Clock::now();
    if (rest > 0ms && can_wait) {
      lock.unlock();
      try {
        co_await sleep_for(rest);
      } catch (const std::exception&) {
        can_wait = false;  // a process that hasn't the memory for that needs it back
      }
    } else {
      std::unique_ptr<Link> unused = std::move(idle.front());
      idle.erase(idle.begin());
      lock.unlock();  // before it is closed, which takes a while
    }
  }
  watched = false;
}

StorageConnection::StorageConnection(std::string url, std::stop_token unwanted)
    : url_(std::move(url)), unwanted_(std::move(unwanted)) {}

void StorageConnection::give_back() {
  if (!link_ || !link_->idle) return;
  std::unique_ptr<Link> link = std::move(link_);  // one that isn't kept is closed after the lock is gone
  std::unique_lock lock(Pool::instance().mutex);
  Node& node = Pool::instance().nodes[url_];
  if (node.idle.size() >= Node::most_idle) return;
  try {
    if (!node.watched) spawn(node.close_unused());
    node.watched = true;
  } catch (const std::exception&) {
    return;  // nobody would ever close it
  }
  link->unused_since = Clock::now();
  node.idle.push_back(std::move(link));
  node.changed.notify_one(lock);
}

Async<StorageConnection> StorageConnection::open(std::string url, std::stop_token unwanted) {
  StorageConnection connection(std::move(url), std::move(unwanted));
  Node& node = Pool::instance().node(connection.url_);
  co_await connection.take_link_or_turn(node);
  if (connection.link_) co_return connection;
  struct Turn {
    Node& node;
    ~Turn() {
      std::unique_lock lock(Pool::instance().mutex);
      node.connecting = false;
      node.changed.notify_one(lock);
    }
  } turn{node};
  co_await connection.connect_when_there_is_room(node);
  co_return connection;
}

/// Takes an idle connection, or the turn to make a new one. That is done one at a time: meanwhile short scans hand
/// theirs on, so that many of them need but a few.
Async<void> StorageConnection::take_link_or_turn(Node& node) {
  for (;;) {
    // Whoever is woken and leaves wakes the others: the turn may have been for one of them.
    std::stop_callback wake(unwanted_, WakeAll{Pool::instance().mutex, node.changed});
    check_wanted();
    std::unique_lock lock(Pool::instance().mutex);
    link_ = node.take();
    if (link_) {
      if (!node.connecting) node.changed.notify_one(lock);  // the turn is another's
      co_return;
    }
    if (!std::exchange(node.connecting, true)) co_return;
    if (!unwanted_.stop_requested()) co_await node.changed.wait(lock);
  }
}

/// A node that takes no more connections does so again as soon as other sessions' queries end. It isn't asked all the
/// time: to refuse one costs it as much as a small query.
Async<void> StorageConnection::connect_when_there_is_room(Node& node) {
  for (auto end = Clock::now() + longest_wait_for_room; !link_;) {
    if (Clock::now() >= node.full_until) {
      bool connected = co_await connect();
      if (connected) co_return;
      if (Clock::now() >= end) fail();
      link_.reset();
      node.full_until = Clock::now() + 200ms;
    }
    co_await sleep_for(20ms);
    check_wanted();
    std::lock_guard lock(Pool::instance().mutex);
    link_ = node.take();  // of another scan that has ended
  }
}

/// Runs a function of the client library in its interruptible form: each half says what it waits for.
template <class Result, class Target, class... Args>
Async<Result> StorageConnection::call(int (*start)(Result*, Target*, Args...), int (*resume)(Result*, Target*, int),
                                      Target* target, std::type_identity_t<Args>... args) {
  Result result;
  int waits_for = start(&result, target, args...);
  while (waits_for) waits_for = resume(&result, target, co_await ready(waits_for));
  co_return result;
}

Async<int> StorageConnection::ready(int events) {
  auto end = Clock::time_point::max();
  if (events & MYSQL_WAIT_TIMEOUT)
    end = Clock::now() + std::chrono::milliseconds(mysql_get_timeout_value_ms(link_->client));
  short polled = 0;
  if (events & MYSQL_WAIT_READ) polled |= POLLIN;
  if (events & MYSQL_WAIT_WRITE) polled |= POLLOUT;
  if (events & MYSQL_WAIT_EXCEPT) polled |= POLLPRI;
  for (;;) {
    bool ready = co_await socket_ready(mysql_get_socket(link_->client), polled, 50ms);
    if (ready) co_return events & ~MYSQL_WAIT_TIMEOUT;
    if (executes_ && unwanted_.stop_requested()) end_statement();
    check_wanted();
    if (Clock::now() >= end) co_return MYSQL_WAIT_TIMEOUT;
  }
}

void StorageConnection::check_wanted() const {
  if (unwanted_.stop_requested()) throw Error::internal("nobody wants the rows of the storage node any more");
}

namespace {

/// A statement that is being ended. A process that exits waits for that, or the statement would go on without it.
class Ending {
 public:
  Ending() { count++; }
  ~Ending() { count--; }

 private:
  struct Count : std::atomic<int> {
    ~Count() {
      for (auto end = std::chrono::steady_clock::now() + 1s; *this > 0 && std::chrono::steady_clock::now() < end;)
        std::this_thread::sleep_for(1ms);
    }
  };
  static inline Count count;
};

}  // namespace

/// A node notices that its client has gone only when it has rows to send. A long scan that finds few would go on.
void StorageConnection::end_statement() const {
  try {
    spawn(kill(url_, mysql_thread_id(link_->client)));
  } catch (const std::exception&) {
    // There is no way to tell the node.
  }
}

/// Leaves a node alone that is full or silent.
Async<void> StorageConnection::kill(std::string url, unsigned long connection) {
  Ending ending;
  std::stop_source late;
  Job<> other(run_alone(std::move(url), "KILL " + std::to_string(connection), late.get_token()));
  co_await other.ready_within(1s);
  late.request_stop();
}

Async<void> StorageConnection::run_alone(std::string url, std::string sql, std::stop_token unwanted) {
  StorageConnection node = co_await open(std::move(url), std::move(unwanted));
  co_await node.run(sql);
  node.result_ended();
}

void StorageConnection::fail() const {
  bool of_statement = link_->statement && mysql_stmt_errno(link_->statement);
  unsigned number = of_statement ? mysql_stmt_errno(link_->statement) : mysql_errno(link_->client);
  std::string state = of_statement ? mysql_stmt_sqlstate(link_->statement) : mysql_sqlstate(link_->client);
  std::string text = of_statement ? mysql_stmt_error(link_->statement) : mysql_error(link_->client);
  StorageUrl url(url_);
  throw Error::internal("ERROR " + std::to_string(number) + " (" + state + ") from storage node " + url.host + ":" +
                        std::to_string(url.port) + ": " + text);
}

Async<bool> StorageConnection::connect() {
  StorageUrl url(url_);
  // The client library would hold up the thread while it looks a name up. So it only gets numbers.
  Receiver<NameLookup> answer = look_up(url.host, std::to_string(url.port));
  for (bool ready = false; !ready; check_wanted()) ready = co_await answer.ready_within(50ms);
  std::optional<NameLookup> lookup = co_await answer.next();
  if (lookup->failure != 0)
    throw Error::internal("cannot look up storage node " + url.host + ": " + gai_strerror(lookup->failure));
  for (const addrinfo* address = lookup->addresses.get();; address = address->ai_next) {
    char number[NI_MAXHOST];
    getnameinfo(address->ai_addr, address->ai_addrlen, number, sizeof number, nullptr, 0, NI_NUMERICHOST);
    link_ = std::make_unique<Link>();
    MYSQL* connected = co_await call(mysql_real_connect_start, mysql_real_connect_cont, link_->client, number,
                                     url.user.c_str(), url.password.c_str(), nullptr, url.port, nullptr, 0);
    if (connected) break;
    // The client library has closed this one. If it had no memory for a buffer, it would close it again with the link.
    link_->client->methods = nullptr;
    if (mysql_errno(link_->client) == ER_CON_COUNT_ERROR) co_return false;
    if (!address->ai_next || mysql_errno(link_->client) != CR_CONNECTION_ERROR) fail();
  }
  notice_silence(mysql_get_socket(link_->client));
  // Rows may have to wait for hours until somebody asks for them. By itself a node gives up after a minute.
  // Without autocommit a connection would keep its snapshot and its locks while it waits in the pool.
  // TIMESTAMP columns are read and compared in the connection's time zone, and ours is UTC.
  co_await run("SET net_write_timeout = 31536000, autocommit = 1, time_zone = '+00:00'");
  link_->idle = true;
  co_return true;
}

Async<void> StorageConnection::execute(const std::string& sql, std::span<MYSQL_BIND> values) {
  Link& link = *link_;
  link.idle = false;
  executes_ = true;
  if (!link.statement) link.statement = mysql_stmt_init(link.client);
  if (!link.statement) fail();
  if (link.sql != sql) {  // a rescan runs the same statement again
    int failed =
        co_await call(mysql_stmt_prepare_start, mysql_stmt_prepare_cont, link.statement, sql.data(), sql.size());
    if (failed) fail();
    link.sql = sql;
  }
  size_t placeholders = mysql_stmt_param_count(link.statement);
  if (placeholders != values.size())
    throw Error::internal(std::to_string(values.size()) + " values for " + std::to_string(placeholders) +
                          " placeholders in a statement");
  if (placeholders > 0 && mysql_stmt_bind_param(link.statement, values.data())) fail();
  int failed = co_await call(mysql_stmt_execute_start, mysql_stmt_execute_cont, link.statement);
  if (failed && mysql_stmt_errno(link.statement) == CR_NEW_STMT_METADATA) {
    // The table has got more columns since the statement was prepared. The client library has no way on from here.
    bool connected = co_await connect();
    if (!connected) fail();
    co_return co_await execute(sql, values);
  }
  if (failed) fail();
  if (fields().empty()) result_ended();
}

std::span<const MYSQL_FIELD> StorageConnection::fields() const {
  return {mariadb_stmt_fetch_fields(link_->statement), mysql_stmt_field_count(link_->statement)};
}

void StorageConnection::bind(std::span<MYSQL_BIND> buffers) {
  if (buffers.size() != fields().size()) fault("buffers for another number of fields");
  if (!buffers.empty() && mysql_stmt_bind_result(link_->statement, buffers.data())) fail();
}

void StorageConnection::read_field(size_t field, MYSQL_BIND& buffer) {
  if (mysql_stmt_fetch_column(link_->statement, &buffer, unsigned(field), 0)) fail();
}

/// A called procedure may have more results, which nobody reads.
void StorageConnection::result_ended() { link_->idle = !mysql_more_results(link_->client); }

Async<void> StorageConnection::run(const std::string& sql) {
  link_->idle = false;
  int failed = co_await call(mysql_real_query_start, mysql_real_query_cont, link_->client, sql.data(), sql.size());
  if (failed) fail();
}

Async<int32_t> StorageConnection::query_number(const std::string& sql) {
  MYSQL* client = link_->client;
  co_await run(sql);
  std::unique_ptr<MYSQL_RES, decltype(&mysql_free_result)> result(
      co_await call(mysql_store_result_start, mysql_store_result_cont, client), mysql_free_result);
  if (!result) fail();
  result_ended();
  int32_t number;
  MYSQL_ROW row = mysql_fetch_row(result.get());
  std::string_view text = row && row[0] ? row[0] : "";
  if (std::from_chars(text.begin(), text.end(), number).ec != std::errc())
    throw Error::internal("\"" + sql + "\" gives no number");
  co_return number;
}

}  // namespace engine
