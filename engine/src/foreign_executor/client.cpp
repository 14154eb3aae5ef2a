/*
 * Makes the calls to a remote executor and turns failed ones into faults that name its address.
 * Each request goes through `call`, which renews the connection if need be and returns a
 * `ResponseStream`. `execute` hands that stream to its caller, while the other requests read one
 * reply and the status through `call_for_one`. A stream keeps its path and request so that it can
 * repeat a refused call.
 */
#include "foreign_executor/client.hpp"

#include <algorithm>

#include "wire/text.hpp"

namespace engine {

// The code is the index into the table: 14 reads "Unavailable". A code above 16 is printed as its
// number.
static std::string status_text(const std::string& address, const GrpcStatus& status) {
  static constexpr const char* names[] = {
      "Ok",       "Cancelled",      "Unknown",          "InvalidArgument",   "DeadlineExceeded",
      "NotFound", "AlreadyExists",  "PermissionDenied", "ResourceExhausted", "FailedPrecondition",
      "Aborted",  "OutOfRange",     "Unimplemented",    "Internal",          "Unavailable",
      "DataLoss", "Unauthenticated"};
  std::string text = "status ";
  text += status.code < std::size(names) ? names[status.code] : std::to_string(status.code);
  text += " from the remote executor at " + address + ": " + status.message;
  if (!status.details.empty()) text += ", details: " + status.details;
  return text;
}

/// The host and the port in "http://host:port".
static std::pair<std::string, std::string> place_of(const std::string& address) {
  constexpr std::string_view scheme = "http://";
  auto allowed = [](char c) { return isalnum(uint8_t(c)) || std::string_view("-._:[]").find(c) != std::string::npos; };
  std::string place = address.starts_with(scheme) ? address.substr(scheme.size()) : "";
  if (place.ends_with('/')) place.pop_back();
  if (place.empty() || !std::ranges::all_of(place, allowed))
    fault("the address of a remote executor is no URI: " + address);
  // The last colon splits the place: "[::1]:50051" gives the host "::1" and the port "50051". In
  // "box" there is none, so `substr` takes it whole and the port is "80".
  size_t colon = place.rfind(':');
  std::string host = place.substr(0, colon), port = colon == place.npos ? "80" : place.substr(colon + 1);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);  // an IPv6 address
  return {host, port};
}

// Holds the address by reference, so the caller must keep it until this has ended. Failed socket
// calls are caught too, as `std::system_error` is a `std::runtime_error`.
static Async<std::shared_ptr<GrpcConnection>> new_connection(const std::string& address, Patience patience) {
  auto [host, port] = place_of(address);
  try {
    co_return co_await connect_to(host, port, std::move(patience));
  } catch (const std::runtime_error& error) {
    fault(status_text(address, {GrpcStatus::UNKNOWN, "Service was not ready: " + std::string(error.what())}));
  }
}

Async<bool> ResponseStream::ready_within(std::chrono::nanoseconds time, std::stop_token give_up) {
  bool ready = co_await call_.ready_within(time, give_up);
  // `repeated_` is set only on a refusal, and a second refusal reaches the reader as a status. A
  // call counts as refused only if no answer had begun, so no reply can come twice.
  if (!ready || !call_.refused() || std::exchange(repeated_, true)) co_return ready;
  // On a connection of its own: an executor may refuse a call for the sake of others that share its connection.
  auto connection = co_await new_connection(address_, patience_);
  // The assignment swaps, so the old call is cancelled as the temporary dies. That does nothing
  // once its stream is closed.
  call_ = GrpcCall(std::move(connection), path_, request_.encoded());
  co_return co_await call_.ready_within(time, std::move(give_up));
}

Async<std::optional<ForeignResponse>> ResponseStream::next() {
  std::optional<GrpcCall::Item> item = co_await call_.next();
  // An "Ok" status never comes as an item, the channel just ends. So a status found below is a
  // failure.
  if (!item) co_return std::nullopt;
  if (auto* status = std::get_if<GrpcStatus>(&*item)) fault(status_text(address_, *status));
  auto reply = ForeignResponse::decode(std::get<Buffer>(std::move(*item)));
  if (!reply) fault(status_text(address_, {GrpcStatus::INTERNAL, "a reply cannot be decoded"}));
  co_return reply;
}

Async<ForeignExecutorClient> ForeignExecutorClient::connect(std::string address, Patience patience) {
  ForeignExecutorClient client(std::move(address));
  co_await client.ensure_connected(std::move(patience));
  co_return client;
}

Async<void> ForeignExecutorClient::ensure_connected(Patience patience) {
  if (connection_ && is_open(*connection_)) co_return;
  // Streams on the old connection hold it themselves and go on. If connecting throws,
  // `connection_` is unchanged and the next call checks it again.
  connection_ = co_await new_connection(address_, std::move(patience));
}

Async<ResponseStream> ForeignExecutorClient::call(const char* method, Message request, Patience patience) {
  co_await ensure_connected(patience);
  std::string path = std::string("/ForeignExecutor.ForeignExecutor/") + method;
  co_return ResponseStream(address_, connection_, std::move(path), std::move(request), std::move(patience));
}

static Async<std::optional<ForeignResponse>> next_or_give_up(ResponseStream& replies, const Patience& patience) {
  co_await wait_until_ready(replies, patience);
  co_return co_await replies.next();
}

Async<ForeignResponse> ForeignExecutorClient::call_for_one(const char* method, Message request, Patience patience) {
  ResponseStream replies = co_await call(method, std::move(request), patience);
  std::optional<ForeignResponse> reply = co_await next_or_give_up(replies, patience);
  if (!reply) fault(status_text(address_, {GrpcStatus::INTERNAL, "a call has ended without a reply"}));
  // A call may still fail after its reply, and `next` raises that fault here. Dropping the stream
  // before its end would also cancel the call, and after 100 cancels a connection takes no new
  // ones.
  co_await next_or_give_up(replies, patience);  // the status
  co_return std::move(*reply);
}

Async<ForeignResponse> ForeignExecutorClient::prepare(std::string task, std::string config, std::string session_id,
                                                      Patience patience) {
  Message request = Message().bytes(1, task).bytes(2, config).bytes(3, session_id);
  co_return co_await call_for_one("Prepare", std::move(request), std::move(patience));
}

Async<ResponseStream> ForeignExecutorClient::execute(uint64_t remote_task_id, std::string params, uint64_t row_limit,
                                                     Patience patience) {
  Message request = Message().number(1, remote_task_id).bytes(2, params).number(3, row_limit);
  co_return co_await call("Execute", std::move(request), std::move(patience));
}

Async<ForeignResponse> ForeignExecutorClient::stop(uint64_t remote_task_id, Patience patience) {
  Message request = Message().number(1, remote_task_id);
  co_return co_await call_for_one("Stop", std::move(request), std::move(patience));
}

Async<ForeignResponse> ForeignExecutorClient::heartbeat(std::string remote_task_ids, Patience patience) {
  Message request = Message().bytes(1, remote_task_ids);
  co_return co_await call_for_one("Heartbeat", std::move(request), std::move(patience));
}

}  // namespace engine
