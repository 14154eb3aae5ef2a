#include "testing/database_process.hpp"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "testing/loopback.hpp"

// A shell keeps the server, and sends it the signals that we name. When its input ends we are gone, and it clears
// everything away. Should the shell itself be killed, the kernel ends the server.
static constexpr char keeper_script[] = R"sh(
  folder=$1 empty_data=$2 owner=$3 end=$4
  shift 4
  exec 2>>"$folder/log"
  trap '' HUP PIPE
  [ -d "$folder/data" ] || cp -r "$empty_data" "$folder/data"
  [ -z "$owner" ] || chown -R "$owner" "$folder"
  setpriv --pdeathsig "$end" "$@" >&2 &
  server=$!
  exec 3>&-
  signal() {
    [ -z "$server" ] || kill -"$1" $server
    # Its threads stop one by one.
    [ "$1" != STOP ] || while grep -q '^State:.[^T]' /proc/$server/task/*/status; do sleep 0.01; done
    [ "$1" != "$end" ] || { wait; server=; }
  }
  while read -r name; do signal "$name"; echo; done
  # A background process ignores QUIT until it has a handler of its own.
  while [ -n "$server" ] && kill -"$end" $server; do sleep 0.1; done
  rm -rf "$folder"
)sh";

DatabaseProcess::DatabaseProcess(const std::string& name)
    : folder_(std::filesystem::temp_directory_path() / (name + "-XXXXXX")) {
  check(mkdtemp(folder_.data()), "mkdtemp");
}

DatabaseProcess::~DatabaseProcess() {
  if (keeper_) end();
  std::filesystem::remove_all(folder_);
}

std::string DatabaseProcess::log() const {
  std::stringstream text;
  text << std::ifstream(folder_ + "/log").rdbuf();
  return text.str();
}

void DatabaseProcess::start(const Program& program, int passed) {
  if (keeper_) end();
  end_ = program.end;
  std::vector<std::string> arguments = {"/bin/sh",          "-c",          keeper_script, "keeper", folder_,
                                        program.empty_data, program.owner, program.end};
  arguments.insert(arguments.end(), program.command.begin(), program.command.end());
  keeper_.emplace(arguments, passed);
}
