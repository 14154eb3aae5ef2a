#pragma once
// What a sharded server has beyond PostgreSQL: tables whose rows are on storage nodes, and its own scan of these by
// SQL. Included by host.h.

/// The storage node that holds a copy of a shard.
struct Shard_node_t {
  const char* user_name;
  Oid shard_id;
  Oid svr_node_id;
  uint16 port;
  int16 ro_weight;
  Oid id;
  const char* hostaddr;
  const char* passwd;
};

/// The `relshardid` of a table that every shard has. A table of the server's own has 0.
inline constexpr Oid AnyShard = 2147483647;

Oid GetRandomShard();
Oid GetShardMasterNodeId(Oid shard);
/// False when the node isn't known; the record is untouched then.
bool FindCachedShardNode(Oid shard, Oid node, Shard_node_t* record);

/// The session's connection to a storage node. A transaction there ends with the session's.
struct AsyncStmtInfo {
  struct st_mysql* conn;
};
void force_start_transaction(Oid shard, Oid node, bool is_write);
AsyncStmtInfo* GetAsyncStmtInfoNode(Oid shard, Oid node, bool will_write, bool request_connection);

/// What every motion costs, however few rows it moves.
extern double net_motion_penalty;

/// SQL for the storage node of a table. PostgreSQL plans it as a `CustomPath` and insists on that tag. Extensions tell
/// it from their own paths by another, which no path of PostgreSQL has: `nodeTag` and `IsA` give it that.
#define T_RemotePath T_TIDBitmap
struct RemotePath : CustomPath {
  static constexpr uint32 flag = 1u << 31;  // one of the path's flags
  Node* limitOffset;
  bool isjoin;
};
inline NodeTag tag_of(const void* node) {
  NodeTag tag = nodeTag(node);
  return tag == T_CustomPath && static_cast<const CustomPath*>(node)->flags & RemotePath::flag ? T_RemotePath : tag;
}
#undef nodeTag
#define nodeTag(node) tag_of(node)
#define T_RemotePlan T_CustomScan
struct RemotePlan : CustomScan {
  List* scan_list;     // the expressions whose values the SQL returns, in order
  char* prepared_sql;  // with a "?" for each parameter
  List* params;
  List* param_locations;  // byte positions of the markers
};

/// `schema`.`table`.`column`, as far as they are given.
char* make_qualified_name(Oid schema, const char* relation, const char* column);

/// The collation's name on storage nodes. The order by bytes, which may be the database's default, has another there.
const char* collation_on_nodes(Oid collation);
#define get_collation_name collation_on_nodes
