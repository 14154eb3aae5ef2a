// The module as the host sees it: loaded, planned with, run over a real storage node, failing and cancelled.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "host/host.h"
#include "host/server.hpp"
#include "testing/storage_node.hpp"

namespace {

using Lines = std::vector<std::string>;

// The position is the number of the column: types[5] belongs to c5 of all_types on the storage
// node. A change here needs the same change in that table.
constexpr const char* types[] = {"int2",          "int4",        "int8", "float4", "float8",
                                 "numeric(20,4)", "varchar(20)", "date", "time",   "timestamp"};

class Module : public testing::Test {
 protected:
  // Shards and tables are made once, through a server object that ends with this function. The
  // tests use them through the `server` member that each of them has.
  static void SetUpTestSuite() {
    host::Server server;
    server.load(MODULE);
    // Counted before the storage node is started, so that only the loading of the module can have
    // added a thread.
    threads_after_load = std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});

    server.set("extension.enable_custom_seqscan", "off");  // there is no executor beside this node
    node = new StorageNode;
    // The divisors of the NULLs differ, so they fall into different rows for each column, while c1
    // has none. The row with n = 10 has c0 = -40, c2 = -10000000070, which needs 64 bits, c3 = 5,
    // c4 = NULL, c5 = 1000.0010, c7 = 2000-01-09 and c9 = 2000-01-01 00:09:59. The 9000 rows are
    // more than two batches of 4096. SLEEP returns 0, so the view `slow` delivers the ids 1 and 2
    // unchanged, 1.25 seconds apiece.
    node->run(R"(
      CREATE DATABASE shop; USE shop;
      CREATE TABLE all_types (c0 SMALLINT, c1 INT PRIMARY KEY, c2 BIGINT, c3 FLOAT, c4 DOUBLE, c5 DECIMAL(20,4),
                              c6 VARCHAR(20), c7 DATE, c8 TIME(6), c9 DATETIME(6));
      INSERT INTO all_types SELECT
        IF(n % 7 = 0, NULL, n % 100 - 50), n, IF(n % 11 = 0, NULL, n * 1000000007 * IF(n % 2, 1, -1)),
        IF(n % 13 = 0, NULL, n / 2), IF(n % 5 = 0, NULL, n / -64), IF(n % 3 = 0, NULL, n * 1000001 / 10000),
        IF(n % 17 = 0, NULL, CONCAT('näme ', n)), IF(n % 19 = 0, NULL, '1999-12-30' + INTERVAL n DAY),
        IF(n % 23 = 0, NULL, SEC_TO_TIME(n)), IF(n % 29 = 0, NULL, '1999-12-31 23:59:59' + INTERVAL n MINUTE)
        FROM (SELECT CAST(seq AS SIGNED) AS n FROM seq_1_to_9000) AS numbers;
      CREATE TABLE few (id INT PRIMARY KEY, word VARCHAR(10), code CHAR(3));
      INSERT INTO few VALUES (1, 'one', 'a'), (2, 'two', 'b'), (3, 'three', 'abc');
      CREATE VIEW slow AS SELECT id + SLEEP(1.25) AS id FROM few WHERE id < 3;
      CREATE TABLE endless (id INT) AS SELECT seq AS id FROM seq_1_to_2000000;
      CREATE TABLE wide_values AS SELECT 'too long for it' AS word, 123456.0 AS amount;
    )");
    server.add_shard(1, {node->host, node->port(), node->user, node->password});
    // Shards 2 and 3 are there to fail: one has a port where no connection is accepted, the other
    // a wrong password. FailuresAreTheHosts expects a different error number for each.
    server.add_shard(2, {node->host, 1, node->user, node->password});
    server.add_shard(3, {node->host, node->port(), node->user, "another"});
    server.create_table({.name = "shop.unreachable", .columns = {{"id", "int4"}}, .shard = 2});
    server.create_table({.name = "shop.forbidden", .columns = {{"id", "int4"}}, .shard = 3});
    host::TableDefinition every{.name = "shop.all_types", .columns = {}, .shard = 1, .rows = 9000};
    // The name is made before the column is added, so the numbers start at c0 and follow the
    // positions in `types`.
    for (const char* type : types) every.columns.push_back({"c" + std::to_string(every.columns.size()), type});
    server.create_table(every);
    server.create_table(
        {.name = "shop.few", .columns = {{"id", "int4"}, {"word", "varchar(10)"}, {"code", "bpchar(3)"}}, .shard = 1});
    server.create_table({.name = "shop.slow", .columns = {{"id", "int4"}}, .shard = 1});
    server.create_table({.name = "shop.endless", .columns = {{"id", "int4"}}, .shard = 1, .rows = 2e6});
    // Only the host knows this table; the storage node answers that it doesn't exist.
    server.create_table({.name = "shop.missing", .columns = {{"id", "int4"}}, .shard = 1});
    // Both columns are narrower here than on the storage node: the word has 15 characters for 4,
    // and numeric(4,2) ends at 99.99 while the amount is 123456.0. Reading either one has to fail
    // instead of cutting the value.
    server.create_table(
        {.name = "shop.wide_values", .columns = {{"word", "varchar(4)"}, {"amount", "numeric(4,2)"}}, .shard = 1});
    // The rows are given here and not on a storage node, so this table supplies outer rows and
    // parameters to scans of the shard. The NULL letter is a parameter that matches no code.
    server.create_table({.name = "shop.local",
                         .columns = {{"number", "int4"}, {"letter", "bpchar(3)"}},
                         .contents = {{"1", "b"}, {"3", "a"}, {"2", std::nullopt}}});
  }
  static void TearDownTestSuite() { delete node; }

  Lines run(const std::string& query, const std::vector<host::Parameter>& parameters = {}) {
    return server.run(query, parameters).lines();
  }

  // Gives "sqlstate message @context", or "none" without an error. The @ marks the end of the
  // message, so an expected text that ends with it also says that nothing follows the message.
  std::string failure_of(const std::string& query) {
    try {
      server.run(query);
    } catch (const host::Error& error) {
      return error.sqlstate + " " + error.message + " @" + error.context;
    }
    return "none";
  }

  static inline StorageNode* node;
  static inline long threads_after_load;
  host::Server server;
};

