#pragma once
// What the scans of a sharded table have in common.

#include "cshim/custom_node.h"

/// The engine's work on a row costs this share of the host's.
inline constexpr double engine_cpu_share = 0.4;

/// Whether the engine can read a table's column of the type.
bool can_read_type(Oid type);
/// The table's columns that the query refers to. Those of the join clauses are among its target.
List* columns_read(const RelOptInfo* rel);
/// Whether the relation is a sharded table that the query only reads, and no sample of it, with filters that the engine
/// has and columns that it can read.
bool can_scan(RelOptInfo* rel, const RangeTblEntry* rte);

// The rest is for the scans that read through a cursor of the remote executor.

/// A worker for every so many pages.
inline constexpr int pages_per_worker = 128;
int scan_parallelism(double pages);

/// What a scan's first block costs: its share of the whole.
Cost first_block_cost(Cost total, double rows);

/// Finishes the plan of a scan and gives its filter: the bare restrictions, cheap ones first.
List* scan_clauses(PlannerInfo* root, CustomPath* path, CustomScan* plan, List* restrictions, const char* kind);

struct TableScanState : CustomNodeState {
  char *db, *table;    // as the storage node calls them
  List* read_columns;  // the table's records of them, in the order of reading
  // These two refer to the columns by that order.
  List *quals, *target_list;
};

/// Fills the state in. Where no column is referred to, none is read so far.
void begin_table_scan(TableScanState* state, List* clauses, const char* kind);
