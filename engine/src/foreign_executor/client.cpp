// The only source of the engine that includes gRPC, whose headers take long to compile.
//
// Calls go through gRPC's generic stub and replies are decoded here. Generated code would make a damaged result a
// short one: it reports a reply that it cannot decode as the end of the stream, and skips a field of the wrong type.

#include "foreign_executor/client.hpp"

#include <absl/synchronization/mutex.h>
#include <google/protobuf/wire_format_lite.h>
#include <grpc/support/cpu.h>
#include <grpcpp/create_channel.h>
#include <grpcpp/generic/generic_stub.h>

#include <atomic>

#include "async/job.hpp"
#include "async/thread.hpp"
#include "foreign_executor.grpc.pb.h"
#include "foreign_executor/room.hpp"
#include "wire/text.hpp"

namespace engine {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
namespace messages = ::ForeignExecutor;

/// How often somebody who waits is asked whether to give up.
constexpr auto ask_every = 50ms;
/// After this time gRPC closes a connection on which the executor has not said a word. It doesn't do so earlier if we
/// give up, so the time can't be endless: the heartbeats to a frozen executor would use up the descriptors.
constexpr std::chrono::milliseconds first_handshake_time = 10s;
/// The longest that gRPC may take to tell why a connection has failed.
constexpr auto reason_time = 10s;
/// Replies that are received while the reader still works on an earlier one. Beyond them the executor has to wait.
constexpr size_t replies_ahead = 2;

// Waiting for gRPC.

/// An operation of gRPC that a coroutine waits for: `bool ok = co_await Operation([&](void* tag) { begin(tag); })`.
/// The coroutine goes on on the thread of the completions, so it must be one that runs on its own and does little.
class Operation {
 public:
  explicit Operation(std::function<void(void* tag)> begin) : begin_(std::move(begin)) {}

  bool await_ready() { return false; }
  void await_suspend(std::coroutine_handle<> coroutine) {
    auto begin = std::move(begin_);  // this object may be gone before the call returns
    coroutine_ = coroutine;
    begun_++;
    begin(this);
  }
  bool await_resume() { return ok_; }

  void complete(bool ok) {
    begun_.load();
    ok_ = ok;
    resume_here(coroutine_);
  }

 private:
  std::function<void(void* tag)> begin_;
  std::coroutine_handle<> coroutine_;
  bool ok_ = false;
  /// Shows the thread sanitizer that a beginning comes before its completion. It doesn't see the locks inside gRPC.
  static inline std::atomic<uint64_t> begun_;
};

/// Where all operations complete, with the thread that takes them from there.
grpc::CompletionQueue* completions() {
  static grpc::CompletionQueue* const queue = [] {
    auto* queue = new grpc::CompletionQueue;  // never destroyed, like the pool
    start_thread([queue] {
      void* tag;
      for (bool ok; queue->Next(&tag, &ok);) static_cast<Operation*>(tag)->complete(ok);
    });
    return queue;
  }();
  return queue;
}

// Connecting.

/// Starts gRPC unless it runs. By itself it doesn't cope with a lack of room: without its descriptors it aborts the
/// process, and for a thread that it could not start it waits for ever.
void start_grpc() {
  // A channel that never connects. Most of gRPC's threads and descriptors go with its last channel, and it would have
  // to start again. The compiler must keep the pointer, or the sanitizer sees a leak.
  [[gnu::used]] static const auto* const lasting_channel = [] {
    // It takes four descriptors, and four threads and one for each core. The rest is for the first connection, the
    // thread of the completions, and what other coroutines take meanwhile.
    constexpr unsigned descriptors = 8, threads = 10, most_cores = 32;
    std::lock_guard room(room_for_threads);
    check_room_for_descriptors(descriptors);
    check_room_for_threads(threads + std::min(gpr_cpu_num_cores(), most_cores));
    // Debian builds gRPC's mutexes with a search for deadlocks, which takes a tenth of the time of a short call.
    absl::SetMutexDeadlockDetectionMode(absl::OnDeadlockCycle::kIgnore);
    completions();
    return new std::shared_ptr(grpc::CreateChannel("ipv4:127.0.0.1:1", grpc::InsecureChannelCredentials()));
  }();
}

/// What gRPC calls the executor at "http://host:port".
std::string target_of(const std::string& address) {
  constexpr std::string_view scheme = "http://";
  auto allowed = [](char c) { return isalnum(uint8_t(c)) || std::string_view("-._:[]").find(c) != std::string::npos; };
  std::string place = address.starts_with(scheme) ? address.substr(scheme.size()) : "";
  if (place.ends_with('/')) place.pop_back();
  if (place.empty() || !std::all_of(place.begin(), place.end(), allowed))
    fault("the address of a remote executor is no URI: " + address);
  return "dns:///" + place;  // spelt out, or a host called "unix" would be taken for a scheme
}

std::shared_ptr<grpc::Channel> new_channel(const std::string& address, std::chrono::milliseconds handshake_time) {
  grpc::ChannelArguments settings;
  settings.SetMaxReceiveMessageSize(-1);                   // a block is as large as its rows are
  settings.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);  // a connection of its own
  settings.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
  settings.SetInt(GRPC_ARG_MIN_RECONNECT_BACKOFF_MS, handshake_time.count());
  settings.SetInt(GRPC_ARG_INITIAL_RECONNECT_BACKOFF_MS, handshake_time.count());  // no second try of its own
  settings.SetInt(GRPC_ARG_ENABLE_RETRIES, 0);
  return grpc::CreateCustomChannel(target_of(address), grpc::InsecureChannelCredentials(), settings);
}

