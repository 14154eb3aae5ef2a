// Reads rows from a storage node, beside a bare loop over the client library.

#include "plan/scan.hpp"

#include <mysql.h>

#include "bench/bench.hpp"
#include "runtime.hpp"
#include "testing/storage_node.hpp"

using namespace engine;

namespace {

constexpr size_t row_count = 1'000'000;
// The column order is shared by position: `result_type` in EngineScan and the five binds in
// BareLoop follow this list, so a change here has to be made in both.
const std::string query = "SELECT a, b, c, d, e FROM d.t";

/// Each run reads the whole table once.
class EngineScan {
 public:
  // Builds the plan and spawns the task once, so that a run pays only for executing the task and
  // draining its output. The task stays until the destructor ends it.
  explicit EngineScan(const StorageNode& node) {
    auto scan = std::make_unique<RemoteScan>();
    scan->database_url = node.url();
    scan->query = query;
    scan->result_type = {ColumnType::INT4, ColumnType::INT8, ColumnType::FLOAT8, ColumnType::DECIMAL,
                         ColumnType::BINARY};
    Task task;
    task.plan = std::move(scan);
    id_ = runtime_.spawn_task(std::move(task), std::make_shared<PlanConfig>(),
                              SessionManger::get_instance().create_session());
  }
  ~EngineScan() { runtime_.task_end(id_); }

  void run() {
    size_t rows = 0;
    // Executes the same task anew on each run. The loop has to drain the output to its end, or the
    // count below falls short and aborts.
    runtime_.task_exec(id_);
    while (auto output = runtime_.task_next(id_, 0)) rows += std::get<DATABLOCK>(*output).block.num_rows();
    if (rows != row_count) std::abort();
  }

 private:
  EngineRT& runtime_ = EngineRT::get_instance();
  uint64_t id_;
};

class BareLoop {
 public:
  explicit BareLoop(const StorageNode& node) {
    if (!mysql_real_connect(client_, node.host.c_str(), node.user.c_str(), node.password.c_str(), nullptr, node.port(),
                            nullptr, 0))
      std::abort();
    statement_ = mysql_stmt_init(client_);
    if (mysql_stmt_prepare(statement_, query.data(), query.size())) std::abort();
  }
  ~BareLoop() {
    mysql_stmt_close(statement_);
    mysql_close(client_);
  }

  void run() {
    int a;
    long long b;
    double c;
    char d[32], e[32];
    // Zeroed, so the library gets no places for lengths or null flags. The table has no nulls in
    // it, and the loop looks at no value.
    MYSQL_BIND buffers[5] = {};
    auto bind = [&](int i, enum_field_types type, void* buffer, size_t size) {
      buffers[i].buffer_type = type;
      buffers[i].buffer = buffer;
      buffers[i].buffer_length = size;
    };
    bind(0, MYSQL_TYPE_LONG, &a, sizeof a);
    bind(1, MYSQL_TYPE_LONGLONG, &b, sizeof b);
    bind(2, MYSQL_TYPE_DOUBLE, &c, sizeof c);
    // The decimal is fetched as text: 12 digits, a point and a sign make at most 14 characters.
    // The text in `e` has 14 fixed characters and 6 digits, so 32 bytes hold either.
    bind(3, MYSQL_TYPE_STRING, d, sizeof d);
    bind(4, MYSQL_TYPE_STRING, e, sizeof e);
    if (mysql_stmt_execute(statement_) || mysql_stmt_bind_result(statement_, buffers)) std::abort();
    size_t rows = 0;
    while (mysql_stmt_fetch(statement_) == 0) rows++;
    // The fetch also ends the loop on an error or a truncated value, which the count then reveals.
    if (rows != row_count) std::abort();
  }

 private:
  MYSQL* client_ = mysql_init(nullptr);
  MYSQL_STMT* statement_;
};

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  const std::string name = "scan of int4, int8, float8, decimal, text";
  // Asked before the node starts, so that an unwanted benchmark doesn't fill a million rows.
  if (!bench.wants(name)) return 0;
  StorageNode node;
  node.run(
      "CREATE DATABASE d; USE d;"
      "CREATE TABLE t (a INT, b BIGINT, c DOUBLE, d DECIMAL(12, 3), e CHAR(20)) ENGINE = MyISAM;"
      "INSERT INTO t SELECT seq, seq * 1000, seq / 7, seq / 1000, CONCAT('a text of 20: ', 100000 + seq % 900000)"
      " FROM seq_1_to_1000000");
  // Both constructors need the filled table or at least its definition: BareLoop prepares the
  // query right away and aborts if that fails.
  EngineScan ours(node);
  BareLoop bare(node);
  bench.compare(
      name, row_count, [&] { ours.run(); }, [&] { bare.run(); });
}
