// Plan nodes of extensions.

#include "host/executor/node_kind.hpp"

namespace host {
namespace {

CustomScanState* custom(PlanState* node) {
  Assert(IsA(node, CustomScanState));
  return as<CustomScanState>(node);
}

PlanState* init(Plan* plan, EState* estate, int eflags) {
  CustomScan* scan = as<CustomScan>(plan);
  // The extension allocates the record, since its own may be larger than CustomScanState; the host
  // then fills in the common part.
  CustomScanState* state = custom(as<PlanState>(scan->methods->CreateCustomScanState(scan)));
  state->flags = scan->flags;
  init_plan_state(&state->ss.ps, plan, estate);
  open_scan_relation(&state->ss, scan->scan.scanrelid);
  // A custom target list decides the shape of the scanned row even when there is a relation.
  TupleDesc input = scan->custom_scan_tlist || !state->ss.ss_currentRelation
                        ? ExecTypeFromTL(scan->custom_scan_tlist, false)
                        : RelationGetDescr(state->ss.ss_currentRelation);
  ExecInitScanTupleSlot(estate, &state->ss, input);
  init_projection(&state->ss.ps, input);
  // Called last, so that the extension finds the relation open and the scan slot and projection in
  // place.
  state->methods->BeginCustomScan(state, estate, eflags);
  return &state->ss.ps;
}

TupleTableSlot* next(PlanState* node) { return custom(node)->methods->ExecCustomScan(custom(node)); }

void rescan(PlanState* node) { custom(node)->methods->ReScanCustomScan(custom(node)); }

void end(PlanState* node) {
  // The extension cleans up first, while its relation is still open.
  custom(node)->methods->EndCustomScan(custom(node));
  close_scan_relation(&custom(node)->ss);
}

}  // namespace

const NodeKind custom_kind = {init, next, rescan, end};

}  // namespace host
