#include "cshim/execution/shard.h"

#include "cshim/variables.h"

// The client library's header declares lists of its own.
extern "C" unsigned long mysql_thread_id(struct st_mysql* connection);

/// Names and passwords may hold what ends them in a URL.
static char* percent_encoded(const char* text) {
  StringInfoData encoded;
  initStringInfo(&encoded);
  for (const char* c = text; *c; c++) {
    bool plain = (*c >= '0' && *c <= '9') || (*c >= 'A' && *c <= 'Z') || (*c >= 'a' && *c <= 'z') || strchr("-._~", *c);
    appendStringInfo(&encoded, plain ? "%c" : "%%%02X", static_cast<uint8>(*c));
  }
  return encoded.data;
}

ShardNode resolve_shard(Oid shard) {
  if (shard == AnyShard) shard = GetRandomShard();
  Oid node = GetShardMasterNodeId(shard);
  Shard_node_t record = {};
  if (!FindCachedShardNode(shard, node, &record)) elog(ERROR, "storage node %u of shard %u is not known", node, shard);
  return {shard, node,
          psprintf("mysql://%s:%s@%s:%d//", percent_encoded(record.user_name), percent_encoded(record.passwd),
                   record.hostaddr, record.port),
          pstrdup(record.hostaddr)};
}

uint32 get_mysql_snapshot_donor_thread(Oid shard, Oid node) {
  if (!enable_snapshot_donor) return 0;
  constexpr int holds_back_transactions = 0x20;  // the flag that must be off for one to start on a storage node
  MyXactFlags &= ~holds_back_transactions;
  force_start_transaction(shard, node, true);
  return static_cast<uint32>(mysql_thread_id(GetAsyncStmtInfoNode(shard, node, true, true)->conn));
}
