#pragma once

#include <optional>

#include "testing/child_process.hpp"
#include "testing/storage_node.hpp"

/// The stand-in executor (executor/) beside a storage node, and the relay through which the node tells its port. Both
/// are programs of their own; who uses this class depends on the CMake target `remote_executor`.
///
/// The executor reads a table from the node at its first use, and doesn't see later changes before it is restarted.
/// It drops a task that no heartbeat has named for five seconds.
class RemoteExecutor {
 public:
  /// Returns when the executor takes calls.
  explicit RemoteExecutor(const StorageNode& node);
  ~RemoteExecutor() { kill(); }

  /// "http://127.0.0.1:PORT"
  std::string url() const;
  /// Here the node answers as it does on its own port, and also knows `@@vortanex_daemon_port`: the port to give to
  /// the server's catalogue. The relay goes on whatever happens to the executor.
  uint16_t relay_port() const { return relay_port_.number(); }

  /// It ends in the middle of its calls, and afterwards its port refuses connections. If it has crashed, or a sanitizer
  /// has reported something in it, this process is aborted.
  void kill();
  /// A new process on the same port, without the tasks and tables of the old one, which is killed if it still runs.
  void restart();
  /// It keeps its connections and accepts new ones, but answers nothing.
  void freeze() { executor_.value().freeze(); }
  void thaw() { executor_.value().thaw(); }

  /// Has it read "schema.table" and sort its indexes now, so that no query has to wait for that.
  void read_table(const std::string& name) { executor_.value().ask(name); }

  /// How many tasks it holds. A frozen one answers when it is thawed.
  size_t tasks() const { return std::stoul(executor_.value().ask("")); }

 private:
  std::string node_url_;
  ReservedPort port_, relay_port_;
  std::optional<ChildProcess> executor_, relay_;
};
