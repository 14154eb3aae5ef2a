/*
 * Starts a PostgreSQL server in a folder of its own and watches it through its log. The
 * constructor fills the folder with library copies and a configuration file, hands a command line
 * to the process keeper, and polls the log until the server is ready or has failed. Reloading
 * appends to that same configuration file, and the destructor searches the log for sanitizer
 * reports once the server has ended.
 */
#include "testing/cluster/server.hpp"

#include <unistd.h>

#include <chrono>
#include <fstream>
#include <iostream>
#include <thread>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// The preloaded libraries of a build with sanitizers come before those that the caller asks for. Our own is the first
/// one, or the runtime would find its own list of suppressions.
static std::string preloaded(const std::string& folder, std::vector<std::string>& environment) {
  std::string libraries = SANITIZER_LIBRARIES;
  // No separator is added here, so a nonempty SANITIZER_LIBRARIES has to begin with one.
  if (!libraries.empty()) libraries = folder + "/preloaded.so" + libraries;
  // The constructor puts the rest of the environment after its own LD_PRELOAD, and `env` lets the
  // last assignment win. So these entries must leave the list and be joined to the one value.
  std::erase_if(environment, [&](const std::string& variable) {
    const std::string name = "LD_PRELOAD=";
    if (!variable.starts_with(name)) return false;
    libraries += ":" + variable.substr(name.size());
    return true;
  });
  return libraries;
}

Server::Server(const Options& options) {
  const std::string folder = process_.folder();
  // Copies, because the server runs as a user who may not read ours, and a file that is loaded must not change.
  std::filesystem::copy(SHARDS, folder + "/shards.so");
  std::filesystem::copy(STEERING, folder + "/steering.so");
  std::filesystem::copy(SCARCE_MEMORY, folder + "/scarce_memory.so");
  std::filesystem::copy(PRELOADED, folder + "/preloaded.so");
  std::filesystem::copy(options.module.empty() ? MODULE : options.module, folder + "/module.so");
  // The temporary stream closes at the end of this statement, so the file is complete before the
  // server starts.
  std::ofstream(folder + "/postgresql.conf")
      << "listen_addresses = ''\n"
      << "unix_socket_directories = '" << folder << "'\n"
      << "dynamic_library_path = '" << folder << ":$libdir'\n"
      << "shared_preload_libraries = 'shards, " << (options.steering ? "steering, " : "") << "module'\n"
      << "fsync = off\n"
      << "jit = off\n"  // as it was by default in PostgreSQL 11
      << options.settings;

  std::vector<std::string> command, environment = options.environment;
  if (options.scarce_memory) environment.push_back("LD_PRELOAD=" + folder + "/scarce_memory.so");
  bool root = geteuid() == 0;  // PostgreSQL refuses root
  // The keeper puts the command right after `setpriv --pdeathsig`, so these are options of setpriv
  // and must precede `env`.
  if (root) command = {"--reuid=nobody", "--regid=nogroup", "--clear-groups"};
  command.insert(command.end(), {"env", "LD_PRELOAD=" + preloaded(folder, environment),
                                 "ASAN_OPTIONS=detect_leaks=0:intercept_tls_get_addr=0:verify_asan_link_order=0",
                                 "TSAN_OPTIONS=report_signal_unsafe=0"});
  command.insert(command.end(), environment.begin(), environment.end());
  command.insert(command.end(), {SERVER_PROGRAMS "/postgres", "-D", folder + "/data", "-c",
                                 "config_file=" + folder + "/postgresql.conf"});
  process_.start(
      {.empty_data = EMPTY_SERVER, .owner = root ? "nobody:nogroup" : "", .command = command, .end = "QUIT"});
  auto has_said = [this](const char* text) { return log().find(text) != std::string::npos; };
  // If this throws, ~Server doesn't run, but process_ is destroyed all the same: it ends the
  // server and removes the folder. Hence the exception carries the log.
  for (auto end = Clock::now() + 60s; !has_said("ready to accept connections"); std::this_thread::sleep_for(5ms))
    if (has_said("FATAL") || has_said("database system is shut down") || Clock::now() > end)
      throw std::runtime_error("the server hasn't started:\n" + log());
}

Server::~Server() {
  // The keeper waits for the server to end before it answers, so the log read next is complete.
  // The folder lasts until process_ is destroyed.
  process_.end();
  std::string log = process_.log();
  if (log.find("Sanitizer") == log.npos && log.find("runtime error") == log.npos) return;
  std::cerr << log << std::endl;
  std::abort();
}

void Server::reload(Session& session, const std::string& settings) {
  // The old time must be read before the signal, or the loop could take the new one for it and
  // wait forever.
  const std::string time = "SELECT pg_conf_load_time()", before = session.value(time);
  std::ofstream(folder() + "/postgresql.conf", std::ios::app) << settings;
  process_.signal("HUP");
  while (session.value(time) == before) std::this_thread::sleep_for(5ms);
}