/// Has a new channel connect. False if it fails to.
Async<bool> handshake(grpc::Channel& channel, const GiveUp& give_up) {
  for (;;) {
    grpc_connectivity_state state = channel.GetState(/*try_to_connect=*/true);
    if (state != GRPC_CHANNEL_IDLE && state != GRPC_CHANNEL_CONNECTING) co_return state == GRPC_CHANNEL_READY;
    bool changed = co_await Operation([&channel, state](void* tag) {
      channel.NotifyOnStateChange(state, std::chrono::system_clock::now() + ask_every, completions(), tag);
    });
    if (!changed && give_up()) throw GivenUp();
  }
}

/// Why a channel has failed to connect. gRPC tells that only to a call, which fails at once and goes nowhere.
Async<std::string> reason_of_failure(std::shared_ptr<grpc::Channel> channel) {
  grpc::ClientContext context;
  context.set_deadline(std::chrono::system_clock::now() + reason_time);
  grpc::Slice nothing;
  grpc::ByteBuffer request(&nothing, 1), reply;
  grpc::Status status;
  auto call = grpc::GenericStub(channel).PrepareUnaryCall(&context, "/", request, completions());
  call->StartCall();
  co_await Operation([&](void* tag) { call->Finish(&reply, &status, tag); });
  co_return status.error_message();
}

// Calling.

std::string status_text(const std::string& address, const grpc::Status& status) {
  static constexpr const char* names[] = {
      "Ok",       "Cancelled",      "Unknown",          "InvalidArgument",   "DeadlineExceeded",
      "NotFound", "AlreadyExists",  "PermissionDenied", "ResourceExhausted", "FailedPrecondition",
      "Aborted",  "OutOfRange",     "Unimplemented",    "Internal",          "Unavailable",
      "DataLoss", "Unauthenticated"};
  size_t code = status.error_code();
  std::string text = "status " + (code < std::size(names) ? names[code] : std::to_string(code));
  text += " from the remote executor at " + address + ": " + status.error_message();
  if (!status.error_details().empty()) wire::debug_string(text += ", details: ", status.error_details());
  return text;
}

[[noreturn]] void not_ready(const std::string& address, const std::string& reason) {
  fault(status_text(address, {grpc::StatusCode::UNKNOWN, "Service was not ready: " + reason}));
}

