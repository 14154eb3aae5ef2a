/*
 * Plans and starts the full scan of a table that has no primary key. The hook builds one path,
 * prices it and files it with the relation's remote paths, next to a sorted variant where the
 * engine knows the query's order. The path's private data holds the parallelism from the
 * beginning, and create_plan adds the clauses to it. At the start, begin makes sure that there is
 * at least one column to read, which the planning side has checked for beforehand.
 */
#include "cshim/kinds/custom_seqscan.h"

#include <algorithm>

#include "cshim/kinds/custom_motion.h"
#include "cshim/kinds/custom_sort.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"

using Kind = CustomNode<CustomSeqScan>;

// Filters are charged for all tuples of the table, the target list only for the rows that pass.
// Parallelism divides the cost of reading pages and nothing else: 1000 pages at a cost of 1 count
// as 250 with a parallelism of 4, and a parallelism of 0 counts as 1.
static void cost_custom_seqscan(PlannerInfo* root, Path* path, int parallelism) {
  RelOptInfo* rel = path->parent;
  QualCost quals = {};
  if (path->param_info) cost_qual_eval(&quals, path->param_info->ppi_clauses, root);
  quals.startup += rel->baserestrictcost.startup;
  quals.per_tuple += rel->baserestrictcost.per_tuple;
  double page_cost;
  get_tablespace_page_costs(rel->reltablespace, nullptr, &page_cost);

  path->rows = path->param_info ? path->param_info->ppi_rows : rel->rows;
  // With enable_seqscan off the path is made very expensive rather than left out, as the host does
  // with its own, so that a table with no other way in can still be read.
  Cost startup = (enable_seqscan ? 0 : disable_cost) + quals.startup + path->pathtarget->cost.startup;
  Cost cpu = (cpu_tuple_cost + quals.per_tuple) * rel->tuples + path->pathtarget->cost.per_tuple * path->rows;
  path->total_cost = startup + engine_cpu_share * cpu + page_cost * rel->pages / std::max(parallelism, 1);
  // This estimate is derived from the total and the row count, so both must be set before it.
  path->startup_cost = first_block_cost(path->total_cost, path->rows);
}

static bool has_primary_key(const RelOptInfo* rel) {
  for (IndexOptInfo* index : each<IndexOptInfo>(rel->indexlist))
    if (index->indisprimary) return true;
  return false;
}

/// Rows that are only counted need a column all the same. Null if there is none that the engine can read.
static Form_pg_attribute first_readable_column(Relation relation) {
  TupleDesc table = RelationGetDescr(relation);
  for (int i = 0; i < table->natts; i++) {
    Form_pg_attribute column = TupleDescAttr(table, i);
    // Dropped columns keep their place in the tuple descriptor and have to be passed over.
    if (!column->attisdropped && can_read_type(column->atttypid)) return column;
  }
  return nullptr;
}

static bool has_readable_column(const RangeTblEntry* rte) {
  // No lock is taken, since the host has locked the tables of a query before it plans them.
  Relation relation = relation_open(rte->relid, NoLock);
  bool found = first_readable_column(relation);
  relation_close(relation, NoLock);
  return found;
}

static void custom_seqscan_add_path(PlannerInfo* root, RelOptInfo* rel, Index, RangeTblEntry* rte) {
  if (!enable_custom_seqscan || !can_scan(rel, rte) || has_primary_key(rel) || !has_readable_column(rte)) return;
  // A scan that refers to other relations laterally needs their parameters; without such
  // references this is null.
  ParamPathInfo* outer = get_baserel_parampathinfo(root, rel, rel->lateral_relids);
  if (!custom_support_outer_clauses(outer)) return;

  int parallelism = scan_parallelism(rel->pages);
  CustomPath* scan = Kind::new_path(rel, rel->reltarget, NIL);
  scan->path.param_info = outer;
  scan->custom_private = encode_private(SeqScanPrivate{parallelism, NIL});
  cost_custom_seqscan(root, &scan->path, parallelism);

  // A nested loop keeps the order of its outer side, so sorting here may spare sorting what the joins make of it.
  if (root->sort_pathkeys && check_sort_operator(root, rel))
    add_custom_sort_path(root, rel, copy_custom_path(&scan->path), rel->reltarget, no_limit_tuples, Side::Remote);
  add_remote_custom_path(rel, &scan->path);
  mark_has_pseudo_constant(root, rel, rel->baserestrictinfo);
  // This call gets nothing but the relation, so the remote paths must be in it by now.
  add_motions<CustomSeqScan>(rel);
}

void register_set_rel_seqpathlist_hook() { install_hook<custom_seqscan_add_path>(set_rel_pathlist_hook); }

Plan* CustomSeqScan::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List* restrictions,
                                 List*) {
  CustomScan* plan = Kind::new_plan(root, path, tlist);
  // Starting from the path's private data carries the parallelism over into the plan.
  auto scan = decode_private<Private>(path->custom_private);
  scan.clauses = scan_clauses(root, path, plan, restrictions, "seqscan");
  plan->custom_private = encode_private(scan);
  return &plan->scan.plan;
}

void CustomSeqScan::begin(State* state) {
  begin_table_scan(state, state->clauses, "seq scan");
  // An empty list is null, so the rest runs just for scans that need no column, such as one for
  // count(*).
  if (state->read_columns) return;
  Form_pg_attribute column = first_readable_column(state->ss.ss_currentRelation);
  // The hook offers no path for a table without a readable column, so this error means that
  // planning and execution disagree.
  if (!column) elog(ERROR, "bug! the relation(\"%s\")  have no fields", state->table);
  state->read_columns = list_make1(column);
}
