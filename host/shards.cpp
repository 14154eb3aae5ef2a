// Which storage node has the rows of a shard, and the server's own transactions there.

#include <new>

#include "host/host.h"
#include "host/storage_connection.h"

double net_motion_penalty;

namespace {

/// "SHARD HOST PORT USER PASSWORD, ..."; each shard has one node, which goes by the same number.
char* shard_nodes;

/// Calls `found(record)` for each node until that is true.
template <class Found>
bool find_node(Found found) {
  constexpr int most = 256;
  static char host[most], user[most], password[most];
  Shard_node_t node = {.user_name = user, .hostaddr = host, .passwd = password};
  for (const char* entry = shard_nodes; entry && *entry; entry += *entry == ',') {
    if (sscanf(entry, "%u %255s %hu %255s %255[^ ,]", &node.shard_id, host, &node.port, user, password) != 5)
      elog(ERROR, "shards.nodes has an entry that isn't SHARD HOST PORT USER PASSWORD");
    node.id = node.svr_node_id = node.shard_id;
    if (found(node)) return true;
    entry += strcspn(entry, ",");
  }
  return false;
}

struct Connection : AsyncStmtInfo {
  Oid shard;
  Connection* next;
};
/// One for each shard that the session has used. It serves one statement after the other.
Connection* connections;

void drop(Connection** link) {
  Connection* connection = *link;
  *link = connection->next;
  disconnect(connection->conn);
  delete connection;
}

/// Ends the transactions on the nodes with the session's. One that can't be committed has only read.
void end_transactions(XactEvent event, void*) {
  if (event != XACT_EVENT_COMMIT && event != XACT_EVENT_PREPARE && event != XACT_EVENT_ABORT) return;
  for (Connection** link = &connections; *link;) {
    if (event != XACT_EVENT_ABORT && commit_transaction((*link)->conn))
      link = &(*link)->next;
    else
      drop(link);
  }
}

}  // namespace

Oid GetRandomShard() {
  Oid chosen = InvalidOid;
  int seen = 0;
  find_node([&](const Shard_node_t& node) {
    if (rand() % ++seen == 0) chosen = node.shard_id;  // so each is as likely as the others
    return false;
  });
  if (seen == 0) elog(ERROR, "there are no shards");
  return chosen;
}

Oid GetShardMasterNodeId(Oid shard) { return shard; }

bool FindCachedShardNode(Oid shard, Oid node, Shard_node_t* record) {
  return find_node([&](const Shard_node_t& known) {
    if (known.shard_id != shard || known.id != node) return false;
    *record = known;
    for (const char** text : {&record->user_name, &record->hostaddr, &record->passwd}) *text = pstrdup(*text);
    return true;
  });
}

AsyncStmtInfo* GetAsyncStmtInfoNode(Oid shard, Oid node_id, bool, bool) {
  for (Connection** link = &connections; *link; link = &(*link)->next) {
    if ((*link)->shard != shard) continue;
    if (is_open((*link)->conn)) return *link;
    // A new one would see other rows.
    if (IsolationUsesXactSnapshot() && in_transaction((*link)->conn))
      elog(ERROR, "the snapshot of this transaction on storage node %u is lost", node_id);
    drop(link);
    break;
  }
  Shard_node_t node = {};
  if (!FindCachedShardNode(shard, node_id, &node))
    elog(ERROR, "storage node %u of shard %u is not known", node_id, shard);
  st_mysql* connection = connect_to_node(node.hostaddr, node.port, node.user_name, node.passwd);
  auto* made = new (std::nothrow) Connection{{connection}, shard, connections};
  if (!made) {
    disconnect(connection);
    elog(ERROR, "out of memory");
  }
  return connections = made;
}

void force_start_transaction(Oid shard, Oid node, bool) {
  start_transaction(GetAsyncStmtInfoNode(shard, node, true, true)->conn);
}

char* make_qualified_name(Oid schema, const char* relation, const char* column) {
  StringInfoData out;
  initStringInfo(&out);
  for (const char* name : {const_cast<const char*>(get_namespace_name(schema)), relation, column}) {
    if (!name) continue;
    appendStringInfoString(&out, out.len > 0 ? ".`" : "`");
    for (; *name; name++) appendStringInfo(&out, *name == '`' ? "``" : "%c", *name);
    appendStringInfoChar(&out, '`');
  }
  return out.data;
}

#undef get_collation_name
extern "C" bool lc_collate_is_c(Oid collation);  // its header wants those of ICU

const char* collation_on_nodes(Oid collation) {
  bool by_bytes = collation == C_COLLATION_OID || collation == POSIX_COLLATION_OID ||
                  (collation == DEFAULT_COLLATION_OID && lc_collate_is_c(collation));
  return by_bytes ? "utf8mb4_0900_bin" : get_collation_name(collation);
}

void define_shards() {
  DefineCustomStringVariable("shards.nodes", "The storage nodes: SHARD HOST PORT USER PASSWORD, ...", nullptr,
                             &shard_nodes, "", PGC_SIGHUP, GUC_SUPERUSER_ONLY, nullptr, nullptr, nullptr);
  DefineCustomRealVariable("net_motion_penalty", "What every motion costs, however few rows it moves.", nullptr,
                           &net_motion_penalty, 100, 0, 1e10, PGC_USERSET, 0, nullptr, nullptr, nullptr);
  RegisterXactCallback(end_transactions, nullptr);
}
