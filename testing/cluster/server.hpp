#pragma once

#include <filesystem>

#include "testing/cluster/session.hpp"
#include "testing/database_process.hpp"

/// PostgreSQL with the library that makes it a sharded server, and the module. It takes connections on a Unix socket,
/// from every user of this machine who can reach its folder.
class Server {
 public:
  struct Options {
    std::string settings = {};                  // lines of postgresql.conf; the last one for a name counts
    std::vector<std::string> environment = {};  // "NAME=VALUE"
    bool steering = false;                      // with the settings of steering.cpp
    bool scarce_memory = false;                 // with the function of scarce_memory.cpp
    std::string module = {};                    // the path of a library in the module's place
  };
  /// Returns when it takes connections. Throws a std::runtime_error with its log if it can't start.
  explicit Server(const Options& options);
  /// Aborts this process if a sanitizer has reported something in the server: no test may pass then.
  ~Server();

  /// For libpq and psql.
  std::string address() const { return "host=" + process_.folder() + " user=postgres dbname=postgres"; }
  /// Writable for the server, and gone with it.
  const std::string& folder() const { return process_.folder(); }
  std::string log() const { return process_.log(); }

  /// Adds lines to the server's settings, and returns when the session has read them.
  void reload(Session& session, const std::string& settings);

 private:
  DatabaseProcess process_{"server"};
};
