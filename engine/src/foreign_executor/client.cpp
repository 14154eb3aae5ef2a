#include "foreign_executor/client.hpp"

#include <algorithm>

#include "wire/text.hpp"

namespace engine {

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

GiveUp give_up_after(std::chrono::nanoseconds time) {
  return [end = std::chrono::steady_clock::now() + time] { return std::chrono::steady_clock::now() >= end; };
}

/// The host and the port in "http://host:port".
static std::pair<std::string, std::string> place_of(const std::string& address) {
  constexpr std::string_view scheme = "http://";
  auto allowed = [](char c) { return isalnum(uint8_t(c)) || std::string_view("-._:[]").find(c) != std::string::npos; };
  std::string place = address.starts_with(scheme) ? address.substr(scheme.size()) : "";
  if (place.ends_with('/')) place.pop_back();
  if (place.empty() || !std::ranges::all_of(place, allowed))
    fault("the address of a remote executor is no URI: " + address);
  size_t colon = place.rfind(':');
  std::string host = place.substr(0, colon), port = colon == place.npos ? "80" : place.substr(colon + 1);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);  // an IPv6 address
  return {host, port};
}

static Async<std::shared_ptr<GrpcConnection>> new_connection(const std::string& address, GiveUp give_up) {
  auto [host, port] = place_of(address);
  try {
    co_return co_await connect_to(host, port, std::move(give_up));
  } catch (const std::runtime_error& error) {
    fault(status_text(address, {GrpcStatus::UNKNOWN, "Service was not ready: " + std::string(error.what())}));
  }
}

Async<bool> ResponseStream::ready_within(std::chrono::nanoseconds time, std::stop_token give_up) {
  bool ready = co_await call_.ready_within(time, std::move(give_up));
  if (!ready || !call_.refused() || std::exchange(repeated_, true)) co_return ready;
  // On a connection of its own: an executor may refuse a call for the sake of others that share its connection.
  auto connection = co_await new_connection(address_, give_up_);
  call_ = GrpcCall(std::move(connection), path_, request_.encoded());
  co_return false;
}

Async<std::optional<ForeignResponse>> ResponseStream::next() {
  std::optional<GrpcCall::Item> item = co_await call_.next();
  if (!item) co_return std::nullopt;
  if (auto* status = std::get_if<GrpcStatus>(&*item)) fault(status_text(address_, *status));
  auto reply = ForeignResponse::decode(std::get<std::string>(std::move(*item)));
  if (!reply) fault(status_text(address_, {GrpcStatus::INTERNAL, "a reply cannot be decoded"}));
  co_return reply;
}

Async<ForeignExecutorClient> ForeignExecutorClient::connect(std::string address, GiveUp give_up) {
  ForeignExecutorClient client(std::move(address));
  co_await client.ensure_connected(std::move(give_up));
  co_return client;
}

Async<void> ForeignExecutorClient::ensure_connected(GiveUp give_up) {
  if (connection_ && is_open(*connection_)) co_return;
  connection_ = co_await new_connection(address_, std::move(give_up));
}

Async<ResponseStream> ForeignExecutorClient::call(const char* method, Message request, GiveUp give_up) {
  co_await ensure_connected(give_up);
  std::string path = std::string("/ForeignExecutor.ForeignExecutor/") + method;
  co_return ResponseStream(address_, connection_, std::move(path), std::move(request), std::move(give_up));
}

static Async<std::optional<ForeignResponse>> next_or_give_up(ResponseStream& replies, const GiveUp& give_up) {
  co_await wait_until_ready(replies, give_up);
  co_return co_await replies.next();
}

Async<ForeignResponse> ForeignExecutorClient::call_for_one(const char* method, Message request, GiveUp give_up) {
  ResponseStream replies = co_await call(method, std::move(request), give_up);
  std::optional<ForeignResponse> reply = co_await next_or_give_up(replies, give_up);
  if (!reply) fault(status_text(address_, {GrpcStatus::INTERNAL, "a call has ended without a reply"}));
  co_await next_or_give_up(replies, give_up);  // the status
  co_return std::move(*reply);
}

Async<ForeignResponse> ForeignExecutorClient::prepare(std::string task, std::string config, std::string session_id,
                                                      GiveUp give_up) {
  Message request = Message().bytes(1, task).bytes(2, config).bytes(3, session_id);
  co_return co_await call_for_one("Prepare", std::move(request), std::move(give_up));
}

Async<ResponseStream> ForeignExecutorClient::execute(uint64_t remote_task_id, std::string params, uint64_t row_limit,
                                                     GiveUp give_up) {
  Message request = Message().number(1, remote_task_id).bytes(2, params).number(3, row_limit);
  co_return co_await call("Execute", std::move(request), std::move(give_up));
}

Async<ForeignResponse> ForeignExecutorClient::stop(uint64_t remote_task_id, GiveUp give_up) {
  Message request = Message().number(1, remote_task_id);
  co_return co_await call_for_one("Stop", std::move(request), std::move(give_up));
}

Async<ForeignResponse> ForeignExecutorClient::heartbeat(std::string remote_task_ids, GiveUp give_up) {
  Message request = Message().bytes(1, remote_task_ids);
  co_return co_await call_for_one("Heartbeat", std::move(request), std::move(give_up));
}

}  // namespace engine
