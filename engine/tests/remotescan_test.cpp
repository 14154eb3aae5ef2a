#include "plan/remotescan.hpp"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <atomic>
#include <future>
#include <list>
#include <numeric>
#include <set>
#include <thread>

#include "async/job.hpp"
#include "fixtures/failure.hpp"
#include "fixtures/rows.hpp"
#include "scalar/param.hpp"
#include "storage/connection.hpp"
#include "storage/url.hpp"
#include "testing/comes_true.hpp"
#include "testing/storage_node.hpp"
#include "typ/decimal.hpp"

using namespace engine;
using namespace std::literals;
using enum ColumnType;

static std::atomic<bool> name_servers_silent = false;

extern "C" [[gnu::visibility("default")]] int getaddrinfo(const char* host, const char* service, const addrinfo* hints,
                                                          addrinfo** found) {
  static auto find = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  if (host == "unknown"s && !(hints->ai_flags & AI_NUMERICHOST)) {
    for (int tries = 0; tries < 3000 && name_servers_silent; tries++) std::this_thread::sleep_for(1ms);
    name_servers_silent = false;
  }
  if (host == "moved"s && !(hints->ai_flags & AI_NUMERICHOST)) {
    int failure = find("127.0.0.2", service, hints, found);  // where it was
    return failure ? failure : find("127.0.0.1", service, hints, &(*found)->ai_next);
  }
  return find(host, service, hints, found);
}

namespace {

const int log_scans =
    setenv("ENGINE_LOG", "error,engine::plan::scan=debug", 1) + setenv("ENGINE_LOG_STYLE", "never", 1);

StorageNode& node() {
  static StorageNode node;
  static const bool ready = [] {
    node.run("CREATE DATABASE d");
    return true;
  }();
  (void)ready;
  return node;
}

struct Scan {
  std::string query;
  std::vector<ColumnType> types;
  ExprList params = {};
  std::optional<Expr> quals = {};
  std::optional<ExprList> targetlist = {};
  std::string url = node().url();

  Task task() const {
    auto scan = std::make_unique<RemoteScan>();
    scan->database_url = url;
    scan->query = query;
    scan->query_params = params;
    scan->result_type = types;
    scan->quals = quals;
    scan->targetlist = targetlist;
    return engine::task(std::move(scan));
  }
};

EngineRT& runtime = EngineRT::get_instance();

std::vector<DataBlock> run(const Scan& scan) { return run_task(scan.task()); }

std::string error_of(const Scan& scan) {
  return failure([&] { run(scan); });
}

std::string text(const std::optional<Value>& value) {
  if (!value) return "null";
  if (value->type == BINARY) return std::string(std::get<std::string_view>(value->payload));
  if (value->type == DECIMAL) return Decimal::from_bytes(std::get<std::string_view>(value->payload)).to_char_vec();
  return debug_text(*value);
}

Expr constant(Value value) { return std::make_shared<Constant>(value, value.type); }

}  // namespace

