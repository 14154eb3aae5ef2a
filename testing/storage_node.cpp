#include "testing/storage_node.hpp"

#include <mysql.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>
#include <stdexcept>

namespace {

// A shell keeps the server, and sends it the signals that we name. When its input ends we are gone, and it clears
// everything away. Should the shell itself be killed, the kernel ends the server.
// The server takes over a socket that already listens: who connects early waits instead of failing.
// It has a tmpdir of its own, because a server that starts deletes all temporary tables there, those of others too.
// Nobody else lives in its time zone, so whoever reads or writes a TIMESTAMP must name one.
constexpr char keeper_script[] = R"sh(
  folder=$1
  exec 2>>"$folder/log"
  trap '' HUP PIPE
  [ -d "$folder/data" ] || cp -r "$2" "$folder/data"
  sh -c 'LISTEN_PID=$$ LISTEN_FDS=1 exec setpriv --pdeathsig KILL mariadbd "$@"' server --no-defaults \
    --user="$(id -un)" --datadir="$folder/data" --socket="$folder/socket" --init-file="$folder/init.sql" \
    --skip-name-resolve --character-set-server=utf8mb4 --default-time-zone=+05:45 --innodb-use-native-aio=0 \
    --innodb-log-file-size=4M --innodb-flush-log-at-trx-commit=2 --innodb-doublewrite=0 --tmpdir="$folder" >&2 &
  server=$!
  exec 3>&-
  signal() {
    [ -z "$server" ] || kill -"$1" $server
    [ "$1" != KILL ] || { wait; server=; }
  }
  while read -r name; do signal "$name"; echo; done
  signal KILL
  rm -rf "$folder"
)sh";

}  // namespace

StorageNode::StorageNode() {
  folder_ = std::filesystem::temp_directory_path() / "storage-node-XXXXXX";
  check(mkdtemp(folder_.data()), "mkdtemp");
  std::ofstream(folder_ + "/init.sql") << "CREATE OR REPLACE USER '" << user << "'@'%' IDENTIFIED BY '" << password
                                       << "';\n"
                                       << "GRANT ALL ON *.* TO '" << user << "'@'%';\n";
  restart();
}

StorageNode::~StorageNode() {
  kill();
  std::filesystem::remove_all(folder_);
}

void StorageNode::restart() {
  if (keeper_) kill();
  int listener = port_.listen();
  keeper_.emplace(std::vector<std::string>{"/bin/sh", "-c", keeper_script, "storage-node", folder_, EMPTY_STORAGE_NODE},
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
    std::stringstream log;
    log << mysql_error(client) << ". The server says:\n" << std::ifstream(folder_ + "/log").rdbuf();
    throw std::runtime_error(log.str());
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
