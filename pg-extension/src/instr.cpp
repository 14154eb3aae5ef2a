/*
 * Walks the host's plan tree and writes the engine's counts into its instrumentation.
 * `fix_instruments` finds the children of each kind of node, and `fix_custom_node` does the
 * copying for nodes of the engine, then calls back for what is below them.
 */
#include "src/instr.hpp"

#include "cshim/lists.h"

namespace engine {

static void copy_counts(const Instrumentation& counted, ::Instrumentation* shown) {
  shown->startup = counted.first_tuple.seconds();
  shown->total = counted.counter.seconds();
  shown->ntuples = static_cast<double>(counted.ntuples);
  shown->nloops = static_cast<double>(counted.nloops);
}

static void fix_custom_node(CustomScanState* node, const Session& session) {
  PlanState* state = &node->ss.ps;
  // The session knows a node by its address, so this must be the same state that the task was
  // bound from.
  auto counted = session.get_instrument(reinterpret_cast<uint64_t>(node));
  if (counted && state->instrument) copy_counts(*counted, state->instrument);
  for (PlanState* child : each<PlanState>(node->custom_ps)) {
    // The task of a node above one of the host's own does the work of both.
    if (child->type != T_CustomScanState && counted && child->instrument) copy_counts(*counted, child->instrument);
    // Goes down first: a node without counts of its own takes the child's below, and those must
    // have been filled in by then.
    fix_instruments(child, session);
    // A subquery scan that changes nothing has no task: its rows are its child's.
    if (child->type == T_CustomScanState && !counted && state->instrument && child->instrument)
      *state->instrument = *child->instrument;
  }
}

void fix_instruments(PlanState* node, const Session& session) {
  if (!node) return;
  // Custom nodes, subquery scans and appends keep their children in fields of their own, where the
  // left and right trees of the default case would miss them.
  switch (node->type) {
    case T_CustomScanState:
      return fix_custom_node(reinterpret_cast<CustomScanState*>(node), session);
    case T_SubqueryScanState:
      return fix_instruments(reinterpret_cast<SubqueryScanState*>(node)->subplan, session);
    case T_AppendState: {
      auto* append = reinterpret_cast<AppendState*>(node);
      for (int i = 0; i < append->as_nplans; i++) fix_instruments(append->appendplans[i], session);
      return;
    }
    default:
      fix_instruments(node->lefttree, session);
      fix_instruments(node->righttree, session);
  }
}

}  // namespace engine
