#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>

/// A real storage node for a test or a demonstration: a server of its own on a free loopback port, with its data in a
/// temporary folder. It is gone with this object, or with the process, however that ends.
class StorageNode {
 public:
  /// Doesn't wait for the server to be ready: whoever connects too early does.
  StorageNode();
  ~StorageNode();
  StorageNode(const StorageNode&) = delete;

  /// Runs SQL statements with semicolons between them. Throws a std::runtime_error with the server's message.
  void run(const std::string& statements) const;

  const std::string host = "127.0.0.1";
  const std::string user = "engine";
  const std::string password = "p@ss:w/rd%?";  // all that a URL may trip over
  /// "mysql://engine:PASSWORD@127.0.0.1:PORT//"
  std::string url() const { return url_at(port_); }
  /// The same for who reaches the node through another port.
  std::string url_at(uint16_t port) const;
  uint16_t port() const { return port_; }

 private:
  std::string folder_;
  uint16_t port_ = 0;
  int lifeline_ = -1;  // the keeper stops the server when this pipe closes
  pid_t keeper_ = -1;
};
