// The whole road of a million rows, from a storage node through engine and module into the server's executor, beside a
// bare loop over the client library that reads the same prepared statement.

#include <mysql.h>

#include <memory>
#include <stdexcept>

#include "bench.hpp"
#include "testing/cluster/cluster.hpp"

namespace {

// The series in main's INSERT has to end at this number, or expect_all throws.
constexpr size_t rows = 1'000'000;

size_t read_bare(MYSQL* client) {
  // The statement closes itself even when check throws, and check takes its message from the
  // statement while it is still open.
  std::unique_ptr<MYSQL_STMT, decltype(&mysql_stmt_close)> statement(mysql_stmt_init(client), mysql_stmt_close);
  auto check = [&](bool ok) {
    if (!ok) throw std::runtime_error(mysql_stmt_error(statement.get()));
  };
  constexpr std::string_view sql = "SELECT a, b, c, d, e FROM public.goods";
  check(mysql_stmt_prepare(statement.get(), sql.data(), sql.size()) == 0);
  check(mysql_stmt_execute(statement.get()) == 0);

  int32_t a;
  int64_t b;
  double c;
  // Decimals and texts arrive as characters. The longest need 12 ("123450000.00") and 20 ("item
  // number 01000000"), so 32 bytes cut nothing off.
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
  // Without a call to mysql_stmt_store_result the rows aren't gathered first; each fetch takes the
  // next one from the connection.
  check(mysql_stmt_bind_result(statement.get(), columns) == 0);
  size_t count = 0;
  // Anything but 0 ends the loop, an error or a truncated value as well as the end of the data.
  // The caller's expect_all turns a short count into a failure.
  while (mysql_stmt_fetch(statement.get()) == 0) {
    keep(a);
    count++;
  }
  return count;
}

void expect_all(size_t count) {
  if (count != rows) throw std::runtime_error("rows are missing");
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  constexpr std::string_view time = "road/one of 1,000,000 rows into the server",
                             memory = "road/peak memory in MB (rival: for 100,000 rows)";
  if (!bench.wants_any({time, memory})) return 0;

  Cluster cluster;
  Session& session = cluster.session;
  // Row 2 is 2, 2000006, 2 / 7.0, 246.90 and 'item number 00000002'.
  session.run(R"(
    CREATE TABLE goods (a int4 PRIMARY KEY, b int8, c float8, d numeric(12,2), e varchar(20));
    INSERT INTO goods SELECT i, i::int8 * 1000003, i / 7.0, i::int8 * 12345 / 100.0, 'item number ' || lpad(i::text, 8, '0')
    FROM generate_series(1, 1000000) i;
  )");
  cluster.place("goods", {1});
  // The condition on the primary key could otherwise lead to an index scan, and run() accepts only
  // a plan with CustomRemoteScan on top.
  session.run("SET extension.enable_custom_indexscan = off");
  // The server does all but send the rows.
  auto run = [&](const std::string& condition) {
    // ANALYZE really executes the query, and its text then shows which road the rows took.
    std::string plan = session.text("EXPLAIN (ANALYZE, TIMING off) SELECT a, b, c, d, e FROM goods" + condition);
    if (!plan.starts_with("Custom Scan (CustomRemoteScan)"))
      throw std::runtime_error("the rows take another road:\n" + plan);
  };

  const StorageNode& node = cluster.shard(1).node;
  std::unique_ptr<MYSQL, decltype(&mysql_close)> client(mysql_init(nullptr), mysql_close);
  if (!mysql_real_connect(client.get(), node.host.c_str(), node.user.c_str(), node.password.c_str(), nullptr,
                          node.port(), nullptr, 0))
    throw std::runtime_error(mysql_error(client.get()));
  bench.compare(
      time, rows, [&] { run(""); }, [&] { expect_all(read_bare(client.get())); });

  if (!bench.wants(memory)) return 0;
  const std::string backend = std::to_string(session.process());
  // The mark is reset before each run, so an earlier peak doesn't count.
  auto peak_memory = [&](const std::string& condition) {
    reset_high_water_mark(backend);
    run(condition);
    return high_water_mark(backend);
  };
  // The small run goes first, because memory that the process kept from the large one would raise
  // its peak.
  double few = peak_memory(" WHERE a <= 100000"), all = peak_memory("");
  // The last figure compares ten times the rows: close to 1 means that memory doesn't grow with
  // them, close to 10 that all rows are held at once.
  std::printf("%-52s %12.1f    %12.1f    %8.2f\n", memory.data(), all, few, all / few);
}
