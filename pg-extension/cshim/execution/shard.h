#pragma once
// Where the rows of a sharded table are.

#include "host/host.h"

struct ShardNode {
  Oid shard, node;
  char* url;  // of the shard's master; it holds the password
  char* host;
};

/// Any shard will do where the table is on all of them.
ShardNode resolve_shard(Oid shard);

/// The thread of a transaction on the storage node whose view of the data other connections may share; 0 without.
uint32 get_mysql_snapshot_donor_thread(Oid shard, Oid node);
