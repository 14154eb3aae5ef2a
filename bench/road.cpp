// The whole road of a million rows, from a storage node through engine and module into the host's slots, beside a bare
// loop over the client library that reads the same prepared statement.

#include <mysql.h>

#include <memory>
#include <stdexcept>

#include "bench.hpp"
#include "host/server.hpp"
#include "testing/storage_node.hpp"

namespace {

constexpr size_t rows = 1'000'000;

size_t read_bare(MYSQL* client) {
  std::unique_ptr<MYSQL_STMT, decltype(&mysql_stmt_close)> statement(mysql_stmt_init(client), mysql_stmt_close);
  auto check = [&](bool ok) {
    if (!ok) throw std::runtime_error(mysql_stmt_error(statement.get()));
  };
  constexpr std::string_view sql = "SELECT a, b, c, d, e FROM shop.goods";
  check(mysql_stmt_prepare(statement.get(), sql.data(), sql.size()) == 0);
  check(mysql_stmt_execute(statement.get()) == 0);

  int32_t a;
  int64_t b;
  double c;
  char d[32], e[32];
  unsigned long lengths[5];
  my_bool nulls[5];
  MYSQL_BIND columns[5] = {};
  auto bind = [&](int i, enum_field_types type, void* buffer, unsigned long size) {
    columns[i].buffer_type = type;
    columns[i].buffer = buffer;
    columns[i].buffer_length = size;
    columns[i].length = &lengths[i];
    columns[i].is_null = &nulls[i];
  };
  bind(0, MYSQL_TYPE_LONG, &a, sizeof a);
  bind(1, MYSQL_TYPE_LONGLONG, &b, sizeof b);
  bind(2, MYSQL_TYPE_DOUBLE, &c, sizeof c);
  bind(3, MYSQL_TYPE_STRING, d, sizeof d);
  bind(4, MYSQL_TYPE_STRING, e, sizeof e);
  check(mysql_stmt_bind_result(statement.get(), columns) == 0);
  size_t count = 0;
  while (mysql_stmt_fetch(statement.get()) == 0) {
    keep(a);
    count++;
  }
  return count;
}

void expect_all(size_t count) {
  if (count != rows) throw std::runtime_error("rows are missing");
}

/// The most memory that the process has while it runs the function, in megabytes.
template <class F>
double peak_memory(F f) {
  reset_high_water_mark();
  f();
  return high_water_mark();
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  constexpr std::string_view time = "road/one of 1,000,000 rows into the server's slots",
                             memory = "road/peak memory in MB (rival: for 100,000 rows)";
  if (!bench.wants_any({time, memory})) return 0;

  StorageNode node;
  node.run(R"(
    CREATE DATABASE shop;
    CREATE TABLE shop.goods (a INT PRIMARY KEY, b BIGINT, c DOUBLE, d DECIMAL(12,2), e VARCHAR(20));
    INSERT INTO shop.goods
      SELECT seq, seq * 1000003, seq / 7, seq * 12345 / 100, CONCAT('item number ', LPAD(seq, 8, '0'))
      FROM shop.seq_1_to_1000000;
  )");
  host::Server server;
  server.load(MODULE);
  server.set("extension.enable_custom_seqscan", "off");  // this node has no executor
  server.add_shard(1, {node.host, node.port(), node.user, node.password});
  server.create_table(
      {.name = "shop.goods",
       .columns = {{"a", "int4"}, {"b", "int8"}, {"c", "float8"}, {"d", "numeric(12,2)"}, {"e", "varchar(20)"}},
       .shard = 1,
       .rows = rows});
  const std::string query = "SELECT a, b, c, d, e FROM goods";
  if (!server.explain(query).starts_with("Custom Scan (CustomRemoteScan)"))
    throw std::runtime_error("the rows take another road:\n" + server.explain(query));
  auto run = [&](const std::string& sql) { return server.run(sql, {}, [](const TupleTableSlot&) {}); };

  std::unique_ptr<MYSQL, decltype(&mysql_close)> client(mysql_init(nullptr), mysql_close);
  if (!mysql_real_connect(client.get(), node.host.c_str(), node.user.c_str(), node.password.c_str(), nullptr,
                          node.port(), nullptr, 0))
    throw std::runtime_error(mysql_error(client.get()));

  bench.compare(
      time, rows, [&] { expect_all(run(query)); }, [&] { expect_all(read_bare(client.get())); });

  if (!bench.wants(memory)) return 0;
  double few = peak_memory([&] { run(query + " WHERE a <= 100000"); });
  double all = peak_memory([&] { run(query); });
  std::printf("%-52s %12.1f    %12.1f    %8.2f\n", memory.data(), all, few, all / few);
}
