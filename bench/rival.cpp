/*
 * Runs SQL on a DuckDB inside this process and gives the answer as one double or as pairs of an
 * int64 and a double. Both public functions go through a single connection, which the first query
 * opens and fills and which stays open until the process ends. Each destroys its result after
 * reading it, and a failure ends the program with status 1.
 */
#include "rival.hpp"

#include <cstdio>
#include <cstdlib>

// The package has the library without its header.
extern "C" {
// This is passed by value to duckdb_fetch_chunk, so its 48 bytes must match the library's own
// struct.
struct RivalResult {
  uint64_t opaque[6];
};
// C linkage carries no types, so the linker won't notice a declaration here that differs from the
// library's.
int duckdb_open(const char* path, void** database);
int duckdb_connect(void* database, void** connection);
int duckdb_query(void* connection, const char* sql, RivalResult* result);
const char* duckdb_result_error(RivalResult* result);
double duckdb_value_double(RivalResult* result, uint64_t column, uint64_t row);
void* duckdb_fetch_chunk(RivalResult result);
uint64_t duckdb_data_chunk_get_size(void* chunk);
void* duckdb_data_chunk_get_vector(void* chunk, uint64_t column);
void* duckdb_vector_get_data(void* vector);
void duckdb_destroy_data_chunk(void** chunk);
void duckdb_destroy_result(RivalResult* result);
}

[[noreturn]] static void fail(const char* reason) {
  std::fprintf(stderr, "the rival failed: %s\n", reason);
  std::exit(1);
}

static RivalResult query(void* connection, const char* sql) {
  RivalResult result{};
  if (duckdb_query(connection, sql, &result) != 0) fail(duckdb_result_error(&result));
  return result;
}

static void* connect_and_fill() {
  void *database, *connection;
  // A null path opens a database in memory.
  if (duckdb_open(nullptr, &database) != 0 || duckdb_connect(database, &connection) != 0) fail("it doesn't start");
  // The formulas must stay equal to those of RowOfT and RowOfD, offsets such as i + 7 included.
  RivalResult result = query(connection, R"(
    SET threads = 8;
    CREATE TABLE t AS SELECT (hash(i) % 1000000)::INT8 AS k, (hash(i + 7) % 1000)::INT4 AS s,
                             (hash(i + 13) % 100000)::FLOAT8 / 7 AS v, 'name' || (hash(i + 3) % 1000000) AS n
                      FROM range(10000000) AS numbers(i);
    CREATE TABLE d AS SELECT i AS k, (hash(i) % 100)::INT4 AS w FROM range(1000000) AS numbers(i))");
  duckdb_destroy_result(&result);
  return connection;
}

static RivalResult query(const std::string& sql) {
  static void* connection = connect_and_fill();
  return query(connection, sql.c_str());
}

double ask_rival(const std::string& sql) {
  RivalResult result = query(sql);
  double value = duckdb_value_double(&result, 0, 0);
  duckdb_destroy_result(&result);
  return value;
}

void read_from_rival(const std::string& sql, const std::function<void(int64_t, double)>& receive) {
  RivalResult result = query(sql);
  while (void* chunk = duckdb_fetch_chunk(result)) {
    // The casts aren't checked: a first column that is no INT8, or a second that is no FLOAT8,
    // would be misread. Nulls aren't looked at.
    auto* first = static_cast<int64_t*>(duckdb_vector_get_data(duckdb_data_chunk_get_vector(chunk, 0)));
    auto* second = static_cast<double*>(duckdb_vector_get_data(duckdb_data_chunk_get_vector(chunk, 1)));
    for (uint64_t row = 0, rows = duckdb_data_chunk_get_size(chunk); row < rows; row++)
      receive(first[row], second[row]);
    // The two arrays belong to the chunk, so it goes only after its last row was received.
    duckdb_destroy_data_chunk(&chunk);
  }
  duckdb_destroy_result(&result);
}
