#pragma once
// A cluster with small tables of every sort, full of nulls, duplicates and extremes, and the judge of queries over
// them: the server itself, with the module switched off.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <random>
#include <sstream>
#include <utility>

#include "testing/cluster/cluster.hpp"

/// All have the same columns (`small_table`).
inline const std::vector<std::string> small_table_names = {
    "heap1",    // on shard 1, without any index
    "keyed1",   // on shard 1, with a primary key and an index on nearly every column
    "heap2",    // on shard 2, with an index on a
    "keyed2",   // on shard 2, like keyed1
    "common",   // on every shard, with an index on a
    "ranged",   // by ranges of a and a default, on both shards, with an index on a
    "listed",   // by lists of t and a default, on shard 1, with an index on t
    "hashed",   // by the hash of b, on shard 2, with an index on b
    "nested",   // by ranges of id and below that by lists of s, on shard 1, with indexes on both
    "nothing",  // on shard 1, without rows
    "own",      // in the server
};

inline host::TableDefinition small_table(const std::string& name, unsigned shard, size_t rows) {
  host::TableDefinition table{.name = "test." + name,
                              .columns = {{"id", "int4", "", 1e9},
                                          {"a", "int4", "", 10},
                                          {"b", "int8", "", 50000},
                                          {"s", "int2", "", 4},
                                          {"f", "float8"},
                                          {"r", "float4"},
                                          {"m", "numeric(12,2)"},
                                          {"t", "varchar(30)", "", 5000},
                                          {"c", "bpchar(3)"},
                                          {"d", "date"},
                                          {"ts", "timestamp"},
                                          {"tm", "time"},
                                          {"k", "bool"},
                                          {"ci", "varchar(30)", "utf8mb4_unicode_ci"}},
                              .shard = shard};
  // Floats are quarters, so that their sums are the same in any order.
  const std::vector<std::vector<const char*>> values = {
      {"-2", "0", "1", "2", "3", "5", "7", "70000"},
      {"-9223372036854775807", "-1", "0", "1", "2", "3", "7", "4294967297", "9223372036854775807"},
      {"-32767", "0", "1", "2"},
      {"-1.5", "0", "0.25", "1", "2", "1000000.75"},
      {"-1.5", "0", "0.25", "1", "3"},
      {"-9999999999.99", "-0.01", "0", "1", "1.50", "2", "10000"},
      {"", "a", "a ", "A", "b", "é", "the same fifteen bytes, 1", "the same fifteen bytes, 2"},
      {"", "a", "ab", "abc"},
      {"1000-01-01", "1999-12-31", "2000-01-01", "2000-01-02", "9999-12-31"},
      {"1999-12-31 23:59:59.999999", "2000-01-01 00:00:00", "2000-01-01 12:00:00", "2000-01-02 00:00:00"},
      {"00:00:00", "12:00:00", "23:59:59.999999"},
      {"0", "1"},
      {"", "a", "A", "a ", "ä", "b", "ß", "ss"}};
  std::seed_seq seed(name.begin(), name.end());
  std::mt19937 random(seed);
  for (size_t id = 0; id < rows; id++) {
    auto& row = table.contents.emplace_back(std::vector<host::Cell>{std::to_string(id)});
    for (const auto& choices : values)
      row.push_back(random() % 6 ? host::Cell(choices[random() % choices.size()]) : std::nullopt);
  }
  return table;
}

inline void create_small_tables(Cluster& cluster) {
  using host::Partitioning;
  auto indexed = [](host::TableDefinition table, std::vector<std::string> columns, Partitioning partitions = {}) {
    for (const std::string& column : columns) table.indexes.push_back({"by_" + column, {column}});
    table.partitioning = partitions;
    return table;
  };
  auto keyed = [&](host::TableDefinition table) {
    table.primary_key = {"id"};
    table.indexes = {{"by_b_a", {"b", "a"}}, {.name = "hash_of_s", .columns = {"s"}, .hash = true}};
    return indexed(table, {"a", "f", "r", "m", "t", "c", "d", "ts", "tm", "ci"});
  };
  auto by_s = [](const std::string& name) {
    return Partitioning{Partitioning::List,
                        "s",
                        {{.name = name + "_some", .shard = 1, .values = {"0", "1", std::nullopt}},
                         {.name = name + "_rest", .shard = 1, .is_default = true}}};
  };
  cluster.create_table(small_table("heap1", 1, 24));
  cluster.create_table(keyed(small_table("keyed1", 1, 20)));
  cluster.create_table(indexed(small_table("heap2", 2, 16), {"a"}));
  cluster.create_table(keyed(small_table("keyed2", 2, 12)));
  cluster.create_table(indexed(small_table("common", Cluster::everywhere, 8), {"a"}));
  cluster.create_table(indexed(small_table("ranged", 0, 24), {"a"},
                               {Partitioning::Range,
                                "a",
                                {{.name = "test.ranged_low", .shard = 1, .to = "1"},
                                 {.name = "test.ranged_middle", .shard = 2, .from = "1", .to = "4"},
                                 {.name = "test.ranged_high", .shard = 1, .from = "6"},
                                 {.name = "test.ranged_rest", .shard = 2, .is_default = true}}}));
  cluster.create_table(indexed(small_table("listed", 0, 20), {"t"},
                               {Partitioning::List,
                                "t",
                                {{.name = "test.listed_a", .shard = 1, .values = {"a", "A"}},
                                 {.name = "test.listed_b", .shard = 1, .values = {"", "b", std::nullopt}},
                                 {.name = "test.listed_rest", .shard = 1, .is_default = true}}}));
  cluster.create_table(
      indexed(small_table("hashed", 0, 20), {"b"},
              {Partitioning::Hash, "b", {{"test.hashed_0", 2}, {"test.hashed_1", 2}, {"test.hashed_2", 2}}}));
  cluster.create_table(
      indexed(small_table("nested", 0, 20), {"id", "s"},
              {Partitioning::Range,
               "id",
               {{.name = "test.nested_low", .to = "8", .partitioning = by_s("test.nested_low")},
                {.name = "test.nested_high", .from = "8", .partitioning = by_s("test.nested_high")}}}));
  cluster.create_table(small_table("nothing", 1, 0));
  cluster.create_table(small_table("own", 0, 5));
}