/// None if the bytes are no reply.
std::optional<ForeignResponse> decode(grpc::ByteBuffer& bytes) {
  using Format = google::protobuf::internal::WireFormatLite;
  grpc::ProtoBufferReader slices(&bytes);
  google::protobuf::io::CodedInputStream in(&slices);
  in.PushLimit(bytes.Length());  // lets the body take its memory at once
  ForeignResponse reply(0, {});
  while (uint32_t tag = in.ReadTag()) {
    Format::WireType type = Format::GetTagWireType(tag);
    bool sound;
    switch (Format::GetTagFieldNumber(tag)) {
      case messages::ForeignResponse::kKindFieldNumber:
        sound = type == Format::WIRETYPE_VARINT && Format::ReadPrimitive<int32_t, Format::TYPE_INT32>(&in, &reply.kind);
        break;
      case messages::ForeignResponse::kBodyFieldNumber:
        sound = type == Format::WIRETYPE_LENGTH_DELIMITED && Format::ReadBytes(&in, &reply.body);
        break;
      default:
        sound = Format::SkipField(&in, tag);
    }
    if (!sound) return std::nullopt;
  }
  return in.ConsumedEntireMessage() ? std::optional(std::move(reply)) : std::nullopt;
}

/// Takes a call from its request to its status, whether or not somebody still reads the replies.
Async<void> converse(std::string address, std::shared_ptr<grpc::Channel> channel, std::string path,
                     std::shared_ptr<grpc::ClientContext> context, grpc::ByteBuffer request,
                     Sender<ResponseStream::Item> items) {
  try {
    auto prepared = grpc::GenericStub(channel).PrepareCall(context.get(), path, completions());
    grpc::GenericClientAsyncReaderWriter& call = *prepared;
    call.StartCall(nullptr);  // corked: the headers leave with the request, and there is nothing to wait for
    co_await Operation([&](void* tag) { call.WriteLast(request, {}, tag); });

    for (;;) {
      auto bytes = std::make_shared<grpc::ByteBuffer>();
      bool received = co_await Operation([&call, into = bytes.get()](void* tag) { call.Read(into, tag); });
      if (!received) break;
      bool wanted = co_await items.send(std::move(bytes));
      if (!wanted) {
        context->TryCancel();
        break;
      }
    }

    // The replies also end when the executor dies. Only the status tells.
    grpc::Status status;
    co_await Operation([&](void* tag) { call.Finish(&status, tag); });
    if (!status.ok()) co_await items.send(status_text(address, status));
  } catch (...) {
    items.break_off();  // the reader must not take a lack of memory here for the end of the replies
    throw;
  }
}

Async<std::optional<ForeignResponse>> next_or_give_up(ResponseStream& replies, const GiveUp& give_up) {
  for (;;) {
    bool ready = co_await replies.ready_within(ask_every);
    if (ready) co_return co_await replies.next();
    if (give_up()) throw GivenUp();
  }
}

}  // namespace

GiveUp give_up_after(std::chrono::nanoseconds time) {
  return [end = Clock::now() + time] { return Clock::now() >= end; };
}

ResponseStream::ResponseStream(std::string address, std::shared_ptr<grpc::ClientContext> call, Receiver<Item> items)
    : address_(std::move(address)), call_(std::move(call)), items_(std::move(items)) {}

ResponseStream::~ResponseStream() {
  if (call_) call_->TryCancel();
}

Async<std::optional<ForeignResponse>> ResponseStream::next() {
  std::optional<Item> item = co_await items_.next();
  if (!item) {
    call_.reset();
    co_return std::nullopt;
  }
  if (auto* status = std::get_if<std::string>(&*item)) fault(*status);
  // Decoding copies the whole body. The one thread that receives for all streams has no time for that.
  std::optional<ForeignResponse> reply = decode(*std::get<std::shared_ptr<grpc::ByteBuffer>>(*item));
  if (!reply) fault(status_text(address_, {grpc::StatusCode::INTERNAL, "a reply cannot be decoded"}));
  co_return reply;
}

static void try_to_start_grpc() noexcept {
  try {
    start_grpc();
  } catch (const std::exception&) {
    // The first connection tries again, and says why.
  }
}

void start_calling() {
  static std::atomic<bool> begun = false;
  if (begun.exchange(true)) return;
  try {
    start_thread(try_to_start_grpc);
  } catch (const std::exception&) {
    // No room for a thread. The first connection will say so.
  }
}

