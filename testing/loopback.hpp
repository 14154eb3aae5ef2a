#pragma once
// Sockets on the loopback interface.

#include <netinet/in.h>

#include <cstdint>

/// Throws a std::system_error with errno unless a system call has gone well.
void check(bool ok, const char* what);

sockaddr_in loopback_address(uint16_t port);

/// A socket that holds a free port.
int bind_to_free_port(uint16_t& port);
/// The same, and it listens.
int listen_on_free_port(uint16_t& port);
