/*
 * Decides whether the engine can scan a table, estimates the scan's workers and first block, and
 * prepares its plan and its execution. At planning time can_scan is the gate, and scan_clauses
 * later completes the plan node and returns the filter. At execution begin_table_scan rewrites the
 * target list and the filter so that their columns count by position in read_columns, a list that
 * the rewriting itself fills.
 */
#include "cshim/planning/table_scan.h"

#include <algorithm>
#include <cmath>

#include "cshim/planning/clauses.h"
#include "cshim/planning/target_list.h"
#include "cshim/variables.h"
#include "exports.h"

bool can_read_type(Oid type) {
  // The engine computes with intervals, but knows no form in which they are stored.
  return type != INTERVALOID && custom_support_expr(as_node(makeVar(1, 1, type, -1, InvalidOid, 0)));
}

List* columns_read(const RelOptInfo* rel) {
  // The target's expressions go in as a nested list, which pull_var_clause walks through. With
  // flags 0 it raises an error on an aggregate, a window function or a placeholder. A column used
  // twice is listed twice.
  List* exprs = list_make1(rel->reltarget->exprs);
  for (RestrictInfo* restriction : each<RestrictInfo>(rel->baserestrictinfo))
    exprs = lappend(exprs, restriction->clause);
  return pull_var_clause(as_node(exprs), 0);
}

/// Also for a condition: a column that can't be given back as it was would be compared as something else.
static bool can_read_columns(const RelOptInfo* rel) {
  for (Var* column : each<Var>(columns_read(rel)))
    if (!can_read_type(column->vartype) || !custom_support_output(as_node(column))) return false;
  return true;
}

bool can_scan(RelOptInfo* rel, const RangeTblEntry* rte) {
  return !is_dummy_rel(rel) && rte->rtekind == RTE_RELATION && !rte->inh && rte->relkind == RELKIND_RELATION &&
         !rte->tablesample && bms_is_empty(rte->updatedCols) && rel->relshardid != InvalidOid &&
         custom_support_restriction(rel->baserestrictinfo) && custom_support_targets(rel->reltarget) &&
         can_read_columns(rel);
}

int scan_parallelism(double pages) {
  // Rounds up: 128 pages give 1 worker, 129 give 2, and 0 pages give 0. The setting caps the
  // result, so with a cap of 8 a table of 10000 pages gets 8.
  return int(std::min<double>(max_custom_indexscan_parallelism, (pages + pages_per_worker - 1) / pages_per_worker));
}

Cost first_block_cost(Cost total, double rows) {
  // With a batch of 4096, a scan of 40960 rows pays a tenth of the total for its first block, and
  // one of 100 rows pays all of it. Estimates below one row count as one, which avoids a division
  // by zero.
  return total * std::min(1.0, custom_batch_size / std::max(1.0, rows));
}

List* scan_clauses(PlannerInfo* root, CustomPath* path, CustomScan* plan, List* restrictions, const char* kind) {
  if (!custom_support_restriction(restrictions))
    elog(ERROR, "Bug! the custom %s path contain unsupported clauses.", kind);
  plan->scan.scanrelid = path->path.parent->relid;
  // In the host's order, so that a clause which guards another one does so here too.
  List* clauses = extract_actual_clauses(order_qual_clauses(root, restrictions), false);
  // Called for its effect on custom_exprs. The plan must already have its custom_scan_tlist, and a
  // list as the first member of custom_exprs.
  with_params_noted(plan->custom_scan_tlist, plan);
  // Outer references become parameters first; noted before that, they would be missed.
  return with_params_noted(with_nestloop_params(root, &path->path, clauses), plan);
}

struct ReadColumns {
  TableScanState* state;
  const char* kind;
};

/// Has a column refer to its place among the read ones, where it is added if it isn't there.
static Node* renumber(Node* node, void* context) {
  if (!node || !IsA(node, Var)) return expression_tree_mutator(node, renumber, context);
  auto [state, kind] = *static_cast<ReadColumns*>(context);
  // The plan's own Var keeps its table column number, as the change is made on a copy.
  Var* var = flat_copy(reinterpret_cast<Var*>(node));
  TupleDesc table = RelationGetDescr(state->ss.ss_currentRelation);
  if (var->varattno == 0) elog(ERROR, "Not support whole row var in custom %s.", kind);
  if (var->varattno < 0 || var->varattno > table->natts)
    elog(ERROR, "Bugs? unknown var in the scanlist: %d", var->varattno);

  Form_pg_attribute column = TupleDescAttr(table, var->varattno - 1);
  // Compared by address: a column's record in the table descriptor is the same one at each visit.
  // Reading columns 5, 2 and 5 again gives the places 1, 2 and 1.
  if (!list_member_ptr(state->read_columns, column)) state->read_columns = lappend(state->read_columns, column);
  var->varattno = 1;
  while (list_nth(state->read_columns, var->varattno - 1) != column) var->varattno++;
  return as_node(var);
}

void begin_table_scan(TableScanState* state, List* clauses, const char* kind) {
  Relation table = state->ss.ss_currentRelation;
  char* quoted_db = make_qualified_name(RelationGetNamespace(table), nullptr, nullptr);
  Assert(quoted_db && quoted_db[0]);
  // The name has a quote character at both ends: the copy starts after the first, and the last is
  // cut off below.
  state->db = pstrdup(quoted_db + 1);
  state->db[strlen(state->db) - 1] = '\0';
  state->table = pstrdup(RelationGetRelationName(table));

  ReadColumns reading = {state, kind};
  // The target list goes first, so its columns take the first places and the filter adds those it
  // needs besides.
  state->target_list = reinterpret_cast<List*>(renumber(as_node(plan_of(state)->custom_scan_tlist), &reading));
  state->quals = reinterpret_cast<List*>(renumber(as_node(clauses), &reading));
}
