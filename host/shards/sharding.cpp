/*
 * Keeps two server-wide lists, the known shards and the open connections to their nodes, and runs
 * SQL over them. A query picks a shard, looks up its master and takes the cached connection for
 * that pair, or opens one. Connections outlive a statement, and the end of a transaction decides
 * which of them stay.
 */
#include "host/shards/sharding.hpp"

#include <cstdlib>

#include "host/nodes/traversal.hpp"
#include "host/shards/storage_connection.hpp"

using namespace host;

int MyXactFlags;

namespace {

List* shards;       // Shard_node_t, the latest first
List* connections;  // AsyncStmtInfo; they serve one statement after the other

// The rows go into the memory context of the caller, who passes the list's address as `context`.
// `palloc0` leaves the pointer of a NULL column null.
void take_row(void* context, char** source, unsigned columns) {
  List*& rows = *static_cast<List**>(context);
  char** row = static_cast<char**>(palloc0(columns * sizeof(char*)));
  for (unsigned i = 0; i < columns; i++)
    if (source[i]) row[i] = pstrdup(source[i]);
  rows = lappend(rows, row);
}

void drop_connection(AsyncStmtInfo* info) {
  disconnect(info->conn);
  connections = list_delete_ptr(connections, info);
  pfree(info);
}

}  // namespace

Oid GetRandomShard() {
  if (!shards) elog(ERROR, "there are no shards");
  return static_cast<Shard_node_t*>(list_nth(shards, rand() % list_length(shards)))->shard_id;
}

Oid GetShardMasterNodeId(Oid shard) {
  // A shard added twice has two records. The list starts with the latest, so that one is the
  // master.
  for (Shard_node_t* node : each<Shard_node_t>(shards))
    if (node->shard_id == shard) return node->svr_node_id;
  elog(ERROR, "shard %u has no master node", shard);
}

bool FindCachedShardNode(Oid shard, Oid node, Shard_node_t* record) {
  for (Shard_node_t* known : each<Shard_node_t>(shards)) {
    if (known->shard_id != shard || known->svr_node_id != node) continue;
    *record = *known;
    return true;
  }
  return false;
}

AsyncStmtInfo* GetAsyncStmtInfoNode(Oid shard, Oid node_id, bool, bool) {
  for (AsyncStmtInfo* info : each<AsyncStmtInfo>(connections)) {
    if (info->shard_id != shard || info->node_id != node_id) continue;
    if (is_open(info->conn)) return info;
    drop_connection(info);
    // The loop has to end here, as its list has just lost a cell.
    break;
  }
  Shard_node_t node = {};
  if (!FindCachedShardNode(shard, node_id, &node))
    elog(ERROR, "storage node %u of shard %u is not known", node_id, shard);
  st_mysql* connection = connect(node.hostaddr, node.port, node.user_name, node.passwd);
  // The record and the list's cells must outlive the statement that happens to open the
  // connection.
  MemoryContext old_context = MemoryContextSwitchTo(TopMemoryContext);
  AsyncStmtInfo* info = static_cast<AsyncStmtInfo*>(palloc(sizeof(AsyncStmtInfo)));
  *info = {connection, shard, node_id};
  connections = lappend(connections, info);
  MemoryContextSwitchTo(old_context);
  return info;
}

void force_start_transaction(Oid shard, Oid node, bool) {
  start_transaction(GetAsyncStmtInfoNode(shard, node, true, true)->conn);
}

namespace host {

void add_shard(Oid shard, const char* hostaddr, uint16 port, const char* user_name, const char* passwd) {
  MemoryContext old_context = MemoryContextSwitchTo(TopMemoryContext);
  Shard_node_t* node = static_cast<Shard_node_t*>(palloc(sizeof(Shard_node_t)));
  // Records are only ever added, so the count gives a fresh id: the third one gets 3.
  Oid id = static_cast<Oid>(list_length(shards) + 1);
  *node = {pstrdup(user_name), shard, id, port, 0, id, pstrdup(hostaddr), pstrdup(passwd)};
  shards = lcons(node, shards);
  MemoryContextSwitchTo(old_context);
}

List* query_storage_node(Oid shard, const char* sql) {
  Oid real_shard = shard == AnyShard ? GetRandomShard() : shard;
  List* rows = NIL;
  run_sql(GetAsyncStmtInfoNode(real_shard, GetShardMasterNodeId(real_shard), false, true)->conn, sql, take_row, &rows);
  return rows;
}

void finish_storage_transactions(bool commit) {
  for (ListCell *cell = list_head(connections), *next; cell; cell = next) {
    // Read before `drop_connection` can free the cell.
    next = lnext(cell);
    AsyncStmtInfo* info = static_cast<AsyncStmtInfo*>(lfirst(cell));
    // A rollback is a disconnect. After a commit that works, the connection stays for later
    // statements.
    if (!commit || !commit_transaction(info->conn)) drop_connection(info);
  }
}

}  // namespace host