TEST_F(Module, Loads) {
  EXPECT_EQ(threads_after_load, 1);  // the host forks afterwards
  std::pair<const char*, const char*> settings[] = {
      {"enable_custom_planner", "on"},    {"enable_custom_limit", "on"}, {"max_custom_indexscan_parallelism", "8"},
      {"custom_sort_parallelism", "4"},   {"custom_batch_size", "4096"}, {"channel_size", "10"},
      {"enable_jemalloc_profile", "off"}, {"data_dir", "/tmp"}};
  for (auto [name, value] : settings) EXPECT_EQ(server.show(std::string("extension.") + name), value);

  server.set("extension.dump_jemalloc_profile", "on");
  // Asking for a profile while profiling is off is a warning and not an error, so the call before
  // returns normally.
  EXPECT_EQ(server.take_notices(), Lines({"WARNING: enable_jemalloc_profile = off, nothing will be done."}));
  EXPECT_THROW(server.set("extension.custom_batch_size", "1023"), host::Error);
  EXPECT_THROW(server.set("extension.data_dir", "/"), host::Error);
  EXPECT_THROW(server.set("extension.channel_size", "11", /*superuser=*/false), host::Error);
}

// The host can run every query without the module. What it delivers then is right.
TEST_F(Module, DeliversWhatTheHostDelivers) {
  const std::string names = "SELECT c6, c1, c5 FROM all_types", from_names = " FROM (" + names + ") s";
  // `number` comes from the outer row, so the scan of `few` runs again with a new parameter for
  // each row of `local`.
  const std::string by_number = " FROM local, LATERAL (SELECT word, id FROM few WHERE few.id = number) f";
  struct {
    std::string query;
    const char* node;  // does the work, or most of it
    std::vector<host::Parameter> parameters = {};
  } cases[] = {
      {"SELECT * FROM all_types", "Custom Scan (CustomRemoteScan) on all_types"},
      // Computed and filtered by the host, the engine and the storage node.
      {"SELECT *, c1 * 2 FROM all_types WHERE c1 < 5000 AND c6 > 'näme 4'",
       "Custom Scan (CustomRemoteScan) on all_types"},
      // Subqueries: as they are, with other columns, and filtered.
      {"SELECT c6, c1, c5" + from_names, "Custom Scan (CustomSubqueryScan)"},
      {"SELECT c5, c6" + from_names, "Custom Scan (CustomSubqueryScan)"},
      {"SELECT c1" + from_names + " WHERE s.c5 < 7750.5", "Custom Scan (CustomSubqueryScan)"},
      {"SELECT c1" + from_names + " WHERE c5 IS NULL", "Subquery Scan on s"},
      // Parameters: from outer rows, from an init plan, from the caller.
      {"SELECT number, word" + by_number, "CustomRemoteScan"},
      {"SELECT letter, code FROM local, LATERAL (SELECT word, code FROM few WHERE code = letter) f",
       "CustomRemoteScan"},
      {"SELECT word" + by_number + " WHERE number IS NULL OR f.id > number OR f.id = 3", "Subquery Scan on f"},
      {"SELECT word FROM few WHERE id = (SELECT number FROM local WHERE number > 2)", "CustomRemoteScan"},
      {"SELECT word FROM few WHERE id < $1", "CustomRemoteScan", {{"int4", "3"}}},
      // A condition that is the same for every row, above and below.
      {"SELECT c1 FROM (" + names + " WHERE $1 = 1) s WHERE $1 = 1", "CustomRemoteScan", {{"int4", "1"}}},
  };
  for (auto& test : cases) {
    // The plan is checked first: if the module declined the query, both runs would be the host's
    // own and would agree without testing anything.
    std::string plan = server.explain(test.query, test.parameters);
    EXPECT_NE(plan.find(test.node), std::string::npos) << plan;
    Lines rows = run(test.query, test.parameters);
    // With the planner off, the host runs the same query by itself, which gives the expected rows.
    server.set("extension.enable_custom_planner", "off");
    Lines expected = run(test.query, test.parameters);
    server.set("extension.enable_custom_planner", "on");
    // Two empty results would be equal as well, so each query has to deliver something.
    ASSERT_GT(rows.size(), 0u) << plan;
    ASSERT_EQ(rows.size(), expected.size()) << plan;
    // Rows are compared by position although the queries have no ORDER BY: the module has to keep
    // the order of the host too.
    for (size_t i = 0; i < rows.size(); i++) ASSERT_EQ(rows[i], expected[i]) << plan;
  }
}

