#pragma once
// The whole system on this machine: the server with the module, and two shards.
//
//   Cluster cluster;
//   cluster.create_table({.name = "shop.few", .columns = {{"id", "int4"}}, .shard = 1, .contents = {{"7"}}});
//   cluster.server.run("SELECT count(*) FROM few");

#include <filesystem>

#include "host/server.hpp"
#include "testing/remote_executor.hpp"

/// Everything that it starts is gone with it, or with the process. The server is there once in a process, and so is
/// this.
class Cluster {
 public:
  /// The shard of a table that all shards have.
  static constexpr unsigned everywhere = 2147483647;

  struct Shard {
    StorageNode node;
    RemoteExecutor executor{node};
  };

  Cluster();

  host::Server server;
  Shard& shard(unsigned number) { return shards_[number - 1]; }

  /// Makes the table, or its partitions, on the storage nodes and in the catalogue. Its `contents` go where they
  /// belong.
  void create_table(host::TableDefinition table);
  /// A large table with the rows of a SELECT that the nodes run, which has the table's column names. `{numbers}` in it
  /// stands for a table with the column `seq` from 1 to the table's `rows`. Only the server knows where rows go by
  /// hash. The executors have read the table when this returns.
  void create_table(const host::TableDefinition& table, std::string select);
  /// The same with rows from files, with tabs between the values. Each is named "schema.table" after the table or the
  /// partition that it fills.
  void load_table(const host::TableDefinition& table, const std::filesystem::path& folder);

 private:
  using FillingStatement = std::function<std::string(const std::string& piece, const std::string& condition)>;

  void run_on(unsigned shard, const std::string& statements);
  void fill(const host::TableDefinition& table, const FillingStatement& statement);

  Shard shards_[2];
};
