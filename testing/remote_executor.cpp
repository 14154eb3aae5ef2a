#include "testing/remote_executor.hpp"

#include <unistd.h>

RemoteExecutor::RemoteExecutor(const StorageNode& node) : node_url_(node.url()) {
  int listener = relay_port_.listen();
  relay_.emplace(std::vector<std::string>{RELAY_PROGRAM, std::to_string(node.port()), std::to_string(port_.number())},
                 listener);
  close(listener);
  restart();
}

std::string RemoteExecutor::url() const { return "http://127.0.0.1:" + std::to_string(port_.number()); }

void RemoteExecutor::kill() {
  if (executor_) executor_->finish();
  executor_.reset();
}

void RemoteExecutor::restart() {
  kill();
  executor_.emplace(std::vector<std::string>{EXECUTOR_PROGRAM, std::to_string(port_.number())});
  executor_->ask(node_url_);
}
