#pragma once

#include <netdb.h>

#include <memory>
#include <string>

#include "async/channel.hpp"

namespace engine {

/// What getaddrinfo(3) says of a host and a port for TCP.
struct NameLookup {
  int failure;  // for gai_strerror(3), or 0
  std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> addresses;

  NameLookup(const std::string& host, const std::string& port, int flags);
};

/// Silent name servers take half a minute, and nothing can end that. So a name has a thread of its own: lookups that
/// everybody has given up would soon hold all threads of the pool.
Receiver<NameLookup> look_up(const std::string& host, const std::string& port);

}  // namespace engine
