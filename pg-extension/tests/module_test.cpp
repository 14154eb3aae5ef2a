// The module as the server sees it: loaded, planned with, run over a real storage node, failing and cancelled.

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "host/host.h"
#include "host/server.hpp"
#include "testing/storage_node.hpp"

namespace {

using host::call;
using host::col;
using host::literal;
using host::op;
using host::param;
using host::Query;

using Lines = std::vector<std::string>;

constexpr const char* types[] = {"int2",          "int4",        "int8", "float4", "float8",
                                 "numeric(20,4)", "varchar(20)", "date", "time",   "timestamp"};

class Module : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    host::Server server;
    server.load(MODULE);
    threads_after_load = std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});

    node = new StorageNode;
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
    server.add_shard(2, {node->host, 1, node->user, node->password});
    server.add_shard(3, {node->host, node->port(), node->user, "another"});
    server.create_table({.name = "shop.unreachable", .columns = {{"id", "int4"}}, .shard = 2});
    server.create_table({.name = "shop.forbidden", .columns = {{"id", "int4"}}, .shard = 3});
    host::TableDefinition every{.name = "shop.all_types", .columns = {}, .shard = 1, .rows = 9000};
    for (const char* type : types) every.columns.push_back({"c" + std::to_string(every.columns.size()), type});
    server.create_table(every);
    server.create_table(
        {.name = "shop.few", .columns = {{"id", "int4"}, {"word", "varchar(10)"}, {"code", "bpchar(3)"}}, .shard = 1});
    server.create_table({.name = "shop.slow", .columns = {{"id", "int4"}}, .shard = 1});
    server.create_table({.name = "shop.endless", .columns = {{"id", "int4"}}, .shard = 1, .rows = 2e6});
    server.create_table({.name = "shop.missing", .columns = {{"id", "int4"}}, .shard = 1});
    server.create_table(
        {.name = "shop.wide_values", .columns = {{"word", "varchar(4)"}, {"amount", "numeric(4,2)"}}, .shard = 1});
    server.create_table({.name = "shop.local",
                         .columns = {{"number", "int4"}, {"letter", "bpchar(3)"}},
                         .contents = {{"1", "b"}, {"3", "a"}, {"2", std::nullopt}}});
  }
  static void TearDownTestSuite() { delete node; }

  Lines run(const Query& query, const std::vector<host::Parameter>& parameters = {}) {
    return server.run(query, parameters).lines();
  }

  std::string failure_of(const Query& query) {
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
  EXPECT_EQ(threads_after_load, 1);  // the server forks afterwards
  std::pair<const char*, const char*> settings[] = {
      {"enable_custom_planner", "on"},    {"enable_custom_limit", "on"}, {"max_custom_indexscan_parallelism", "8"},
      {"custom_sort_parallelism", "4"},   {"custom_batch_size", "4096"}, {"channel_size", "10"},
      {"enable_jemalloc_profile", "off"}, {"data_dir", "/tmp"}};
  for (auto [name, value] : settings) EXPECT_EQ(server.show(std::string("extension.") + name), value);

  server.set("extension.dump_jemalloc_profile", "on");
  EXPECT_EQ(server.take_notices(), Lines({"WARNING: enable_jemalloc_profile = off, nothing will be done."}));
  EXPECT_THROW(server.set("extension.custom_batch_size", "1023"), host::Error);
  EXPECT_THROW(server.set("extension.data_dir", "/"), host::Error);
  EXPECT_THROW(server.set("extension.channel_size", "11", /*superuser=*/false), host::Error);
}

