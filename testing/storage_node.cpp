#include "testing/storage_node.hpp"

#include <mysql.h>
#include <pwd.h>
#include <unistd.h>

#include <fstream>
#include <memory>
#include <stdexcept>

static std::string user_name() { return getpwuid(geteuid())->pw_name; }

StorageNode::StorageNode() {
  std::ofstream(process_.folder() + "/init.sql")
      << "CREATE OR REPLACE USER '" << user << "'@'%' IDENTIFIED BY '" << password << "';\n"
      << "GRANT ALL ON *.* TO '" << user << "'@'%';\n";
  restart();
}

void StorageNode::restart() {
  // The server takes over a socket that already listens: who connects early waits instead of failing.
  const std::string& folder = process_.folder();
  int listener = port_.listen();
  process_.start(
      {.empty_data = EMPTY_STORAGE_NODE,
       .owner = {},
       .command = {"sh", "-c", "LISTEN_PID=$$ LISTEN_FDS=1 exec mariadbd \"$@\"", "server", "--no-defaults",
                   "--user=" + user_name(), "--datadir=" + folder + "/data", "--socket=" + folder + "/socket",
                   "--init-file=" + folder + "/init.sql", "--skip-name-resolve", "--character-set-server=utf8mb4",
                   // A parameter may be a list of a million values.
                   "--max-allowed-packet=1G",
                   // Or it would replace what it can't hold, silently, from a table's second row on.
                   "--sql-mode=STRICT_ALL_TABLES",
                   // Nobody else lives there, so whoever reads or writes a TIMESTAMP must name a time zone.
                   "--default-time-zone=+05:45", "--innodb-use-native-aio=0", "--innodb-log-file-size=4M",
                   "--innodb-flush-log-at-trx-commit=2", "--innodb-doublewrite=0",
                   // A server that starts deletes all temporary tables there, those of others too.
                   "--tmpdir=" + folder,
                   // Else it puts "5.5.5-" before it, and the client library crashes if it has no memory for the rest.
                   "--version=10.11.0-MariaDB"},
       .end = "KILL"},
      listener);
  close(listener);
}

void StorageNode::run(const std::string& statements) const {
  std::unique_ptr<MYSQL, decltype(&mysql_close)> connection(mysql_init(nullptr), mysql_close);
  MYSQL* client = connection.get();
  auto check = [&](bool ok) {
    if (!ok) throw std::runtime_error(mysql_error(client));
  };
  mysql_options(client, MYSQL_SET_CHARSET_NAME, "utf8mb4");
  mysql_options(client, MYSQL_INIT_COMMAND, "SET time_zone = '+00:00'");
  if (!mysql_real_connect(client, host.c_str(), user.c_str(), password.c_str(), nullptr, port(), nullptr,
                          CLIENT_MULTI_STATEMENTS)) {
    throw std::runtime_error(mysql_error(client) + std::string(". The server says:\n") + process_.log());
  }
  check(mysql_real_query(client, statements.data(), statements.size()) == 0);
  for (int next = 0; next == 0;) {
    if (MYSQL_RES* rows = mysql_store_result(client)) mysql_free_result(rows);
    next = mysql_next_result(client);
    check(next <= 0);
  }
}

std::string StorageNode::url_at(uint16_t port) const {
  return "mysql://engine:p%40ss%3Aw%2Frd%25%3F@" + host + ":" + std::to_string(port) + "//";
}
