#pragma once
// The server's interface for extensions, as the module speaks it: that of PostgreSQL 11, with shards. Here PostgreSQL
// 15 takes the sharded server's place, so this is its own interface, what a sharded server has beyond it (sharding.h),
// and what has changed since 11. No file can include it beside <mysql.h>, whose lists have the same names.

// The C++ library must not see the macros of the headers below.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

extern "C" {
#include <postgres.h>

// The two fields that say where a table's rows are, and one that tells the primary key. For the tables of a shard,
// PostgreSQL uses only the last: it doesn't look the ends of a column up in such an index. `relrewrite` is kept in the
// catalogue, so the shard of a table is too.
#define relrewrite relshardid
#include <catalog/pg_class.h>
#undef relrewrite
#define serverid relshardid
#define hypothetical indisprimary
#include <nodes/pathnodes.h>
#undef serverid
#undef hypothetical

#include <access/genam.h>
#include <access/relation.h>
#include <access/stratnum.h>
#include <access/transam.h>
#include <access/xact.h>
#include <catalog/pg_am_d.h>
#include <catalog/pg_collation_d.h>
#include <catalog/pg_operator.h>
#include <catalog/pg_proc.h>
#include <catalog/pg_type.h>
#include <commands/explain.h>
#include <executor/execPartition.h>
#include <executor/executor.h>
#include <executor/hashjoin.h>
#include <executor/nodeAgg.h>
#include <executor/nodeHash.h>
#include <executor/nodeSubplan.h>
#include <fmgr.h>
#include <mb/pg_wchar.h>
#include <miscadmin.h>
#include <nodes/extensible.h>
#include <nodes/makefuncs.h>
#include <nodes/nodeFuncs.h>
#include <optimizer/appendinfo.h>
#include <optimizer/clauses.h>
#include <optimizer/cost.h>
#include <optimizer/optimizer.h>
#include <optimizer/paramassign.h>
#include <optimizer/pathnode.h>
#include <optimizer/paths.h>
#include <optimizer/placeholder.h>
#include <optimizer/plancat.h>
#include <optimizer/planner.h>
#include <optimizer/prep.h>
#include <optimizer/restrictinfo.h>
#include <optimizer/tlist.h>
#include <parser/parsetree.h>
#include <partitioning/partbounds.h>
#include <partitioning/partprune.h>
#include <utils/builtins.h>
#include <utils/date.h>
#include <utils/fmgrprotos.h>
#include <utils/guc.h>
#include <utils/lsyscache.h>
#include <utils/memutils.h>
#include <utils/numeric.h>
#include <utils/regproc.h>
#include <utils/rel.h>
#include <utils/resowner.h>
#include <utils/selfuncs.h>
#include <utils/spccache.h>
#include <utils/syscache.h>
#include <utils/timestamp.h>
}

// Macros that rename functions of the C++ library, or names of the engine.
#undef printf
#undef fprintf
#undef sprintf
#undef snprintf
#undef vprintf
#undef vfprintf
#undef vsprintf
#undef vsnprintf
#undef strerror
#undef strerror_r
#undef strtof
#undef bind
#undef _
#undef gettext
#undef PANIC
#undef LOG
#undef INFO
#undef FATAL
#undef Min
#undef Max
#undef Abs
#undef StaticAssertStmt

#include "host/sharding.h"

// Checked in every build, as an ERROR: some assertions keep a callback from reading a foreign record.
#undef Assert
#define Assert(condition) ((condition) ? (void)0 : assertion_failed(#condition, __FILE__, __LINE__))
[[noreturn]] void assertion_failed(const char* condition, const char* file, int line);

// ---- what has changed since PostgreSQL 11 ----

#define varnoold varnosyn
#define varoattno varattnosyn

// It finds out by itself which partitions it can prune.
#define partitioned_child_rels partition_qual
struct PartitionedAppendPath : AppendPath {
  List* partitioned_rels;
};
#define AppendPath PartitionedAppendPath

/// FETCH FIRST ... WITH TIES is new.
inline bool limit_has_ties(const Query* query) { return query->limitOption == LIMIT_OPTION_WITH_TIES; }

/// Lists are arrays now.
inline ListCell* next_cell(const List* list, ListCell* cell) { return lnext(list, cell); }

inline TupleDesc ExecTypeFromTL(List* targetList, bool) { return ExecTypeFromTL(targetList); }
inline void ExecInitScanTupleSlot(EState* estate, ScanState* scanstate, TupleDesc descriptor) {
  ExecInitScanTupleSlot(estate, scanstate, descriptor, &TTSOpsVirtual);
}
inline Size hash_agg_entry_size(int numAggs) { return hash_agg_entry_size(numAggs, 0, 0); }
inline double estimate_num_groups(PlannerInfo* root, List* groupExprs, double input_rows, List** pgset) {
  return estimate_num_groups(root, groupExprs, input_rows, pgset, nullptr);
}
/// Adds the costs of the aggregate.
void get_agg_clause_costs(PlannerInfo* root, Node* aggregate, AggSplit aggsplit, AggClauseCosts* costs);
/// Without the costs of groups that spill.
void cost_agg(Path* path, PlannerInfo* root, AggStrategy aggstrategy, const AggClauseCosts* aggcosts, int numGroupCols,
              double numGroups, List* quals, Cost input_startup_cost, Cost input_total_cost, double input_tuples);
TargetEntry* tlist_member_ignore_relabel(Expr* node, List* targetlist);

// ---- what PostgreSQL keeps to itself ----

struct IndexClauseSet {
  bool nonempty;
  List* indexclauses[INDEX_MAX_KEYS];  // for each column
};
void match_restriction_clauses_to_index(RelOptInfo* rel, IndexOptInfo* index, IndexClauseSet* clauseset);
void match_join_clauses_to_index(PlannerInfo* root, RelOptInfo* rel, IndexOptInfo* index, IndexClauseSet* clauseset,
                                 List** joinorclauses);
void match_eclass_clauses_to_index(PlannerInfo* root, IndexOptInfo* index, IndexClauseSet* clauseset);
void expand_indexqual_conditions(IndexOptInfo* index, List* indexclauses, List* indexclausecols, List** indexquals,
                                 List** indexqualcols);
bool check_index_only(PlannerInfo* root, RelOptInfo* rel, IndexOptInfo* index);
List* extract_nonindex_conditions(List* qual_clauses, List* indexquals);

// ---- what only C++ minds ----

// PostgreSQL leaves out what these functions are given.
inline bool expression_tree_walker(Node* node, bool (*walker)(Node*, void*), void* context) {
  return expression_tree_walker(node, reinterpret_cast<bool (*)()>(walker), context);
}
inline Node* expression_tree_mutator(Node* node, Node* (*mutator)(Node*, void*), void* context) {
  return expression_tree_mutator(node, reinterpret_cast<Node* (*)()>(mutator), context);
}