/// A query, and what the planner is told.
struct Trial {
  std::string sql;
  /// "name=value ...": a table's name with the rows that it is believed to have, or a setting of the module or server.
  std::string settings = {};
  /// By how many of its first columns the result is ordered.
  size_t ordered_by = 0;
};

class Judge {
 public:
  /// Every query may use these.
  inline static const std::vector<host::Parameter> parameters = {
      {"int4", "2"}, {"int8", "3"}, {"text", "a"}, {"int4", std::nullopt}, {"float8", "0.25"}, {"date", "2000-01-01"}};

  Cluster cluster;

  Judge() { create_small_tables(cluster); }

  struct Verdict {
    std::string plan = {};
    std::string complaint = {};  // empty if the module gave the server's own answer
    bool judged = true;          // not if the server can't answer alone
  };

  Verdict judge(const Trial& trial) {
    host::Server& server = cluster.server;
    configure(trial.settings);
    Verdict verdict;
    std::vector<std::string> expected;
    try {
      server.set("extension.enable_custom_planner", "off");
      expected = comparable(server.run(trial.sql, parameters), trial.ordered_by);
    } catch (const host::Error& error) {
      return {.complaint = "the server alone fails: " + error.message, .judged = false};
    }
    try {
      server.set("extension.enable_custom_planner", "on");
      verdict.plan = server.explain(trial.sql, parameters);
      std::vector<std::string> found = comparable(server.run(trial.sql, parameters), trial.ordered_by);
      auto [ours, theirs] = std::ranges::mismatch(found, expected);
      if (found != expected)
        verdict.complaint = std::to_string(found.size()) + " lines for " + std::to_string(expected.size()) +
                            ", first " + (ours == found.end() ? "none" : *ours) + " for " +
                            (theirs == expected.end() ? "none" : *theirs);
    } catch (const host::Error& error) {
      verdict.complaint = error.message + " at " + error.context;
      // The server's own nodes may meet an overflow in one plan and not in another. The engine's errors are XX000.
      verdict.judged = error.sqlstate != "22003";
    }
    return verdict;
  }

  /// What was set before goes back to its default.
  void configure(const std::string& settings) {
    host::Server& server = cluster.server;
    for (const auto& [name, value] : std::exchange(changed_, {})) server.set(name, value);
    for (const std::string& table : small_table_names) server.believe_rows(table, 1000);
    std::istringstream words(settings);
    for (std::string word; words >> word;) {
      std::string name = word.substr(0, word.find('=')), value = word.substr(name.size() + 1);
      if (std::ranges::count(small_table_names, name) || name.starts_with("test.")) {  // a table or a partition
        server.believe_rows(name, std::stod(value));
        continue;
      }
      bool of_server = name == "work_mem" || name == "net_motion_penalty" || name == "enable_partitionwise_join" ||
                       name == "enable_seqscan" || name.ends_with("_cost");
      if (!of_server) name = "extension." + name;
      changed_.emplace(name, server.show(name));
      server.set(name, value);
    }
  }

 private:
  /// Sums and quotients have other scales in the engine.
  static std::string without_scale(const host::Cell& cell) {
    if (!cell) return "NULL";
    if (cell->find('.') == cell->npos || cell->find_first_not_of("-.0123456789") != cell->npos) return *cell;
    std::string text = cell->substr(0, cell->find_last_not_of('0') + 1);
    if (text.ends_with('.')) return text.substr(0, text.size() - 1);
    char rounded[40];
    std::snprintf(rounded, sizeof rounded, "%.14Lg", std::stold(text));
    return rounded;
  }

  /// The columns that have an order, in it; and then all rows, sorted.
  static std::vector<std::string> comparable(const host::Rows& result, size_t ordered_by) {
    std::vector<std::string> order, rows;
    for (const auto& row : result.rows) {
      std::string text;
      for (size_t i = 0; i < row.size(); i++) {
        text += without_scale(row[i]) + "|";
        if (i + 1 == ordered_by) order.push_back(text);
      }
      rows.push_back(text);
    }
    std::ranges::sort(rows);
    order.insert(order.end(), rows.begin(), rows.end());
    return order;
  }

  std::map<std::string, std::string> changed_;
};

/// The thirteen kinds, as EXPLAIN names them.
inline const std::map<std::string, std::string> kind_names = {
    {"seq", "Pipelined Seq scan"},   {"index", "Pipelined Index scan"},  {"sql", "CustomRemoteScan"},
    {"hash", "Pipelined Hash Join"}, {"loop", "Pipelined Nested loop"},  {"agg", "Pipelined aggregate"},
    {"append", "CustomAppend"},      {"motion", "Pipelined motion"},     {"sort", "Pipelined sort"},
    {"limit", "Pipelined limit"},    {"subquery", "CustomSubqueryScan"}, {"unique", "Pipelined Unique"},
    {"project", "Pipelined project"}};
