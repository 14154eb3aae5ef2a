#pragma once
// The whole system on this machine: the server with the module, and two shards.
//
//   Cluster cluster;
//   cluster.session.run("CREATE TABLE few (id int PRIMARY KEY); INSERT INTO few VALUES (7)");
//   cluster.place("few", {1});
//   cluster.session.run("SELECT count(*) FROM few");

#include "testing/cluster/server.hpp"
#include "testing/remote_executor.hpp"

class Cluster {
 public:
  /// The shard of a table that all shards have.
  static constexpr unsigned everywhere = 2147483647;

  struct Shard {
    StorageNode node;
    RemoteExecutor executor{node};
  };

  explicit Cluster(Server::Options options = {});

  Shard& shard(unsigned number) { return shards_[number - 1]; }

  /// Copies the rows of a table to a shard, from where the server reads them then; or those of its partitions, in the
  /// order of their making, to these shards in turn. Afterwards nobody can change them. The executors have read them
  /// when this returns.
  void place(const std::string& table, const std::vector<unsigned>& shards);

 private:
  struct Piece;
  void copy(Session& from, const Piece& piece, unsigned shard);

  Shard shards_[2];

 public:
  Server server;
  Session session;
};