Async<ForeignExecutorClient> ForeignExecutorClient::connect(std::string address, GiveUp give_up) {
  try {
    start_grpc();
  } catch (const std::system_error& no_room) {
    not_ready(address, no_room.what());
  }
  ForeignExecutorClient client(std::move(address));
  co_await client.ensure_connected(give_up);
  co_return client;
}

/// A broken channel is replaced. By itself it would try again only after a pause, and fail every call until then
/// although the executor is back.
Async<void> ForeignExecutorClient::ensure_connected(const GiveUp& give_up) {
  if (channel_ && channel_->GetState(/*try_to_connect=*/false) == GRPC_CHANNEL_READY) co_return;
  channel_.reset();
  // An executor may be silent for as long as it likes. Each try lasts longer, so that a failure shows however late it
  // comes.
  for (auto handshake_time = first_handshake_time; !channel_; handshake_time *= 2) {
    GiveUp timed_out = give_up_after(handshake_time - ask_every);  // gRPC's clock is coarser than ours
    auto channel = new_channel(address_, handshake_time);
    bool connected = co_await Job<bool>(handshake(*channel, give_up)).result();
    if (connected) {
      channel_ = std::move(channel);
    } else if (!timed_out()) {
      std::string reason = co_await Job<std::string>(reason_of_failure(channel)).result();
      not_ready(address_, reason);
    }
  }
}

Async<ResponseStream> ForeignExecutorClient::call(const char* method, const Request& request, const GiveUp& give_up) {
  co_await ensure_connected(give_up);
  auto context = std::make_shared<grpc::ClientContext>();
  context->set_initial_metadata_corked(true);
  std::string path = std::string("/") + messages::ForeignExecutor::service_full_name() + "/" + method;
  grpc::Slice bytes(request.SerializeAsString());
  Channel<ResponseStream::Item> items(replies_ahead);
  spawn_here(
      converse(address_, channel_, std::move(path), context, grpc::ByteBuffer(&bytes, 1), std::move(items.sender)));
  co_return ResponseStream(address_, std::move(context), std::move(items.receiver));
}

Async<ForeignResponse> ForeignExecutorClient::call_for_one(const char* method, const Request& request,
                                                           const GiveUp& give_up) {
  ResponseStream replies = co_await call(method, request, give_up);
  std::optional<ForeignResponse> reply = co_await next_or_give_up(replies, give_up);
  if (!reply) fault(status_text(address_, {grpc::StatusCode::INTERNAL, "a call has ended without a reply"}));
  co_await next_or_give_up(replies, give_up);  // the status
  co_return std::move(*reply);
}

Async<ForeignResponse> ForeignExecutorClient::prepare(std::string task, std::string config, std::string session_id,
                                                      GiveUp give_up) {
  messages::ForeignPrepareRequest request;
  request.set_task(std::move(task));
  request.set_config(std::move(config));
  request.set_session_id(std::move(session_id));
  co_return co_await call_for_one("Prepare", request, give_up);
}

Async<ResponseStream> ForeignExecutorClient::execute(uint64_t remote_task_id, std::string params, uint64_t row_limit,
                                                     GiveUp give_up) {
  messages::ForeignExecRequest request;
  request.set_remote_task_id(remote_task_id);
  request.set_params(std::move(params));
  request.set_row_limit(row_limit);
  co_return co_await call("Execute", request, give_up);
}

Async<ForeignResponse> ForeignExecutorClient::stop(uint64_t remote_task_id, GiveUp give_up) {
  messages::ForeignStopRequest request;
  request.set_remote_task_id(remote_task_id);
  co_return co_await call_for_one("Stop", request, give_up);
}

Async<ForeignResponse> ForeignExecutorClient::heartbeat(std::string remote_task_ids, GiveUp give_up) {
  messages::ForeignHeartBeatRequest request;
  request.set_remote_task_ids(std::move(remote_task_ids));
  co_return co_await call_for_one("Heartbeat", request, give_up);
}

}  // namespace engine
