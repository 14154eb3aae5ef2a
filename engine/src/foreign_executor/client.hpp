#pragma once
// The client of the remote executors (foreign_executor.proto). While an executor takes its time, other coroutines use
// the thread. A connection or a call that fails is a fault.
//
// gRPC starts at the latest with the first connection, and not with the module, because the host forks after it has
// loaded us. Connect on the pool: gRPC's threads then inherit that they take no signals.

#include <functional>
#include <memory>
#include <string>
#include <variant>

#include "async/channel.hpp"

namespace grpc {
class ByteBuffer;
class Channel;
class ClientContext;
}  // namespace grpc

namespace google::protobuf {
class MessageLite;
}

namespace engine {

struct ForeignResponse {
  static constexpr int32_t FAILED = 1;  // every other kind is a success

  int32_t kind;
  std::string body;
  ForeignResponse(int32_t kind, std::string body) : kind(kind), body(std::move(body)) {}
};

/// The replies to a call. Dropping them cancels it.
class ResponseStream {
 public:
  /// The bytes of a reply, or the text of the status that the call has failed with.
  using Item = std::variant<std::shared_ptr<grpc::ByteBuffer>, std::string>;

  ResponseStream(std::string address, std::shared_ptr<grpc::ClientContext> call, Receiver<Item> items);
  ResponseStream(ResponseStream&&) = default;
  ~ResponseStream();

  /// As for a channel.
  Async<bool> ready_within(std::chrono::nanoseconds time, std::stop_token give_up = {}) {
    return items_.ready_within(time, std::move(give_up));
  }
  /// The next reply, or none once the executor has said that there are no more.
  Async<std::optional<ForeignResponse>> next();

 private:
  std::string address_;
  std::shared_ptr<grpc::ClientContext> call_;  // until it has ended
  Receiver<Item> items_;
};

/// Has gRPC start in the background, which takes as long as many a query. For who will connect soon.
void start_calling();

/// Asked now and then while an executor is silent. Once it says yes, the wait ends with `GivenUp`.
using GiveUp = std::function<bool()>;
struct GivenUp {};

/// Gives up when so much time has passed from now.
GiveUp give_up_after(std::chrono::nanoseconds time);

/// One connection to an executor. If it breaks, the next call makes a new one.
class ForeignExecutorClient {
 public:
  /// The address is "http://host:port".
  static Async<ForeignExecutorClient> connect(std::string address, GiveUp give_up);
  ForeignExecutorClient(ForeignExecutorClient&&) = default;

  Async<ForeignResponse> prepare(std::string task, std::string config, std::string session_id, GiveUp give_up);
  /// The stream lives on without the client.
  Async<ResponseStream> execute(uint64_t remote_task_id, std::string params, uint64_t row_limit, GiveUp give_up);
  Async<ForeignResponse> stop(uint64_t remote_task_id, GiveUp give_up);
  Async<ForeignResponse> heartbeat(std::string remote_task_ids, GiveUp give_up);

 private:
  using Request = google::protobuf::MessageLite;

  explicit ForeignExecutorClient(std::string address) : address_(std::move(address)) {}

  Async<void> ensure_connected(const GiveUp& give_up);
  Async<ResponseStream> call(const char* method, const Request& request, const GiveUp& give_up);
  Async<ForeignResponse> call_for_one(const char* method, const Request& request, const GiveUp& give_up);

  std::string address_;
  std::shared_ptr<grpc::Channel> channel_;
};

}  // namespace engine
