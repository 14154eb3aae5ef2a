#pragma once

#include "async/condvar.hpp"

namespace engine {

/// Notices when a socket becomes ready for one of the `events` of poll(2). One at a time may watch a socket.
class SocketWatch {
 public:
  SocketWatch(int socket, short events);
  ~SocketWatch();
  SocketWatch(const SocketWatch&) = delete;

  /// Waits until the socket has become ready once more since the last wait. The first wait also counts what it was
  /// ready for from the start.
  Async<void> changed();
  /// The same, but not for longer than `time` or until `give_up` signals. False if nothing has changed by then.
  Async<bool> ready_within(std::chrono::nanoseconds time, std::stop_token give_up = {});

 private:
  friend class SocketEvents;
  int socket_;
  uint64_t number_;
  Condvar woken_;
  bool changed_ = false;
};

/// Has the system end a connection whose machine has given no sign of life for a minute. One that is gone sends
/// nothing.
void notice_silence(int socket);

/// Waits until a socket is ready for one of the events, but not longer than `time`. False if it isn't by then.
Async<bool> socket_ready(int socket, short events, std::chrono::nanoseconds time);

}  // namespace engine
