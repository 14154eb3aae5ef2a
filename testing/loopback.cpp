#include "testing/loopback.hpp"

#include <sys/socket.h>

#include <system_error>

void check(bool ok, const char* what) {
  if (!ok) throw std::system_error(errno, std::generic_category(), what);
}

sockaddr_in loopback_address(uint16_t port) {
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
}

int bind_to_free_port(uint16_t& port) {
  int holder = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address = loopback_address(0);
  socklen_t size = sizeof address;
  auto* any_address = reinterpret_cast<sockaddr*>(&address);
  check(bind(holder, any_address, size) == 0, "bind");
  check(getsockname(holder, any_address, &size) == 0, "getsockname");
  port = ntohs(address.sin_port);
  return holder;
}

int listen_on_free_port(uint16_t& port) {
  int listener = bind_to_free_port(port);
  check(listen(listener, 1000) == 0, "listen");
  return listener;
}
