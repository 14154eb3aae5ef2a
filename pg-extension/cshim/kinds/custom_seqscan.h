#pragma once
// The sequential scan: all rows of a table without a primary key, read next to its shard. A table that has one lies in
// its primary index, and is read whole by an index scan without keys.

#include "cshim/planning/table_scan.h"

struct SeqScanPrivate {
  int parallelism;
  List* clauses;  // of a plan
  auto cells() { return std::tie(parallelism, clauses); }
};

struct CustomSeqScanState : TableScanState, SeqScanPrivate {};

struct CustomSeqScan {
  static constexpr const char* name = "Pipelined Seq scan";
  static constexpr const char* runs_only_next_to_a_shard = "seqscan";
  using Private = SeqScanPrivate;
  using State = CustomSeqScanState;
  static PlanBuilder create_plan;
  static void begin(State* state);
  static void explain(const State* state, ExplainState* es) { explain_parallelism(state->parallelism, es); }
};

void register_set_rel_seqpathlist_hook();