// The host can run every query without the module. What it delivers then is right.
TEST_F(Module, DeliversWhatTheHostDelivers) {
  Query all = Query().from("shop.all_types");
  for (size_t i = 0; i < std::size(types); i++) all.select("c" + std::to_string(i));
  auto names = Query().from("shop.all_types").select("c6").select("c1").select("c5");
  auto lateral = Query().from("shop.few").where("few.id", "=", col("number")).select("word").select("id");
  auto by_letter = Query().from("shop.few").where("code", "=", col("letter")).select("word").select("code");
  struct {
    Query query;
    const char* node;  // does the work, or most of it
    std::vector<host::Parameter> parameters = {};
  } cases[] = {
      {all, "Custom Scan (CustomRemoteScan) on all_types"},
      // Computed and filtered by the host, the engine and the storage node.
      {Query(all).select(op(col("c1"), "*", 2), "double").where("c1", "<", 5000).where("c6", ">", "näme 4"),
       "Custom Scan (CustomRemoteScan) on all_types"},
      // Subqueries: as they are, with other columns, and filtered.
      {Query().from(names, "s").select("c6").select("c1").select("c5"), "Custom Scan (CustomSubqueryScan)"},
      {Query().from(names, "s").select("c5").select("c6"), "Custom Scan (CustomSubqueryScan)"},
      {Query().from(names, "s").select("c1").where("s.c5", "<", "7750.5"), "Custom Scan (CustomSubqueryScan)"},
      {Query().from(names, "s").select("c1").where(is_null(col("c5"))), "Subquery Scan on s"},
      // Parameters: from outer rows, from an init plan, from the caller.
      {Query().from("shop.local").from(lateral, "f").select("number").select("word"), "CustomRemoteScan"},
      {Query().from("shop.local").from(by_letter, "f").select("letter").select("code"), "CustomRemoteScan"},
      {Query()
           .from("shop.local")
           .from(lateral, "f")
           .select("word")
           .where(host::any({is_null(col("number")), op(col("f.id"), ">", col("number")), op(col("f.id"), "=", 3)})),
       "Subquery Scan on f"},
      {Query()
           .from("shop.few")
           .select("word")
           .where("id", "=", host::Term(Query().from("shop.local").select("number").where("number", ">", 2))),
       "CustomRemoteScan"},
      {Query().from("shop.few").select("word").where("id", "<", param(1, "int4")), "CustomRemoteScan", {{"int4", "3"}}},
      // A condition that is the same for every row, above and below.
      {Query().from(Query(names).where(param(1, "int4"), "=", 1), "s").select("c1").where(param(1, "int4"), "=", 1),
       "CustomRemoteScan",
       {{"int4", "1"}}},
  };
  for (auto& test : cases) {
    std::string plan = server.explain(test.query, test.parameters);
    EXPECT_NE(plan.find(test.node), std::string::npos) << plan;
    Lines rows = run(test.query, test.parameters);
    server.set("extension.enable_custom_planner", "off");
    Lines expected = run(test.query, test.parameters);
    server.set("extension.enable_custom_planner", "on");
    ASSERT_GT(rows.size(), 0u) << plan;
    ASSERT_EQ(rows.size(), expected.size()) << plan;
    for (size_t i = 0; i < rows.size(); i++) ASSERT_EQ(rows[i], expected[i]) << plan;
  }
}

TEST_F(Module, ManyScansAtOnce) {
  Query query;
  for (int i = 0; i < 40; i++) query.from("shop.few", "t" + std::to_string(i));
  for (int i = 0; i < 40; i++) query.where(col("t" + std::to_string(i) + ".id"), "=", 2);
  EXPECT_EQ(run(query.select("t39.word")), Lines({"two"}));
}

TEST_F(Module, ExplainsWhatWasCounted) {
  auto names = Query().from("shop.all_types").select("c6").select("c1");
  std::string explained = server.explain_analyze(Query().from(names, "s").select("c1").where("s.c1", "<", 10));
  EXPECT_NE(explained.find("rows=9 loops=1"), std::string::npos) << explained;
  EXPECT_NE(explained.find("rows=9000 loops=1"), std::string::npos) << explained;
}

TEST_F(Module, FailuresAreTheHosts) {
  Size before = 0;
  for (int i = 0; i < 3; i++) {
    std::pair<Query, const char*> cases[] = {
        {Query().from("shop.missing").select("id"), "XX000 Internal error ERROR 1146 "},
        {Query().from("shop.unreachable").select("id"), "XX000 Internal error ERROR 2002 "},
        {Query().from("shop.forbidden").select("id"), "XX000 Internal error ERROR 1045 "},
        {Query().from("shop.wide_values").select("amount"), "22003 numeric field overflow @"},
        {Query().from("shop.wide_values").select("word"),
         "XX000 value too long for type character varying(4) @pg-extension/src/types:"},
    };
    for (const auto& [query, expected] : cases) {
      std::string failure = failure_of(query);
      EXPECT_EQ(failure.substr(0, strlen(expected)), expected) << failure;
      EXPECT_EQ(run(Query().from("shop.few").select("word")).size(), 3u);
    }
    if (i == 0) before = MemoryContextMemAllocated(TopMemoryContext);
  }
  EXPECT_EQ(MemoryContextMemAllocated(TopMemoryContext), before);  // no record of a task is left
}

TEST_F(Module, WaitsAndCanBeCancelled) {
  Query slow = Query().from("shop.slow").select("id");
  EXPECT_EQ(run(slow), Lines({"1", "2"}));  // in 2.5 seconds: longer than the module waits at once
  Size before = MemoryContextMemAllocated(TopMemoryContext);
  Query endless = Query().from("shop.endless").select("id");
  for (const Query& query : {slow, endless, Query().from(endless, "e").select("id").where("e.id", "<", 0)}) {
    std::jthread impatient([this](std::stop_token stop) {
      while (!stop.stop_requested()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        server.cancel();
      }
    });
    EXPECT_EQ(failure_of(query), "57014 canceling statement due to user request @");
  }
  EXPECT_EQ(MemoryContextMemAllocated(TopMemoryContext), before);
  EXPECT_EQ(run(Query().from("shop.few").select("word")).size(), 3u);
}

}  // namespace
