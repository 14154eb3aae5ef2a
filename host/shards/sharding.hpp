#pragma once
// Shards, the storage nodes that hold them, and the server's own connections to these.

#include "host/catalog.h"

namespace host {

/// The shard's master, until another one is added for it.
void add_shard(Oid shard, const char* hostaddr, uint16 port, const char* user_name, const char* passwd);

/// The whole answer to a query, as texts; null for NULL. One `char**` for each row.
List* query_storage_node(Oid shard, const char* sql);

/// Ends the server's transactions on storage nodes.
void finish_storage_transactions(bool commit);

}  // namespace host
