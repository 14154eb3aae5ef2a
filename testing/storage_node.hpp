#pragma once

#include <cstdint>
#include <string>

#include "testing/database_process.hpp"
#include "testing/loopback.hpp"

/// A real storage node on a free loopback port.
class StorageNode {
 public:
  /// Doesn't wait for the server to be ready: whoever connects too early does.
  StorageNode();

  /// Runs SQL statements with semicolons between them. Throws a std::runtime_error with the server's message.
  void run(const std::string& statements) const;

  const std::string host = "127.0.0.1";
  const std::string user = "engine";
  const std::string password = "p@ss:w/rd%?";  // all that a URL may trip over
  /// "mysql://engine:PASSWORD@127.0.0.1:PORT//"
  std::string url() const { return url_at(port()); }
  /// The same for who reaches the node through another port.
  std::string url_at(uint16_t port) const;
  uint16_t port() const { return port_.number(); }

  /// Afterwards its port refuses connections.
  void kill() { process_.end(); }
  /// A new server with the same port and data. The old one is killed if it still runs.
  void restart();
  /// It keeps its connections and accepts new ones, but answers nothing.
  void freeze() { process_.signal("STOP"); }
  void thaw() { process_.signal("CONT"); }

 private:
  DatabaseProcess process_{"storage-node"};
  ReservedPort port_;
};
