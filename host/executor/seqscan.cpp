// Scans of tables that live in this server.

#include "host/catalog/tables.hpp"
#include "host/executor/node_kind.hpp"

// Reads a table whose rows are a list in this server's memory. The state is a cursor into that
// list: init and rescan put it on the first cell, and each fetch copies one row into the scan slot
// and moves it on. Filtering and projection are left to ExecScan.
struct SeqScanState {
  ScanState ss;
  ListCell* next_row;
};

namespace host {
namespace {

SeqScanState* seqscan(PlanState* node) { return as<SeqScanState>(node); }

void start(SeqScanState* node) {
  node->next_row = list_head(static_cast<Table*>(node->ss.ss_currentRelation)->contents);
}

PlanState* init(Plan* plan, EState* estate, int) {
  SeqScanState* state = makeNode(SeqScanState);
  init_plan_state(&state->ss.ps, plan, estate);
  open_scan_relation(&state->ss, as<SeqScan>(plan)->scanrelid);
  TupleDesc input = RelationGetDescr(state->ss.ss_currentRelation);
  // The slot takes the table's own row shape, so stored rows can be copied into it column for
  // column.
  ExecInitScanTupleSlot(estate, &state->ss, input);
  init_projection(&state->ss.ps, input);
  start(state);
  return &state->ss.ps;
}

TupleTableSlot* next_row(ScanState* node) {
  // A reference, so that the assignment below moves the cursor in the state.
  ListCell*& cell = as<SeqScanState>(node)->next_row;
  TupleTableSlot* slot = ExecClearTuple(node->ss_ScanTupleSlot);
  // The cleared slot counts as no row and ends the scan.
  if (!cell) return slot;
  const LocalRow* row = static_cast<LocalRow*>(lfirst(cell));
  int natts = slot->tts_tupleDescriptor->natts;
  // Copies only the Datums; a value passed by reference still lies in the table's row.
  memcpy(slot->tts_values, row->values, natts * sizeof(Datum));
  memcpy(slot->tts_isnull, row->nulls, natts * sizeof(bool));
  cell = lnext(cell);
  return ExecStoreVirtualTuple(slot);
}

TupleTableSlot* next(PlanState* node) { return ExecScan(&seqscan(node)->ss, next_row, nullptr); }

void rescan(PlanState* node) {
  ExecScanReScan(&seqscan(node)->ss);
  start(seqscan(node));
}

void end(PlanState* node) { close_scan_relation(&seqscan(node)->ss); }

}  // namespace

const NodeKind seqscan_kind = {init, next, rescan, end};

}  // namespace host
