#include "testing/storage_node.hpp"

#include <fcntl.h>
#include <mysql.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>
#include <stdexcept>

#include "testing/loopback.hpp"

namespace {

// A shell keeps the server. It waits for the end of its input, which comes when we let go of the pipe or die, and then
// clears everything away. Should the shell itself be killed, the kernel ends the server.
// The server takes over a socket that already listens: no other process can snatch the port, and who connects early
// waits instead of failing.
constexpr char keeper_script[] = R"sh(
  folder=$1
  cp -r "$2" "$folder/data"
  sh -c 'LISTEN_PID=$$ LISTEN_FDS=1 exec setpriv --pdeathsig KILL mariadbd "$@"' server --no-defaults \
    --user="$(id -un)" --datadir="$folder/data" --socket="$folder/socket" --init-file="$folder/init.sql" \
    --skip-name-resolve --max-connections=1000 --character-set-server=utf8mb4 --innodb-use-native-aio=0 \
    --innodb-log-file-size=4M --innodb-flush-log-at-trx-commit=0 --innodb-doublewrite=0 &
  exec 3>&-
  read -r end
  kill -KILL $!
  wait
  rm -rf "$folder"
)sh";

}  // namespace

StorageNode::StorageNode() {
  folder_ = std::filesystem::temp_directory_path() / "storage-node-XXXXXX";
  check(mkdtemp(folder_.data()), "mkdtemp");
  std::ofstream(folder_ + "/init.sql") << "CREATE USER '" << user << "'@'%' IDENTIFIED BY '" << password << "';\n"
                                       << "GRANT ALL ON *.* TO '" << user << "'@'%';\n";

  int listener = listen_on_free_port(port_), pipe_ends[2];
  check(pipe2(pipe_ends, O_CLOEXEC) == 0, "pipe");
  lifeline_ = pipe_ends[1];

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, pipe_ends[0], 0);
  posix_spawn_file_actions_addopen(&actions, 1, (folder_ + "/log").c_str(), O_CREAT | O_WRONLY | O_APPEND, 0600);
  posix_spawn_file_actions_adddup2(&actions, 1, 2);
  posix_spawn_file_actions_adddup2(&actions, listener, 3);
  // In a process group of its own, the keeper outlives a Ctrl-C that ends us.
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
  const char* arguments[] = {"sh", "-c", keeper_script, "storage-node", folder_.c_str(), EMPTY_STORAGE_NODE, nullptr};
  errno = posix_spawn(&keeper_, "/bin/sh", &actions, &attributes, const_cast<char**>(arguments), environ);
  check(errno == 0, "posix_spawn");
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&actions);
  close(pipe_ends[0]);
  close(listener);
}

StorageNode::~StorageNode() {
  close(lifeline_);
  waitpid(keeper_, nullptr, 0);
}

void StorageNode::run(const std::string& statements) const {
  std::unique_ptr<MYSQL, decltype(&mysql_close)> connection(mysql_init(nullptr), mysql_close);
  MYSQL* client = connection.get();
  auto check = [&](bool ok) {
    if (!ok) throw std::runtime_error(mysql_error(client));
  };
  mysql_options(client, MYSQL_SET_CHARSET_NAME, "utf8mb4");
  if (!mysql_real_connect(client, host.c_str(), user.c_str(), password.c_str(), nullptr, port_, nullptr,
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
