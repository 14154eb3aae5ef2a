// What all scans do: fetch, filter, project.

#include "host/executor/node_kind.hpp"

// Holds the loop that the scan nodes share: an access function fetches a row, the filter tests it,
// and the first row that passes is projected. The helpers set up the scan slot and open and close
// the scanned table.
void ExecInitScanTupleSlot(EState* estate, ScanState* scanstate, TupleDesc descriptor) {
  MemoryContext old_context = MemoryContextSwitchTo(estate->es_query_cxt);
  scanstate->ss_ScanTupleSlot = ExecAllocTableSlot(descriptor);
  MemoryContextSwitchTo(old_context);
}

TupleTableSlot* ExecScan(ScanState* node, ExecScanAccessMtd access, ExecScanRecheckMtd) {
  ExprContext* context = node->ps.ps_ExprContext;
  for (;;) {
    CHECK_FOR_INTERRUPTS();
    // Comes before the fetch, because an access function may put the new row's values in this
    // memory.
    ResetExprContext(context);
    TupleTableSlot* row = access(node);
    if (TupIsNull(row)) return nullptr;
    context->ecxt_scantuple = row;
    if (ExecQual(node->ps.qual, context)) return host::project(&node->ps, row);
  }
}

void ExecScanReScan(ScanState* node) {
  // A subquery scan has no slot of its own here.
  if (node->ss_ScanTupleSlot) ExecClearTuple(node->ss_ScanTupleSlot);
}

namespace host {

void open_scan_relation(ScanState* node, Index scanrelid) {
  // Range-table indexes start at 1; with 0 the relation stays null, and closing skips it.
  if (scanrelid > 0)
    node->ss_currentRelation = relation_open(rt_fetch(scanrelid, node->ps.state->es_range_table)->relid);
}

void close_scan_relation(ScanState* node) {
  if (node->ss_currentRelation) relation_close(node->ss_currentRelation);
}

}  // namespace host
