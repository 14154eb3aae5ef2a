#pragma once
// The client's side of gRPC over plain TCP: HTTP/2, which a library reads and writes, and the little that gRPC adds.
//
// A connection needs a socket and no thread of its own. gRPC's own library starts a dozen threads with its first
// connection, which takes as long as many a query, and ends the process when it lacks room for one.

#include <string>
#include <variant>

#include "async/channel.hpp"
#include "column/buffer.hpp"

namespace engine {

/// How long to wait for an executor: until somebody signals, or until a time. The wait then ends with `GivenUp`.
struct Patience {
  using Clock = std::chrono::steady_clock;

  std::stop_token canceled = {};
  Clock::time_point end = Clock::now() + std::chrono::years(1);

  bool over() const { return canceled.stop_requested() || Clock::now() >= end; }
};
struct GivenUp {};

/// After a cancel, this still takes an answer that is on its way: it may name a task that is now to be stopped.
template <class Source>
Async<void> wait_until_ready(Source& source, const Patience& patience) {
  bool ready = co_await source.ready_within(patience.end - Patience::Clock::now(), patience.canceled);
  if (!ready) ready = co_await source.ready_within(std::chrono::milliseconds(50));
  if (!ready) throw GivenUp();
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
Async<std::shared_ptr<GrpcConnection>> connect_to(std::string host, std::string port, Patience patience);
/// Whether the connection takes another call.
bool is_open(GrpcConnection& connection);

/// A call from its request to its last reply. Dropping it cancels it.
class GrpcCall {
 public:
  /// The bytes of a reply, or the status that ends the call.
  using Item = std::variant<Buffer, GrpcStatus>;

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
