// Whole queries on a cluster, from their SQL text to their last row, beside the rival with the same tables in its own
// memory, and beside the server alone, which reads the same shards. The large tables are split over both shards, and d
// is on the first. All settings are at their defaults.

#include <mysql.h>

#include <memory>

#include "bench.hpp"
#include "rival.hpp"
#include "testing/cluster/cluster.hpp"

namespace {

struct Case {
  const char* name;
  const char* sql;  // its rows begin with an int8 and a float8
  bool ordered;
};

constexpr Case cases[] = {
    {"query/count, sum by s next to the shards", "SELECT count(*), sum(v), s FROM t GROUP BY s", false},
    {"query/first 100 by v desc, k", "SELECT k, v, s, n FROM t ORDER BY v DESC, k LIMIT 100", true},
    {"query/join with d across shards", "SELECT count(*), sum(v * w) FROM t JOIN d ON t.k = d.k", false},
    {"query/sort 1 M rows by v, k", "SELECT k, v, s, n FROM t WHERE s < 100 ORDER BY v, k", true},
};

constexpr Case selective_filter = {"query/filter by decimals and texts, 1 row in 100",
                                   "SELECT count(*), sum(v) FROM priced WHERE price >= 1000.50 AND price < 3000 AND "
                                   "discount >= 0.05 AND discount <= 0.07 AND n < 'name3'",
                                   false};

// ---- tables ----

/// Has the rival write the rows of a SELECT, and the server read them into its table.
void copy_from_rival(Cluster& cluster, const std::string& select, const std::string& table) {
  const std::string file = cluster.server.folder() + "/" + table;
  ask_rival("COPY (" + select + ") TO '" + file + "' (FORMAT csv, HEADER false, SEP '\t')");
  cluster.session.run("COPY " + table + " FROM '" + file + "'");
  std::filesystem::remove(file);
}

/// The rival's table of this name, with the lower half of its keys k on the first shard and the rest on the second.
void create_split_table(Cluster& cluster, const std::string& name, const std::string& columns) {
  const std::string middle = std::to_string(RowOfD::rows / 2);
  cluster.session.run("CREATE TABLE " + name + " (" + columns + ") PARTITION BY RANGE (k);" +  //
                      "CREATE TABLE " + name + "1 PARTITION OF " + name + " FOR VALUES FROM (MINVALUE) TO (" + middle +
                      "); CREATE TABLE " + name + "2 PARTITION OF " + name + " FOR VALUES FROM (" + middle +
                      ") TO (MAXVALUE)");
  copy_from_rival(cluster, "SELECT * FROM " + name, name);
  cluster.place(name, {1, 2});
}

/// The rows of t, with two decimals in the place of s.
void create_priced(Cluster& cluster) {
  ask_rival(R"(CREATE TABLE priced AS
               SELECT k, v, n, v::DECIMAL(12, 2) AS price, (s % 11 / 100)::DECIMAL(4, 2) AS discount FROM t)");
  create_split_table(cluster, "priced", "k int8, v float8, n text, price numeric(12,2), discount numeric(4,2)");
}

void create_d(Cluster& cluster) {
  cluster.session.run("CREATE TABLE d (k int8 PRIMARY KEY, w int4)");
  copy_from_rival(cluster, "SELECT * FROM d", "d");
  cluster.place("d", {1});
}

// ---- whole queries ----

struct Checksum {
  bool ordered;
  double sum = 0, position = 0;

  void add(int64_t first, double second) { sum += double(first) * second * (ordered ? ++position : 1); }
};

void compare_with_rival(Bench& bench, Session& session, const Case& query) {
  if (!bench.wants(query.name)) return;
  Checksum ours{query.ordered}, theirs{query.ordered};
  for (const auto& row : session.run(query.sql).rows) ours.add(std::stoll(*row[0]), std::stod(*row[1]));
  auto ask = [&] {
    theirs = {query.ordered};
    read_from_rival(query.sql, [&](int64_t first, double second) { theirs.add(first, second); });
  };
  ask();
  Bench::expect_equal(query.name, ours.sum, theirs.sum);

  // The server does all but send the rows, which would take it longer than all the rest.
  auto run = [&] { session.run(std::string("EXPLAIN (ANALYZE, TIMING off) ") + query.sql); };
  double our_time = bench.compare_runs(query.name, run, ask);
  session.run("SET extension.enable_custom_planner = off");
  Bench::print("  beside the server alone", our_time, Bench::milliseconds(run), "ms");
  session.run("RESET extension.enable_custom_planner");
}

// ---- small ones ----

/// The rival is a bare client, which reaches the node at the same address as the server.
void compare_lookups(Bench& bench, Cluster& cluster, std::string_view name) {
  const Cluster::Shard& shard = cluster.shard(1);
  std::unique_ptr<MYSQL, decltype(&mysql_close)> client(mysql_init(nullptr), mysql_close);
  if (!mysql_real_connect(client.get(), shard.node.host.c_str(), shard.node.user.c_str(), shard.node.password.c_str(),
                          "public", shard.executor.relay_port(), nullptr, 0))
    throw std::runtime_error(mysql_error(client.get()));

  uint64_t lookups = 0;
  auto look_up = [&](auto ask) {
    RowOfD row(scatter(lookups++) % RowOfD::rows);
    if (ask("SELECT w FROM d WHERE k = " + std::to_string(row.k)) != std::to_string(row.w))
      throw std::runtime_error("a lookup has found the wrong row");
  };
  auto bare = [&](const std::string& sql) -> std::string {
    if (mysql_query(client.get(), sql.c_str())) throw std::runtime_error(mysql_error(client.get()));
    std::unique_ptr<MYSQL_RES, decltype(&mysql_free_result)> rows(mysql_store_result(client.get()), mysql_free_result);
    return mysql_fetch_row(rows.get())[0];
  };
  bench.compare(
      name, 1, [&] { look_up([&](const std::string& sql) { return cluster.session.value(sql); }); },
      [&] { look_up(bare); });
}

/// The server has a process for each connection, and many of them see but one query.
void time_first_queries(Cluster& cluster, std::string_view name) {
  constexpr double aim_ms = 10;
  std::vector<double> times;
  for (int i = 0; i < 15; i++) {
    Session session(cluster.server.address());
    times.push_back(Bench::milliseconds([&] { session.run("SELECT w, count(*) FROM d WHERE k < 100 GROUP BY w"); }));
  }
  Bench::print(name, Bench::median(times), aim_ms, "ms");
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  constexpr std::string_view lookup = "query/one row by its key (rival: its storage node)",
                             first = "query/first one of a connection (rival: the aim)";
  bool needs_t = std::ranges::any_of(cases, [&](const Case& query) { return bench.wants(query.name); });
  if (!needs_t && !bench.wants_any({selective_filter.name, lookup, first})) return 0;

  Cluster cluster;
  create_d(cluster);
  if (bench.wants(first)) time_first_queries(cluster, first);
  if (bench.wants(lookup)) compare_lookups(bench, cluster, lookup);
  if (needs_t) create_split_table(cluster, "t", "k int8, s int4, v float8, n text");
  for (const Case& query : cases) compare_with_rival(bench, cluster.session, query);
  if (bench.wants(selective_filter.name)) create_priced(cluster);
  compare_with_rival(bench, cluster.session, selective_filter);
}
