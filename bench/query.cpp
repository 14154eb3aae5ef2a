// Whole queries on a cluster, from their SQL text to their last row, beside the rival with the same tables in its own
// memory. The large tables are split over both shards, and d is on the first. All settings are at their defaults.

#include <unistd.h>

#include <map>

#include "bench.hpp"
#include "host/executor.h"
#include "host/shards/storage_connection.hpp"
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

struct Checksum {
  bool ordered;
  double sum = 0, position = 0;

  void add(int64_t first, double second) { sum += double(first) * second * (ordered ? ++position : 1); }
};

/// The rival writes out the rows that `selects` has for the table or for each partition, and the nodes read them.
void copy_from_rival(Cluster& cluster, const host::TableDefinition& table,
                     const std::map<std::string, std::string>& selects) {
  auto folder = std::filesystem::temp_directory_path() / ("bench-query-" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  for (const auto& [piece, select] : selects)
    ask_rival("COPY (" + select + ") TO '" + (folder / piece).string() + "' (FORMAT csv, HEADER false, SEP '\t')");
  cluster.load_table(table, folder);
  std::filesystem::remove_all(folder);
}

/// The rival's table of this name, with the lower half of its keys k on the first shard and the rest on the second.
void create_split_table(Cluster& cluster, const std::string& name, std::vector<host::Column> columns) {
  const std::string middle = std::to_string(RowOfD::rows / 2), table = "bench." + name,
                    select = "SELECT * FROM " + name;
  copy_from_rival(cluster,
                  {.name = table,
                   .columns = std::move(columns),
                   .rows = RowOfT::rows,
                   .partitioning = {host::Partitioning::Range,
                                    "k",
                                    {{.name = table + "1", .shard = 1, .to = middle},
                                     {.name = table + "2", .shard = 2, .from = middle}}}},
                  {{table + "1", select + " WHERE k < " + middle}, {table + "2", select + " WHERE k >= " + middle}});
}

const host::Column k{.name = "k", .type = "int8", .distinct = 1'000'000},
    s{.name = "s", .type = "int4", .distinct = 1000}, v{.name = "v", .type = "float8", .distinct = 100'000},
    n{.name = "n", .type = "text", .distinct = 1'000'000};

/// The rows of t, with two decimals in the place of s.
void create_priced(Cluster& cluster) {
  ask_rival(R"(CREATE TABLE priced AS
               SELECT k, v, n, v::DECIMAL(12, 2) AS price, (s % 11 / 100)::DECIMAL(4, 2) AS discount FROM t)");
  create_split_table(cluster, "priced", {k, v, n, {"price", "numeric(12,2)"}, {"discount", "numeric(4,2)"}});
}

void create_d(Cluster& cluster) {
  copy_from_rival(cluster,
                  {.name = "bench.d",
                   .columns = {{"k", "int8"}, {.name = "w", .type = "int4", .distinct = 100}},
                   .primary_key = {"k"},
                   .shard = 1,
                   .rows = RowOfD::rows},
                  {{"bench.d", "SELECT * FROM d"}});
}

void compare_with_rival(Bench& bench, host::Server& server, const Case& query) {
  bench.compare_answers(
      query.name,
      [&] {
        Checksum checksum{query.ordered};
        server.run(query.sql, {}, [&](const TupleTableSlot& row) {
          checksum.add(DatumGetInt64(row.tts_values[0]), DatumGetFloat8(row.tts_values[1]));
        });
        return checksum.sum;
      },
      [&] {
        Checksum checksum{query.ordered};
        read_from_rival(query.sql, [&](int64_t first, double second) { checksum.add(first, second); });
        return checksum.sum;
      });
}

/// The rival is a bare client, which reaches the node at the same address as the server.
void compare_lookups(Bench& bench, Cluster& cluster, std::string_view name) {
  const Cluster::Shard& shard = cluster.shard(1);
  st_mysql* client = host::connect(shard.node.host.c_str(), shard.executor.relay_port(), shard.node.user.c_str(),
                                   shard.node.password.c_str());
  host::run_sql(client, "USE bench", nullptr, nullptr);

  uint64_t lookups = 0;
  auto look_up = [&](auto ask) {
    RowOfD row(scatter(lookups++) % RowOfD::rows);
    if (ask("SELECT w FROM d WHERE k = " + std::to_string(row.k)) != std::to_string(row.w))
      throw std::runtime_error("a lookup has found the wrong row");
  };
  auto ours = [&](const std::string& sql) { return cluster.server.run(sql).rows.at(0).at(0); };
  auto bare = [&](const std::string& sql) {
    std::string found;
    host::run_sql(
        client, sql.c_str(), [](void* into, char** row, unsigned) { *static_cast<std::string*>(into) = row[0]; },
        &found);
    return found;
  };
  bench.compare(
      name, 1, [&] { look_up(ours); }, [&] { look_up(bare); });
  host::disconnect(client);
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  constexpr std::string_view lookup = "query/one row by its key (rival: its storage node)";
  bool needs_t = std::ranges::any_of(cases, [&](const Case& query) { return bench.wants(query.name); });
  if (!needs_t && !bench.wants_any({selective_filter.name, lookup})) return 0;

  Cluster cluster;
  create_d(cluster);
  if (needs_t) create_split_table(cluster, "t", {k, s, v, n});
  for (const Case& query : cases) compare_with_rival(bench, cluster.server, query);
  if (bench.wants(selective_filter.name)) create_priced(cluster);
  compare_with_rival(bench, cluster.server, selective_filter);
  if (bench.wants(lookup)) compare_lookups(bench, cluster, lookup);
}