TEST_F(Module, ManyScansAtOnce) {
  std::string query = "SELECT t39.word FROM few t0";
  // Each table is held to the one row with id 2 by a condition of its own, so the 40 scans
  // multiply to a single row: 1 * 1 * ... = 1.
  for (int i = 1; i < 40; i++) query += " JOIN few t" + std::to_string(i) + " ON t" + std::to_string(i) + ".id = 2";
  EXPECT_EQ(run(query + " WHERE t0.id = 2"), Lines({"two"}));
}

TEST_F(Module, ExplainsWhatWasCounted) {
  std::string explained = server.explain_analyze("SELECT c1 FROM (SELECT c6, c1 FROM all_types) s WHERE c1 < 10");
  // c1 runs from 1 to 9000, so 9 rows are below 10. The node underneath still counts 9000, which
  // shows that the condition is checked above the scan and that each node counts its own rows.
  EXPECT_NE(explained.find("rows=9 loops=1"), std::string::npos) << explained;
  EXPECT_NE(explained.find("rows=9000 loops=1"), std::string::npos) << explained;
}

TEST_F(Module, FailuresAreTheHosts) {
  // Measured at the end of the first round, when whatever is allocated once and kept is already
  // there. The two rounds after it fail in the same ways and must not add a byte.
  Size before = 0;
  for (int i = 0; i < 3; i++) {
    std::pair<const char*, const char*> cases[] = {
        {"SELECT id FROM missing", "XX000 Internal error ERROR 1146 "},
        {"SELECT id FROM unreachable", "XX000 Internal error ERROR 2002 "},
        {"SELECT id FROM forbidden", "XX000 Internal error ERROR 1045 "},
        {"SELECT amount FROM wide_values", "22003 numeric field overflow @"},
        {"SELECT word FROM wide_values", "XX000 value too long for type character varying(4) @pg-extension/src/types:"},
    };
    for (const auto& [query, expected] : cases) {
      std::string failure = failure_of(query);
      // Only the beginning is compared, since the rest of a message may vary, such as the place in
      // the source after the @.
      EXPECT_EQ(failure.substr(0, strlen(expected)), expected) << failure;
      // Every failure is followed by a query that works, so nothing of the failed one may be left
      // in the way.
      EXPECT_EQ(run("SELECT word FROM few").size(), 3u);
    }
    if (i == 0) before = MemoryContextMemAllocated(TopMemoryContext);
  }
  EXPECT_EQ(MemoryContextMemAllocated(TopMemoryContext), before);  // no record of a task is left
}

