// The server's own scan of a sharded table.

#include "host/executor/node_kind.hpp"
#include "host/shards/remote_sql.hpp"
#include "host/shards/sharding.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

// Runs a statement on the storage node that has the table's shard and hands its answer to the
// shared scan loop row by row. The statement is built at the first fetch after init or a rescan,
// and the whole answer is kept as text in a memory context of its own. Each fetch then turns one
// text row into values in the scan slot.
struct RemotePlanState {
  ScanState ss;
  MemoryContext answer;
  const char* sql;  // that the rows answer; null before the first scan
  List* rows;       // char**
  ListCell* next_row;
  bool started;
};

PlanState* init(Plan* plan, EState* estate, int) {
  RemotePlanState* state = makeNode(RemotePlanState);
  init_plan_state(&state->ss.ps, plan, estate);
  open_scan_relation(&state->ss, as<Scan>(plan)->scanrelid);
  // The slot has the shape of the scan list, not of the table, so the answer's columns must come
  // in that order.
  ExecInitScanTupleSlot(estate, &state->ss, ExecTypeFromTL(entries_for(as<RemotePlan>(plan)->scan_list), false));
  init_projection(&state->ss.ps, state->ss.ss_ScanTupleSlot->tts_tupleDescriptor);
  state->answer = AllocSetContextCreate(estate->es_query_cxt, "answer", ALLOCSET_DEFAULT_SIZES);
  return &state->ss.ps;
}

/// A rescan that would send the same statement again reads the last answer again.
void start(RemotePlanState* state) {
  const PlanState& node = state->ss.ps;
  const char* sql = remote_sql_with_values(as<RemotePlan>(node.plan), node.ps_ExprContext);
  // If three scans give the texts A, A and B, only the first and the third are sent.
  if (!state->sql || strcmp(sql, state->sql) != 0) {
    // Frees the old text and its rows together; `next_row` pointed into them and is set anew
    // below.
    MemoryContextReset(state->answer);
    MemoryContext old_context = MemoryContextSwitchTo(state->answer);
    state->sql = pstrdup(sql);
    state->rows = query_storage_node(state->ss.ss_currentRelation->rd_rel->relshardid, sql);
    MemoryContextSwitchTo(old_context);
  }
  state->next_row = list_head(state->rows);
  state->started = true;
}

void store_row(char** row, TupleTableSlot* slot) {
  for (int i = 0; i < slot->tts_tupleDescriptor->natts; i++) {
    const FormData_pg_attribute* column = TupleDescAttr(slot->tts_tupleDescriptor, i);
    slot->tts_isnull[i] = !row[i];
    // A null pointer is an SQL null. The slot's value is then left over from before, so only the
    // flag counts.
    if (!row[i]) continue;
    slot->tts_values[i] = input_value(column->atttypid, column->atttypmod, row[i]);
  }
  ExecStoreVirtualTuple(slot);
}

TupleTableSlot* next_row(ScanState* node) {
  auto state = as<RemotePlanState>(node);
  TupleTableSlot* slot = ExecClearTuple(node->ss_ScanTupleSlot);
  // Values made here last until ExecScan resets this memory for the next fetch.
  MemoryContext old_context = MemoryContextSwitchTo(node->ps.ps_ExprContext->ecxt_per_tuple_memory);
  if (!state->started) start(state);
  if (state->next_row) {
    store_row(static_cast<char**>(lfirst(state->next_row)), slot);
    state->next_row = lnext(state->next_row);
  }
  MemoryContextSwitchTo(old_context);
  return slot;
}

TupleTableSlot* next(PlanState* node) { return ExecScan(as<ScanState>(node), next_row, nullptr); }

void rescan(PlanState* node) {
  ExecScanReScan(as<ScanState>(node));
  // The statement waits for the next fetch, so it is built with the parameters as they are then.
  as<RemotePlanState>(node)->started = false;
}

void end(PlanState* node) { close_scan_relation(as<ScanState>(node)); }

}  // namespace

const NodeKind remote_kind = {init, next, rescan, end};

}  // namespace host
