#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace engine {

/// Where a storage node is and who we are to it: "mysql://user:password@host:port//". Characters that mean something
/// in a URL are written "%40" in user and password. What follows the port would name a default database; we need none.
struct StorageUrl {
  std::string user, password, host;
  uint16_t port = 0;

  /// No error text holds a part of the URL, which may be the password.
  explicit StorageUrl(std::string_view url);
};

}  // namespace engine
