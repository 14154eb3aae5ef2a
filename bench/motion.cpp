// Rows from the stand-in executor through a motion, beside a bare gRPC client that reads the same stream and drops the
// bytes.

#include "plan/motion.hpp"

#include <grpcpp/create_channel.h>

#include <thread>

#include "bench.hpp"
#include "foreign_executor.grpc.pb.h"
#include "plan/seqscan.hpp"
#include "tables.hpp"
#include "testing/remote_executor.hpp"

using namespace engine;
using enum ColumnType;
namespace messages = ForeignExecutor;

namespace {

/// What arrived in a run.
struct Received {
  size_t blocks = 0, rows = 0;
};

// Both clients build their task here, so the executor gets the same scan from each. The types
// handed to task_of follow read_fields one for one, and both must change together with the columns
// of the table that Clients creates.
Task scan_of(const std::string& table) {
  SeqScan scan;
  scan.schema = "d";
  scan.table = table;
  scan.read_fields = {{"k", INT8}, {"s", INT4}, {"v", FLOAT8}, {"n", BINARY}};
  return task_of(scan, {INT8, INT4, FLOAT8, BINARY});
}

// The constructor spawns the task once and run() executes it again under the same id, so repeated
// runs measure rescans and not the setup. The destructor ends the task.
class ThroughMotion {
 public:
  ThroughMotion(const RemoteExecutor& executor, const std::string& table) {
    Motion motion;
    motion.target_url = executor.url();
    motion.task = std::make_shared<Task>(scan_of(table));
    // The motion passes on what the scan gives, so it takes its result attributes from the scan's
    // task.
    id_ = spawn_task(task_of(motion, *motion.task->resultattrs));
  }
  ~ThroughMotion() { runtime_.task_end(id_); }

  Received run(std::chrono::microseconds pause = {}) {
    Received received;
    runtime_.task_exec(id_);
    // An empty result ends the stream. The loop drains it fully, so the next run starts from a
    // finished one.
    while (auto output = runtime_.task_next(id_, 0)) {
      received.blocks++;
      received.rows += block_of(std::move(*output)).block.num_rows();
      std::this_thread::sleep_for(pause);
    }
    return received;
  }

 private:
  EngineRT& runtime_ = EngineRT::get_instance();
  uint64_t id_;
};

class BareClient {
 public:
  BareClient(const RemoteExecutor& executor, const std::string& table)
      : stub_(grpc::CreateChannel(executor.url().substr(std::strlen("http://")), grpc::InsecureChannelCredentials())) {
    messages::ForeignPrepareRequest request;
    request.set_task(wire::write(scan_of(table)));
    request.set_config(wire::write(PlanConfig()));
    grpc::ClientContext call;
    messages::ForeignResponse reply;
    uint64_t id;
    // The id comes back as raw bytes, so the length must be exactly 8 before memcpy may read it.
    if (!stub_.Prepare(&call, request, &reply).ok() || reply.body().size() != sizeof id) fault("Prepare has failed");
    std::memcpy(&id, reply.body().data(), sizeof id);
    session_->add_remote_task(executor.url(), id);  // for the heartbeats
    request_.set_remote_task_id(id);
    request_.set_params(wire::write(TaskParams{{}, std::make_shared<ParamList>()}));
    request_.set_row_limit(UINT64_MAX);
  }

  /// Gives the number of blocks.
  size_t run(std::chrono::microseconds pause = {}) {
    grpc::ClientContext call;
    auto replies = stub_.Execute(&call, request_);
    size_t blocks = 0;
    // Only replies of kind 0 count as blocks; the first of another kind ends the loop, as does the
    // end of the stream.
    for (messages::ForeignResponse reply; replies->Read(&reply) && reply.kind() == 0; blocks++)
      std::this_thread::sleep_for(pause);
    // Read gives false both at the end and on an error, and only the final status tells them
    // apart.
    if (!replies->Finish().ok()) fault("Execute has failed");
    return blocks;
  }

 private:
  messages::ForeignExecutor::Stub stub_;
  messages::ForeignExecRequest request_;
  std::shared_ptr<Session> session_ = SessionManger::get_instance().create_session();
};

/// Both clients of a table with so many rows.
struct Clients {
  ThroughMotion ours;
  BareClient rival;

  Clients(const StorageNode& node, const RemoteExecutor& executor, size_t rows)
      : ours(executor, "t" + std::to_string(rows)), rival(executor, "t" + std::to_string(rows)) {
    std::string count = std::to_string(rows);
    // The table seq_1_to_N yields the numbers 1 to N. For seq = 1000, k is 919000, s is 0 and n is
    // 'name31000'. The longest name has 4 + 6 characters, which just fills VARCHAR(10).
    node.run("CREATE TABLE d.t" + count + R"( (k BIGINT, s INT, v DOUBLE, n VARCHAR(10)) ENGINE = MyISAM
      SELECT seq * 7919 % 1000000 AS k, seq % 1000 AS s, seq / 7e0 AS v, CONCAT('name', seq * 31 % 1000000) AS n
      FROM d.seq_1_to_)" +
             count);
    Received received = ours.run();  // the executor reads the table
    // The bare client doesn't look into its blocks, so only their number can be compared with
    // ours.
    if (received.rows != rows || received.blocks != rival.run()) fault("the answers differ");
  }
};

}  // namespace

int main(int argc, char** argv) {
  constexpr std::string_view stream = "motion/10M rows, per row", memory = "motion/10M rows, slow reader: memory",
                             rescan = "motion/a rescan for one row";
  constexpr size_t many = 10'000'000;
  Bench bench(argc, argv);
  if (!bench.wants_any({stream, memory, rescan})) return 0;
  StorageNode node;
  node.run("CREATE DATABASE d");
  RemoteExecutor executor(node);

  if (bench.wants(rescan)) {
    Clients clients(node, executor, 1);
    bench.compare(
        rescan, 1, [&] { clients.ours.run(); }, [&] { clients.rival.run(); });
  }
  if (bench.wants(stream) || bench.wants(memory)) {
    Clients clients(node, executor, many);
    bench.compare(
        stream, many, [&] { clients.ours.run(); }, [&] { clients.rival.run(); });
    // Sleeping after each block keeps the reader behind the sender, so that whatever piles up
    // between them shows in the peak.
    constexpr std::chrono::microseconds pause(500);
    if (bench.wants(memory))
      Bench::print(memory, peak_memory([&] { clients.ours.run(pause); }),
                   peak_memory([&] { clients.rival.run(pause); }), "MB");
  }
}