TEST(RemoteScan, ReadsEveryType) {
  struct Case {
    const char *definition, *value;
    ColumnType type;
    std::string expected;
  };
  const std::string long_text(100'000, 'x');
  const std::string long_value = "REPEAT('x', 100000)";
  const Case cases[] = {
      {"TINYINT", "1", BOOL, "BOOL(true)"},
      {"INT", "0", BOOL, "BOOL(false)"},
      {"SMALLINT", "-5", INT2, "INT2(-5)"},
      {"INT", "70000", INT2, "INT2(4464)"},  // what doesn't fit is cut
      {"INT", "-70000", INT4, "INT4(-70000)"},
      {"INT UNSIGNED", "4294967295", INT8, "INT8(4294967295)"},
      {"BIGINT", "-9223372036854775808", INT8, "INT8(-9223372036854775808)"},
      {"YEAR", "2024", INT4, "INT4(2024)"},
      {"FLOAT", "0.1", FLOAT4, "FLOAT4(0.1)"},
      {"DOUBLE", "0.1", FLOAT4, "FLOAT4(0.1)"},
      {"DOUBLE", "1e300", FLOAT8, debug_text(Value{FLOAT8, 1e300})},
      {"DECIMAL(65,30)", "-12345678901234567890.123456789012345678901234567890", DECIMAL,
       "-12345678901234567890.12345678901234567890123456789"},
      {"DECIMAL(12,3)", "0", DECIMAL, "0"},
      {"DATE", "'1999-12-31'", DATE, "DATE(-1)"},
      {"DATETIME(6)", "'2000-01-01 00:00:00'", DATE, "DATE(0)"},
      {"DATETIME(6)", "'1999-12-31 23:59:59.999999'", TIMESTAMP, "TIMESTAMP(-1)"},
      {"TIMESTAMP(6) NULL", "'2000-01-02 01:01:01.5'", TIMESTAMPTZ, "TIMESTAMPTZ(90061500000)"},
      {"TIME(6)", "'23:59:59.999999'", TIME, "TIME(86399999999)"},
      {"VARCHAR(20)", "'Käse 🧀'", BINARY, "Käse 🧀"},
      {"CHAR(20)", "''", BINARY, ""},
      {"BLOB", "'a\\0b'", BINARY, std::string("a\0b", 3)},
      {"LONGTEXT", long_value.c_str(), BINARY, long_text},
      {"LONGTEXT", "CONCAT('y', REPEAT('x', 99999))", BINARY, "y" + long_text.substr(1)},
      {"TIME", "NULL", INTERVAL, "null"},
  };
  std::string definitions, values, nulls, names;
  std::vector<ColumnType> types;
  for (size_t i = 0; i < std::size(cases); i++) {
    std::string comma = i ? ", " : "", name = comma + "c" + std::to_string(i);
    names += name;
    definitions += name + " " + cases[i].definition;
    values += comma + cases[i].value;
    nulls += comma + "NULL";
    types.push_back(cases[i].type);
  }
  types.push_back(INT4);  // more than the result has
  node().run("CREATE OR REPLACE TABLE d.types (" + definitions + ", surplus INT); INSERT INTO d.types VALUES (" +
             values + ", 1), (" + nulls + ", 2), (" + values + ", 3)");
  auto blocks = run({"SELECT " + names + " FROM d.types ORDER BY surplus", types});
  ASSERT_EQ(blocks.size(), 1u);
  for (size_t i = 0; i < std::size(cases); i++) {
    const Column& column = blocks[0].column(i);
    EXPECT_EQ(column.atttype, cases[i].type);
    EXPECT_EQ(text(column.row(0)), cases[i].expected) << cases[i].definition;
    EXPECT_EQ(text(column.row(1)), "null") << cases[i].definition;
    EXPECT_EQ(text(column.row(2)), cases[i].expected) << cases[i].definition;
  }
  EXPECT_EQ(blocks[0].column(std::size(cases)).null_count(), 3u);
  EXPECT_EQ(text(run({"SELECT NULL", {INT4}})[0].column(0).row(0)), "null");
  EXPECT_EQ(run({"SELECT * FROM d.types", {BOOL}})[0].columns.size(), 1u);  // fewer than the result has
}

TEST(RemoteScan, RefusesWhatAColumnCannotHold) {
  struct Case {
    const char* value;
    ColumnType type;
    const char* error;
  };
  const Case cases[] = {
      {"TIME'-01:00:00'", TIME, "got negative time from mysql"},
      {"TIME'24:00:00'", TIME, "time field value out of range"},
      {"TIME'-30:00:00'", TIME, "got negative time from mysql"},
      {"CAST('0000-00-00' AS DATE)", DATE, "date field value out of range"},
      {"CAST('2024-05-00 10:00:00' AS DATETIME)", TIMESTAMP, "date field value out of range"},
      {"CAST(1e19 AS UNSIGNED)", INT8, "not implemented: convert UInt(10000000000000000000) to column of 'INT8'"},
      {"'x'", INT4, "not implemented: convert Bytes(x) to column of 'INT4'"},
      {"1e0", INT4, "not implemented: convert Double(1) to column of 'INT4'"},
      {"DATE'2000-01-01'", INTERVAL, "not implemented: convert Date(2000-01-01) to column of 'INTERVAL'"},
      {"5", DECIMAL, "not implemented: Cannot convert Int(5) to column with type 'DECIMAL' "},
      {"'1.2.3'", DECIMAL, "invalid input syntax for type decimal: 1.2.3"},
  };
  for (const Case& c : cases) EXPECT_EQ(error_of({std::string("SELECT ") + c.value, {c.type}}), c.error);
}

TEST(RemoteScan, PassesParameters) {
  Scope scope;
  struct Case {
    std::optional<Value> value;
    const char* expected;
  };
  auto decimal = Decimal::from_str("-12345678901234567890.5", scope).bytes();
  const Case cases[] = {
      {Value{BOOL, true}, "1"},
      {Value{INT2, int16_t(-2)}, "-2"},
      {Value{INT4, -70000}, "-70000"},
      {Value{INT8, int64_t(-9223372036854775807)}, "-9223372036854775807"},
      {Value{FLOAT4, 0.5f}, "0.5"},
      {Value{FLOAT8, 1e100}, "1e100"},
      {Value{DECIMAL, decimal}, "-12345678901234567890.5"},
      {Value{BINARY, std::string_view("it's")}, "it's"},
      {Value{DATE, -1}, "1999-12-31 00:00:00"},
      {Value{TIME, int64_t(86'399'999'999)}, "23:59:59.999999"},
      {Value{TIMESTAMP, int64_t(-1)}, "1999-12-31 23:59:59.999999"},
      {Value{TIMESTAMPTZ, 366 * microseconds_per_day}, "2001-01-01 00:00:00"},
      // Beyond the calendar, the ends of which no row has.
      {Value{DATE, INT32_MIN}, "0000-01-01 00:00:00"},
      {Value{DATE, INT32_MAX}, "9999-12-31 23:59:59.999999"},
      {Value{TIMESTAMP, INT64_MIN}, "0000-01-01 00:00:00"},
      {Value{TIMESTAMPTZ, INT64_MAX}, "9999-12-31 23:59:59.999999"},
      {std::nullopt, "null"},
  };
  Scan scan{"SELECT ", {}};
  for (const Case& c : cases) {
    scan.query += scan.types.empty() ? "CAST(? AS CHAR)" : ", CAST(? AS CHAR)";
    scan.types.push_back(BINARY);
    scan.params.push_back(c.value ? constant(*c.value) : std::make_shared<Constant>(std::nullopt, INT4));
  }
  auto blocks = run(scan);
  for (size_t i = 0; i < std::size(cases); i++) {
    std::string seen = text(blocks[0].column(i).row(0));
    EXPECT_TRUE(seen == cases[i].expected || seen == std::string(cases[i].expected) + ".000000") << seen;
  }

  // A decimal is compared as such, not as a float.
  EXPECT_EQ(numbers(run({"SELECT -12345678901234567890.6 = ?", {INT4}, {constant({DECIMAL, decimal})}}))[0], 0);
  EXPECT_EQ(error_of({"SELECT ?", {INT4}, {constant({INTERVAL, Interval{1, 1, 1}})}}),
            "not implemented: Convert interval to mysql type");
  EXPECT_EQ(error_of({"SELECT ?", {INT4}, {constant({TIMESTAMP, INT64_MAX})}}),
            "storage nodes know no timestamps after the year 9999");
  for (Value value : {Value{FLOAT8, double(NAN)}, Value{FLOAT4, -INFINITY}, Value{DECIMAL, Decimal::nan().bytes()}})
    EXPECT_EQ(error_of({"SELECT ?", {INT4}, {constant(value)}}), "storage nodes know neither NaN nor infinity");
  for (const std::string& digits : {"-1" + std::string(81, '0'), "0." + std::string(81, '0') + "1"})
    EXPECT_EQ(error_of({"SELECT ?", {INT4}, {constant({DECIMAL, Decimal::from_str(digits, scope).bytes()})}}),
              "storage nodes know no numbers of more than 65 digits");
  EXPECT_EQ(error_of({"SELECT ?", {INT4}}), "0 values for 1 placeholders in a statement");
}

TEST(RemoteScan, SendsBlocksOf4096Rows) {
  for (int32_t count : {0, 1, 4095, 4096, 4097, 100'000}) {
    auto blocks =
        run({"SELECT CAST(seq AS INT) FROM d.seq_1_to_100000 WHERE seq <= ?", {INT4}, {constant({INT4, count})}});
    ASSERT_EQ(blocks.size(), size_t(count + 4095) / 4096);
    for (size_t i = 0; i + 1 < blocks.size(); i++) EXPECT_EQ(blocks[i].num_rows(), 4096u);
    std::vector<int32_t> expected(count);
    std::iota(expected.begin(), expected.end(), 1);
    EXPECT_EQ(numbers(blocks), expected);
  }
}

TEST(RemoteScan, KeepsBlocksOfLongTextsSmall) {
  auto blocks = run({"SELECT REPEAT('x', 1000000) FROM d.seq_1_to_100", {BINARY}});
  ASSERT_EQ(blocks.size(), 20u);
  for (const DataBlock& block : blocks) EXPECT_EQ(block.num_rows(), 5u);
}

TEST(RemoteScan, SeesThatATableHasChanged) {
  node().run("CREATE OR REPLACE TABLE d.changing (a INT); INSERT INTO d.changing VALUES (1)");
  const std::string query = "SELECT * FROM d.changing";
  EXPECT_EQ(text(run({query, {INT4}})[0].column(0).row(0)), "INT4(1)");
  node().run("ALTER TABLE d.changing MODIFY a VARCHAR(9)");
  EXPECT_EQ(text(run({query, {BINARY}})[0].column(0).row(0)), "1");
  node().run("ALTER TABLE d.changing ADD b DOUBLE DEFAULT 0.5, ADD c INT FIRST");
  auto blocks = run({query, {INT4, BINARY, FLOAT8}});
  EXPECT_EQ(text(blocks[0].column(0).row(0)), "null");
  EXPECT_EQ(text(blocks[0].column(1).row(0)), "1");
  EXPECT_EQ(text(blocks[0].column(2).row(0)), "FLOAT8(0.5)");
  EXPECT_TRUE(run({"INSERT INTO d.changing (a) VALUES ('x')", {INT4}}).empty());
}

TEST(RemoteScan, SeesNewRowsOnANodeWithoutAutocommit) {
  StorageNode manual;
  manual.run("CREATE DATABASE d; CREATE TABLE d.t (a INT); SET GLOBAL autocommit = 0");
  Scan count{.query = "SELECT COUNT(*) FROM d.t", .types = {INT4}, .url = manual.url()};
  EXPECT_EQ(numbers(run(count)), std::vector{0});
  manual.run("INSERT INTO d.t VALUES (1); COMMIT");
  EXPECT_EQ(numbers(run(count)), std::vector{1});
}

TEST(RemoteScan, FiltersAndProjectsWithTheParametersOfTheRun) {
  Expr limit = std::make_shared<Parameter>(false, 0, INT4);
  Scan scan{"SELECT CAST(seq AS INT), CAST(-seq AS INT) FROM d.seq_1_to_10000 WHERE seq > ?", {INT4, INT4}, {limit}};
  scan.quals = call("<(int4,int4)", {var(1, INT4), call("+(int4,int4)", {limit, constant({INT4, 3})}, INT4)}, BOOL);
  scan.targetlist = {var(2, INT4)};
  Task plan = scan.task();
  // The plan survives the journey to a remote executor.
  plan = wire::read<Task>(wire::write(plan));
  plan.paramset = {0};
  uint64_t id = spawn_task(std::move(plan));
  for (int32_t value : {0, 4094, 9999}) {
    runtime.task_set_params(id, {Constant(Value{INT4, value}, INT4)});
    runtime.task_exec(id);
    std::vector<DataBlock> blocks;
    while (auto output = runtime.task_next(id, 0)) blocks.push_back(std::get<DATABLOCK>(*output).block);
    std::vector<int32_t> expected = {-(value + 1), -(value + 2)};
    if (value == 9999) expected = {-10000};
    EXPECT_EQ(numbers(blocks), expected);
    EXPECT_EQ(blocks.size(), size_t(10000 - value + 4095) / 4096);  // emptied ones are sent too
  }
  runtime.task_end(id);
}

TEST(RemoteScan, ReportsFailuresAndGoesOn) {
  std::string port = std::to_string(node().port()), at_node = " from storage node 127.0.0.1:" + port + ": ";
  auto works = [] { return numbers(run({"SELECT 42", {INT4}})) == std::vector<int32_t>{42}; };
  ASSERT_TRUE(works());

  EXPECT_EQ(error_of({"SELECT x FROM d.nothing", {INT4}}),
            "ERROR 1146 (42S02)" + at_node + "Table 'd.nothing' doesn't exist");
  EXPECT_TRUE(works());
  // Fails after the first rows.
  std::string late = "SELECT IF(seq < 50000, 1, (SELECT 1 UNION SELECT 2)) FROM d.seq_1_to_60000";
  EXPECT_EQ(error_of({late, {INT4}}), "ERROR 1242 (21000)" + at_node + "Subquery returns more than 1 row");
  EXPECT_TRUE(works());

  Scan scan{"SELECT 1", {INT4}};
  scan.url = "mysql://engine:guess@127.0.0.1:" + port + "//";
  EXPECT_EQ(error_of(scan),
            "ERROR 1045 (28000)" + at_node + "Access denied for user 'engine'@'127.0.0.1' (using password: YES)");
  scan.url = "mysql://engine:secret@127.0.0.1:1//";
  EXPECT_EQ(error_of(scan).substr(0, 55), "ERROR 2002 (HY000) from storage node 127.0.0.1:1: Can't");
  EXPECT_TRUE(works());

  // The node breaks the connection in the middle of the rows.
  uint64_t id = spawn_task(Scan{"SELECT CONNECTION_ID() FROM d.seq_1_to_100000000", {INT8}}.task());
  auto connection = text(std::get<DATABLOCK>(*runtime.task_next(id, 0)).block.column(0).row(0));
  node().run("KILL " + connection.substr(5, connection.size() - 6));
  std::optional<TaskOutput> output;
  do {
    output = runtime.task_next(id, 0);
  } while (output && std::holds_alternative<DATABLOCK>(*output));
  ASSERT_TRUE(output);
  EXPECT_NE(std::get<ERR>(*output).error.detail().find("Lost connection"), std::string::npos) << output->debug_text();
  runtime.task_end(id);
  EXPECT_TRUE(works());

  // The node closes a connection that waits in the pool.
  int64_t idle = run({"SELECT CONNECTION_ID()", {INT8}})[0].column(0).typed_array<int64_t>()[0];
  EXPECT_EQ(run({"SELECT CONNECTION_ID()", {INT8}})[0].column(0).typed_array<int64_t>()[0], idle);
  node().run("KILL " + std::to_string(idle));
  EXPECT_TRUE(works());
}

TEST(RemoteScan, KeepsRowsForAReaderThatTakesItsTime) {
  node().run("SET GLOBAL net_write_timeout = 1");
  Scan scan{"SELECT REPEAT('x', 200) FROM d.seq_1_to_200000", {BINARY}};
  // Under another name the node gets a new connection. Those in the pool keep the time-out that they began with.
  scan.url.replace(scan.url.find("127.0.0.1"), 9, "localhost");
  uint64_t id = spawn_task(scan.task());
  size_t rows = 0;
  while (auto output = runtime.task_next(id, 0)) {
    if (rows == 0) std::this_thread::sleep_for(2500ms);
    rows += block_of(std::move(*output)).block.num_rows();
  }
  runtime.task_end(id);
  node().run("SET GLOBAL net_write_timeout = DEFAULT");
  EXPECT_EQ(rows, 200'000u);
}

TEST(RemoteScan, StopsWhenNobodyWantsItsRows) {
  for (const char* query : {"SELECT CAST(seq AS INT) FROM d.seq_1_to_1000000000000", "SELECT SLEEP(100000)"}) {
    uint64_t id = spawn_task(Scan{query, {INT4}}.task());
    try {
      runtime.task_next(id, 1);
    } catch (const Error& error) {
      EXPECT_EQ(error.kind(), Error::Kind::TaskTimeoutErr);
    }
    runtime.task_exec(id);  // the first run loses its receiver, the second one is canceled
    runtime.task_end(id);
  }
  // No connection with unread rows is used again.
  EXPECT_EQ(numbers(run({"SELECT 42", {INT4}})), std::vector<int32_t>{42});
}

TEST(RemoteScan, EndsAtTheNodeWhenNobodyWantsItsRows) {
  // A long scan that finds nothing, and one that sends a row and then finds no other.
  for (const char* condition : {"seq % 2 = 3", "seq = 1 OR seq % 2 = 3"}) {
    const std::string query = "SELECT REPEAT('x', 100000) FROM d.seq_1_to_1000000000000 WHERE "s + condition;
    uint64_t id = spawn_task(Scan{query, {BINARY}}.task());
    EXPECT_THROW(runtime.task_next(id, 1), Error);
    runtime.task_end(id);
    const Scan busy{"SELECT count(*) FROM information_schema.processlist WHERE info LIKE 'SELECT REPEAT%'", {INT8}};
    EXPECT_TRUE(comes_true([&] { return run(busy)[0].column(0).typed_array<int64_t>()[0] == 0; })) << query;
  }
}

TEST(RemoteScan, LeavesTheThreadsToOthersWhileNodesTakeTheirTime) {
  StorageConnection gate = block_on(StorageConnection::open(node().url()));
  ASSERT_EQ(block_on(gate.query_number("SELECT GET_LOCK('gate', 0)")), 1);
  Task root = task(pass_on);
  constexpr int scans = 100;  // more than there are threads, fewer than a node takes connections
  for (int i = 0; i < scans; i++)
    root.add(Scan{"SELECT GET_LOCK('gate', 100000) AND RELEASE_LOCK('gate')", {INT4}}.task());
  uint64_t id = spawn_task(std::move(root));
  EXPECT_THROW(runtime.task_next(id, 1), Error);
  // More scans wait at once than there are threads, and yet another one runs.
  const Scan waiting{"SELECT count(*) FROM information_schema.processlist WHERE state = 'User lock'", {INT8}};
  while (run(waiting)[0].column(0).typed_array<int64_t>()[0] < scans) std::this_thread::sleep_for(10ms);
  block_on(gate.query_number("SELECT RELEASE_LOCK('gate')"));
  int blocks = 0;
  while (runtime.task_next(id, 0)) blocks++;
  EXPECT_EQ(blocks, scans);
  runtime.task_end(id);
}

TEST(StorageConnection, DoesNotWaitForASilentNameServerWhenNobodyWantsIt) {
  name_servers_silent = true;
  std::stop_source unwanted;
  unwanted.request_stop();
  EXPECT_THROW(block_on(StorageConnection::open("mysql://u:p@unknown:1//", unwanted.get_token())), Error);
  EXPECT_TRUE(name_servers_silent) << "it has waited for the answer";
  name_servers_silent = false;
}

TEST(StorageConnection, QueriesANumber) {
  auto ask = [](std::string sql, std::string host = "127.0.0.1") -> Async<int32_t> {
    std::string url = node().url();
    StorageConnection connection = co_await StorageConnection::open(url.replace(url.find("127.0.0.1"), 9, host));
    co_return co_await connection.query_number(sql);
  };
  for (const char* host : {"127.0.0.1", "localhost", "moved"})
    EXPECT_EQ(block_on(ask("SELECT @@port", host)), node().port()) << host;
  for (const char* sql : {"SELECT NULL", "SELECT 'x'", "SELECT 1 FROM d.seq_1_to_9 WHERE seq > 9", "DO 0", "nonsense"})
    EXPECT_THROW(block_on(ask(sql)), Error) << sql;
}

TEST(StorageConnection, OnlySoManyStayIdle) {
  constexpr size_t at_once = most_scans_at_once + 4;
  std::set<int32_t> ids;
  for (int round = 0; round < 2; round++) {
    std::list<StorageConnection> held;
    while (held.size() < at_once) {
      held.push_back(block_on(StorageConnection::open(node().url())));
      ids.insert(block_on(held.back().query_number("SELECT CONNECTION_ID()")));
    }
  }
  EXPECT_GE(ids.size(), at_once + 4);
}

TEST(StorageConnection, WaitsForRoomOnANodeThatHasTooMany) {
  StorageNode full;
  full.run("SET GLOBAL max_connections = 10");
  std::list<StorageConnection> held;
  for (int i = 0; i < 11; i++) held.push_back(block_on(StorageConnection::open(full.url())));  // one is for its master
  std::stop_source unwanted;
  auto open = [&](std::stop_token unwanted) { block_on(StorageConnection::open(full.url(), std::move(unwanted))); };
  std::future<void> canceled = std::async(std::launch::async, open, unwanted.get_token());
  std::future<void> patient = std::async(std::launch::async, open, std::stop_token());
  EXPECT_EQ(patient.wait_for(200ms), std::future_status::timeout);
  unwanted.request_stop();
  EXPECT_THROW(canceled.get(), Error);
  held.pop_back();
  EXPECT_NO_THROW(patient.get());
}

TEST(StorageConnection, ShortScansShareAFew) {
  StorageNode fresh;
  auto scan = [&](Sender<int> done) -> Async<void> {
    StorageConnection connection = co_await StorageConnection::open(fresh.url());
    co_await done.send(co_await connection.query_number("SELECT CONNECTION_ID()"));
  };
  constexpr int scans = 200;
  Channel<int> ids(scans);
  for (int i = 0; i < scans; i++) spawn(scan(ids.sender));
  ids.sender = {};
  std::set<int> connections;
  while (auto id = block_on(ids.receiver.next())) connections.insert(*id);
  EXPECT_LT(connections.size(), scans / 4);
}

TEST(StorageConnection, ThoseThatNobodyWantsStopWaitingForASilentNode) {
  std::stop_source unwanted;
  const std::string new_url = node().url() + "new";
  auto scan = [&]() -> Async<void> { co_await StorageConnection::open(new_url, unwanted.get_token()); };
  node().freeze();
  std::list<Job<>> scans;
  while (scans.size() < 8) scans.emplace_back(scan());  // one connects, the others wait for it
  std::this_thread::sleep_for(20ms);
  unwanted.request_stop();
  for (Job<>& job : scans) EXPECT_TRUE(block_on(job.ready_within(10s)));
  node().thaw();
}

TEST(StorageConnection, TheTurnToConnectPassesOnFromWhoIsNotWantedAnyMore) {
  auto scan = [](std::stop_token unwanted) -> Async<void> {
    co_await StorageConnection::open("mysql://u:p@unknown:2//", unwanted);
  };
  name_servers_silent = true;
  std::stop_source connects, waits;
  std::list<Job<>> scans;
  for (std::stop_token unwanted : {connects.get_token(), waits.get_token(), std::stop_token()}) {
    scans.emplace_back(scan(unwanted));
    std::this_thread::sleep_for(20ms);
  }
  // The latest to wait for a signal gets it first. So the turn comes to the second scan before its signal does.
  std::stop_callback first(waits.get_token(), [&] {
    connects.request_stop();
    block_on(std::next(scans.begin())->ready_within(10s));
  });
  waits.request_stop();
  name_servers_silent = false;
  EXPECT_TRUE(block_on(scans.back().ready_within(10s)));
}

TEST(StorageConnection, NoneIsKeptThatNobodyUses) {
  std::list<StorageConnection> held;
  for (int i = 0; i < 3; i++) held.push_back(block_on(StorageConnection::open(node().url())));
  held.clear();
  // Nor by a cursor whose reader takes his time: the node has sent both blocks, but there is room for only one.
  uint64_t cursor =
      spawn_task(Scan{"SELECT CAST(seq AS INT) FROM d.seq_1_to_5000", {INT4}}.task(), {.channel_size = 1});
  runtime.task_next(cursor, 0);
  runtime.task_exec(cursor);
  EXPECT_TRUE(comes_true([] {
    StorageConnection only = block_on(StorageConnection::open(node().url()));
    const char* connections = "SELECT count(*) FROM information_schema.processlist WHERE user = 'engine'";
    return block_on(only.query_number(connections)) == 1;
  }));
  runtime.task_end(cursor);
}

TEST(StorageUrl, TellsNoPassword) {
  StorageUrl url("mysql://a%40b:p%3a%2F%25@fe80::1:3306//");
  EXPECT_EQ(url.user + " " + url.password + " " + url.host + " " + std::to_string(url.port), "a@b p:/% fe80::1 3306");
  for (const char* wrong : {"http://u:secret@h:1//", "mysql://u:secret%4@h:1//", "mysql://u:secret%zz@h:1//",
                            "mysql://u:secret@h//", "mysql://u:secret@h:99999//", "mysql://u:secret@h:1x//"}) {
    Scan scan{"SELECT 1", {INT4}};
    scan.url = wrong;
    std::string error = error_of(scan);
    EXPECT_TRUE(error.starts_with("storage node URL: ")) << wrong;
    EXPECT_EQ(error.find("secret"), error.npos) << error;
  }
  testing::internal::CaptureStderr();
  run({"SELECT 1", {INT4}});
  std::string log = testing::internal::GetCapturedStderr(), port = std::to_string(node().port());
  EXPECT_NE(log.find("] execute query: \"SELECT 1\" on \"mysql://127.0.0.1:" + port + "//\"\n"), log.npos) << log;
}
