#pragma once
// Sockets on the loopback interface.

#include <netinet/in.h>

#include <cstdint>

/// Throws a std::system_error with errno unless a system call has gone well.
void check(bool ok, const char* what);

sockaddr_in loopback_address(uint16_t port);

/// A free port. Nobody else gets it as long as this lives, also while the server on it is down.
class ReservedPort {
 public:
  ReservedPort();
  ~ReservedPort();
  ReservedPort(const ReservedPort&) = delete;

  uint16_t number() const { return number_; }
  /// A new socket that listens on it. A server can also make its own, with SO_REUSEPORT.
  int listen() const;

 private:
  int holder_;
  uint16_t number_;
};
