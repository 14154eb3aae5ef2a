#include "testing/remote_executor.hpp"

#include <unistd.h>

#include "testing/loopback.hpp"

RemoteExecutor::RemoteExecutor(const StorageNode& node)
    : node_url_(node.url()), port_holder_(bind_to_free_port(port_)) {
  int yes = 1;  // the executor may listen on the port all the same
  check(setsockopt(port_holder_, SOL_SOCKET, SO_REUSEPORT, &yes, sizeof yes) == 0, "setsockopt");

  int listener = listen_on_free_port(relay_port_);
  relay_.emplace(std::vector<std::string>{RELAY_PROGRAM, std::to_string(node.port()), std::to_string(port_)}, listener);
  close(listener);
  restart();
}

RemoteExecutor::~RemoteExecutor() { close(port_holder_); }

std::string RemoteExecutor::url() const { return "http://127.0.0.1:" + std::to_string(port_); }

void RemoteExecutor::restart() {
  executor_.emplace(std::vector<std::string>{EXECUTOR_PROGRAM, std::to_string(port_)});
  executor_->ask(node_url_);
}
