#pragma once
// The index scan: ranges of a btree or hash index, read next to the table's shard. Its paths are made in
// index_paths.cpp.

#include "cshim/planning/table_scan.h"

struct IndexScanPrivate {
  Oid indexoid;
  bool indexOnly;
  int parallelism;
  List* indexquals;  // of a path: restrictions; of a plan: bare clauses with the column on the left
  List* clauses;     // of a plan: all that the rows must pass, those above too
  auto cells() { return std::tie(indexoid, indexOnly, parallelism, indexquals, clauses); }
};

/// "column strategy argument"
struct CustomIndexKey {
  int strategy;  // as a btree numbers them
  int attno;     // of the index, counted from 1
  Oid typid;     // that the operator takes the column as
  Node* argument;
};

struct CustomIndexScanState : TableScanState, IndexScanPrivate {
  const char* index;  // as the storage node calls it
  List* index_parts;  // the table's records of the key columns
  List* scanKeys;     // CustomIndexKey
};

struct CustomIndexScan {
  static constexpr const char* name = "Pipelined Index scan";
  static constexpr const char* runs_only_next_to_a_shard = "indexscan";
  using Private = IndexScanPrivate;
  using State = CustomIndexScanState;
  static PlanBuilder create_plan;
  static void begin(State* state);
  static void explain(const State* state, ExplainState* es);
};

List* get_custom_indexscan_indexclause(Path* path);
/// Null if the engine can't evaluate the join clauses that come with the outer relations.
Path* reparameterize_custom_indexscan_path(PlannerInfo* root, Path* path, Relids required_outer);

void register_set_rel_indexpathlist_hook();