TEST_F(Module, WaitsAndCanBeCancelled) {
  const char* slow = "SELECT id FROM slow";
  EXPECT_EQ(run(slow), Lines({"1", "2"}));  // in 2.5 seconds: longer than the module waits at once
  Size before = MemoryContextMemAllocated(TopMemoryContext);
  // The three are cancelled in different states: waiting for a slow row, in a long stream of rows,
  // and in a filter that no row passes. The ids begin at 1, so `id < 0` never hands a row upwards,
  // and the cancellation has to be noticed inside the loop.
  for (const char* query : {slow, "SELECT id FROM endless", "SELECT id FROM (SELECT id FROM endless) e WHERE id < 0"}) {
    // Cancels again every 20 milliseconds, so it doesn't matter when the query gets going. The
    // thread is stopped and joined at the end of each round, before the next query and the checks
    // after the loop.
    std::jthread impatient([this](std::stop_token stop) {
      while (!stop.stop_requested()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        server.cancel();
      }
    });
    EXPECT_EQ(failure_of(query), "57014 canceling statement due to user request @");
  }
  EXPECT_EQ(MemoryContextMemAllocated(TopMemoryContext), before);
  EXPECT_EQ(run("SELECT word FROM few").size(), 3u);
}

/// The setting is read once, when the module is loaded, so this happens in a new program.
TEST(DataDir, MustExistForTheModuleToLoad) {
  auto load = [] {
    host::Server server;
    // Has to come before the load, which is when the directory is checked.
    server.configure("extension.data_dir", "/no/such/place");
    try {
      server.load(MODULE);
    } catch (const host::Error& error) {
      // The parent sees only the exit code and stderr. If the module loaded after all, nothing
      // would be printed and the pattern wouldn't match.
      std::cerr << error.message;
    }
    _exit(0);
  };
  // This style starts the test program anew for the child instead of going on in a forked copy,
  // where the module may be loaded already.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(load(), testing::ExitedWithCode(0), "^Failed to set vectorization engine's data dir: /no/such/place$");
}

/// The allocator reads its options when a program starts, so this happens in a new one.
TEST(HeapProfile, IsWrittenOnRequest) {
  // The symbol is found only if jemalloc is part of the process.
  if (!dlsym(RTLD_DEFAULT, "mallctl")) GTEST_SKIP() << "the sanitizers have an allocator of their own";
  auto dump = [] {
    std::string folder = std::filesystem::temp_directory_path() / "profile.XXXXXX";
    // mkdtemp writes the final name into `folder` itself, so the same string serves to remove it
    // later. The profile goes to the current directory, hence the change.
    std::filesystem::current_path(mkdtemp(folder.data()));
    host::Server server;
    server.load(MODULE);
    server.set("extension.enable_jemalloc_profile", "on");
    server.set("extension.dump_jemalloc_profile", "on");
    // The child's stderr is what EXPECT_EXIT compares, so the profile is copied there; "heap_v2/"
    // is how jemalloc's heap profiles begin.
    std::cerr << std::ifstream("profile.out").rdbuf();
    std::filesystem::remove_all(folder);
    _exit(0);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Set before the child starts, which inherits it. It comes too late for the allocator of this
  // process, and it is removed afterwards so that programs started later don't get it.
  setenv("MALLOC_CONF", "prof:true", true);
  EXPECT_EXIT(dump(), testing::ExitedWithCode(0), "^heap_v2/");
  unsetenv("MALLOC_CONF");
}

}  // namespace
