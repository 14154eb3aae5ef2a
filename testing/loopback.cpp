#include "testing/loopback.hpp"

#include <sys/socket.h>
#include <unistd.h>

#include <system_error>

void check(bool ok, const char* what) {
  if (!ok) throw std::system_error(errno, std::generic_category(), what);
}

sockaddr_in loopback_address(uint16_t port) {
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
}

static void share_port(int socket) {
  int yes = 1;
  check(setsockopt(socket, SOL_SOCKET, SO_REUSEPORT, &yes, sizeof yes) == 0, "setsockopt");
}

ReservedPort::ReservedPort() : holder_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address = loopback_address(0);
  socklen_t size = sizeof address;
  auto* any_address = reinterpret_cast<sockaddr*>(&address);
  check(bind(holder_, any_address, size) == 0, "bind");
  check(getsockname(holder_, any_address, &size) == 0, "getsockname");
  number_ = ntohs(address.sin_port);
  share_port(holder_);  // not before: the system might hand out a port that another process shares
}

ReservedPort::~ReservedPort() { close(holder_); }

int ReservedPort::listen() const {
  int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  share_port(listener);
  sockaddr_in address = loopback_address(number_);
  check(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "bind");
  check(::listen(listener, SOMAXCONN) == 0, "listen");
  return listener;
}
