#pragma once
// The client's side of gRPC over plain TCP: HTTP/2, which a library reads and writes, and the little that gRPC adds.
//
// A connection needs a socket and no thread of its own. gRPC's own library starts a dozen threads with its first
// connection, which takes as long as many a query, and ends the process when it lacks room for one.

#include <functional>
#include <string>
#include <variant>

#include "async/channel.hpp"

namespace engine {

/// Asked now and then while an executor is silent. Once it says yes, the wait ends with `GivenUp`.
using GiveUp = std::function<bool()>;
struct GivenUp {};

/// Waits until `source` is ready, be it for hours.
template <class Source>
Async<void> wait_until_ready(Source& source, const GiveUp& give_up) {
  for (;;) {
    bool ready = co_await source.ready_within(std::chrono::milliseconds(50));
    if (ready) co_return;
    if (give_up()) throw GivenUp();
  }
}

/// How a call has ended, if not well.
struct GrpcStatus {
  enum Code : uint32_t { OK = 0, UNKNOWN = 2, INTERNAL = 13, UNAVAILABLE = 14 };

  uint32_t code;  // executors may send others
  std::string message;
  std::string details;  // in base64

  GrpcStatus(uint32_t code, std::string message, std::string details = {})
      : code(code), message(std::move(message)), details(std::move(details)) {}
};

/// Calls share a connection, and each has a stream of its own there. When its last user has gone, it hangs up.
class GrpcConnection;

/// If this fails, it is with a `std::runtime_error` that says why. The executor may still turn out not to speak HTTP/2:
/// that fails the calls.
Async<std::shared_ptr<GrpcConnection>> connect_to(std::string host, std::string port, GiveUp give_up);
/// Whether the connection takes another call.
bool is_open(GrpcConnection& connection);

/// A call from its request to its last reply. Dropping it cancels it.
class GrpcCall {
 public:
  /// The bytes of a reply, or the status that ends the call.
  using Item = std::variant<std::string, GrpcStatus>;

  GrpcCall(std::shared_ptr<GrpcConnection> connection, const std::string& path, std::string_view request);
  GrpcCall(GrpcCall&&) = default;
  GrpcCall& operator=(GrpcCall other) noexcept;
  ~GrpcCall();

  /// As for a channel.
  Async<bool> ready_within(std::chrono::nanoseconds time, std::stop_token give_up = {}) {
    return items_.ready_within(time, std::move(give_up));
  }
  /// None once the executor has said that there is no more.
  Async<std::optional<Item>> next();
  /// Whether the call has ended because the executor hasn't even looked at it.
  bool refused() const;

 private:
  std::shared_ptr<GrpcConnection> connection_;
  std::shared_ptr<struct GrpcStream> stream_;
  Receiver<Item> items_;
};

}  // namespace engine
