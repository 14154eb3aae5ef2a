// stand_in_executor PORT
//
// A stand-in for the remote executor: it serves foreign_executor.proto with our own engine, on the loopback interface.
//
// The first line of its standard input is the URL of the storage node beside it. A further line is empty, or
// names a "schema.table" to be read at once. It answers each line with the number of tasks that it holds, and it ends
// with that input.

#include <grpcpp/server_builder.h>
#include <unistd.h>

#include <iostream>

#include "column/free_memory.hpp"
#include "foreign_executor.grpc.pb.h"
#include "foreign_executor/client.hpp"
#include "testing/executor/node_tables.hpp"
#include "testing/executor/output_bytes.hpp"
#include "testing/executor/shipped_tasks.hpp"

using namespace engine;
using namespace std::chrono_literals;
using Reply = ForeignExecutor::ForeignResponse;

namespace {

/// How often a run that has nothing to send looks whether its stream has been dropped.
constexpr auto look_every = 50ms;
/// With fewer, gRPC starts and ends a thread for many a call.
constexpr int idle_threads = 16;

void put_output(const TaskOutput& output, Reply& reply) {
  reply.set_kind(std::holds_alternative<DATABLOCK>(output) ? 0 : ForeignResponse::FAILED);
  write_output(output, *reply.mutable_body());
}

/// Does the work of a call. What it throws becomes the reply; false then.
template <class Work>
bool succeeds(Reply& reply, Work work) {
  try {
    work();
    return true;
  } catch (const Error& error) {
    put_output(ERR(error), reply);
  } catch (...) {
    put_output(PANIC(decorate_error(std::current_exception())), reply);
  }
  return false;
}

/// Streams the output of a run. False if the stream has been dropped before its end.
bool stream(Input output, grpc::ServerContext& call, grpc::ServerWriter<Reply>& replies) {
  for (Reply reply;;) {
    while (!block_on(output.ready_within(look_every)))
      if (call.IsCancelled()) return false;
    std::optional<TaskOutput> item = block_on(output.next());
    if (!item) return true;
    put_output(*item, reply);
    if (!replies.Write(reply)) return false;
  }
}

class Service final : public ForeignExecutor::ForeignExecutor::Service {
 public:
  explicit Service(ShippedTasks& tasks) : tasks_(tasks) {}

  grpc::Status Prepare(grpc::ServerContext*, const ForeignExecutor::ForeignPrepareRequest* request,
                       Reply* reply) override {
    succeeds(*reply, [&] {
      uint64_t id = tasks_.add(std::make_shared<ShippedTask>(request->task(), request->config()));
      reply->set_body(&id, sizeof id);
    });
    return grpc::Status::OK;
  }

  grpc::Status Execute(grpc::ServerContext* call, const ForeignExecutor::ForeignExecRequest* request,
                       grpc::ServerWriter<Reply>* replies) override {
    bool whole = false;
    Reply failure;
    bool ran = succeeds(failure, [&] {
      std::shared_ptr<ShippedTask> task = tasks_.find(request->remote_task_id());
      std::stop_callback drop_stream(task->on_stop(), [&] { call->TryCancel(); });
      // A run that is stopped may end as if it were complete.
      whole = stream(task->run(request->params(), request->row_limit()), *call, *replies) &&
              !task->on_stop().stop_requested();
    });
    if (!ran) whole = replies->Write(failure);
    return whole ? grpc::Status::OK : grpc::Status::CANCELLED;
  }

  grpc::Status Stop(grpc::ServerContext*, const ForeignExecutor::ForeignStopRequest* request, Reply* reply) override {
    succeeds(*reply, [&] { reply->set_body(wire::write(block_on(tasks_.take(request->remote_task_id())->stop()))); });
    return grpc::Status::OK;
  }

  grpc::Status Heartbeat(grpc::ServerContext*, const ForeignExecutor::ForeignHeartBeatRequest* request,
                         Reply* reply) override {
    succeeds(*reply, [&] { tasks_.keep(wire::read<std::vector<uint64_t>>(request->remote_task_ids())); });
    return grpc::Status::OK;
  }

 private:
  ShippedTasks& tasks_;
};

/// Memory that no call has needed for some seconds goes back to the system.
Async<void> trim_memory() {
  for (;;) {
    co_await sleep_for(5s);
    free_memory::trim();
  }
}

}  // namespace

int main(int argc, char** argv) {
  std::string line;
  if (argc != 2 || !std::getline(std::cin, line)) return 2;
  auto read_ahead = serve_tables_of_node(line);

  ShippedTasks tasks;
  spawn(tasks.drop_forgotten());
  spawn(trim_memory());
  Service service(tasks);
  std::unique_ptr<grpc::Server> server =
      grpc::ServerBuilder()
          .AddListeningPort(std::string("127.0.0.1:") + argv[1], grpc::InsecureServerCredentials())
          .SetMaxReceiveMessageSize(-1)
          .SetSyncServerOption(grpc::ServerBuilder::MAX_POLLERS, idle_threads)
          .RegisterService(&service)
          .BuildAndStart();
  if (!server) _exit(1);

  while (std::cout << tasks.size() << std::endl && std::getline(std::cin, line))
    if (size_t dot = line.find('.'); dot != line.npos) read_ahead(line.substr(0, dot), line.substr(dot + 1));
  _exit(0);  // without waiting for calls
}
