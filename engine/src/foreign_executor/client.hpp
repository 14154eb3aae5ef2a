#pragma once
// The client of the remote executors (messages.hpp). While an executor takes its time, other coroutines use the thread.
// A connection or a call that fails is a fault.

#include "foreign_executor/grpc.hpp"
#include "foreign_executor/messages.hpp"

namespace engine {

/// The replies to a call. Dropping them cancels it.
class ResponseStream {
 public:
  ResponseStream(std::string address, std::shared_ptr<GrpcConnection> connection, std::string path, Message request,
                 Patience patience)
      : address_(std::move(address)),
        path_(std::move(path)),
        request_(std::move(request)),
        patience_(std::move(patience)),
        call_(std::move(connection), path_, request_.encoded()) {}

  /// As for a channel. A call that the executor has refused, as when it ends the connection, is made once more.
  Async<bool> ready_within(std::chrono::nanoseconds time, std::stop_token give_up = {});
  /// The next reply, or none once the executor has said that there are no more.
  Async<std::optional<ForeignResponse>> next();

 private:
  std::string address_, path_;
  Message request_;
  Patience patience_;
  GrpcCall call_;
  bool repeated_ = false;
};

/// One connection to an executor. If it breaks or takes no more calls, the next call makes a new one.
class ForeignExecutorClient {
 public:
  /// The address is "http://host:port".
  static Async<ForeignExecutorClient> connect(std::string address, Patience patience);
  ForeignExecutorClient(ForeignExecutorClient&&) = default;

  Async<ForeignResponse> prepare(std::string task, std::string config, std::string session_id, Patience patience);
  /// The stream lives on without the client.
  Async<ResponseStream> execute(uint64_t remote_task_id, std::string params, uint64_t row_limit, Patience patience);
  Async<ForeignResponse> stop(uint64_t remote_task_id, Patience patience);
  Async<ForeignResponse> heartbeat(std::string remote_task_ids, Patience patience);

 private:
  explicit ForeignExecutorClient(std::string address) : address_(std::move(address)) {}

  Async<void> ensure_connected(Patience patience);
  Async<ResponseStream> call(const char* method, Message request, Patience patience);
  Async<ForeignResponse> call_for_one(const char* method, Message request, Patience patience);

  std::string address_;
  std::shared_ptr<GrpcConnection> connection_;
};

}  // namespace engine
