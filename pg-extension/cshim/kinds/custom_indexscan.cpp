#include "cshim/kinds/custom_indexscan.h"

#include "cshim/planning/clauses.h"
#include "cshim/planning/target_list.h"

using Kind = CustomNode<CustomIndexScan>;

/// The bare clauses, each with the table's column on the left.
static List* adjust_indexquals(const RelOptInfo* rel, List* indexquals) {
  List* adjusted = NIL;
  for (RestrictInfo* restriction : each<RestrictInfo>(indexquals)) {
    OpExpr* clause = reinterpret_cast<OpExpr*>(restriction->clause);
    if (!IsA(clause, OpExpr) || list_length(clause->args) != 2) elog(ERROR, "indexqual clause is not binary opclause");
    adjusted = lappend(adjusted, bms_equal(restriction->left_relids, rel->relids) ? clause : commuted(clause));
  }
  return adjusted;
}

Plan* CustomIndexScan::create_plan(PlannerInfo* root, RelOptInfo* rel, CustomPath* path, List* tlist,
                                   List* restrictions, List*) {
  CustomScan* plan = Kind::new_plan(root, path, tlist);
  auto scan = decode_private<Private>(path->custom_private);
  scan.clauses = scan_clauses(root, path, plan, restrictions, "indexscan");
  scan.indexquals = with_nestloop_params(root, &path->path, adjust_indexquals(rel, scan.indexquals));
  with_params_noted(scan.indexquals, plan);
  plan->custom_private = encode_private(scan);
  return &plan->scan.plan;
}

static CustomIndexKey* make_scan_key(Relation index, OpExpr* clause) {
  if (!IsA(clause, OpExpr)) elog(ERROR, "unsupported indexqual type: %d", nodeTag(clause));
  const Var* column = reinterpret_cast<Var*>(without_relabelling(linitial(clause->args)));
  if (!IsA(column, Var)) elog(ERROR, "indexqual doesn't have key on left side");
  int position = 0, key_columns = IndexRelationGetNumberOfKeyAttributes(index);
  while (position < key_columns && index->rd_index->indkey.values[position] != column->varattno) position++;
  if (position == key_columns) elog(ERROR, "bogus index qualification");

  CustomIndexKey key = {};
  key.attno = position + 1;
  key.argument = without_relabelling(lsecond(clause->args));
  Oid argument_type;
  get_op_opfamily_properties(clause->opno, index->rd_opfamily[position], false, &key.strategy, &key.typid,
                             &argument_type);
  if (index->rd_rel->relam == HASH_AM_OID) key.strategy = BTEqualStrategyNumber;  // it has no other
  return flat_copy(&key);
}

void CustomIndexScan::begin(State* state) {
  begin_table_scan(state, state->clauses, "index scan");
  Relation index = index_open(state->indexoid, AccessShareLock);
  state->index = index->rd_index->indisprimary ? "PRIMARY" : pstrdup(RelationGetRelationName(index));
  TupleDesc table = RelationGetDescr(state->ss.ss_currentRelation);
  for (int i = 0; i < IndexRelationGetNumberOfKeyAttributes(index); i++) {
    AttrNumber column = index->rd_index->indkey.values[i];
    if (column <= 0) elog(ERROR, "Not support expression index in custom index scan.");
    state->index_parts = lappend(state->index_parts, TupleDescAttr(table, column - 1));
  }
  for (OpExpr* clause : each<OpExpr>(state->indexquals))
    state->scanKeys = lappend(state->scanKeys, make_scan_key(index, clause));
  index_close(index, NoLock);

  if (!state->index_parts) elog(ERROR, "bug! the index(\"%s\") parts is empty", state->index);
  // Rows that are only counted need a column all the same.
  if (!state->read_columns) state->read_columns = list_make1(linitial(state->index_parts));
}

void CustomIndexScan::explain(const State* state, ExplainState* es) {
  const char* name = get_rel_name(state->indexoid);
  if (!name) elog(ERROR, "cache lookup failed for index %u", state->indexoid);
  name = quote_identifier(name);
  if (es->format == EXPLAIN_FORMAT_TEXT) {
    explain_parallelism(state->parallelism, es);
    appendStringInfo(es->str, "%*s%s using %s\n", 2 * es->indent, "",
                     state->indexOnly ? "Indexonly scan" : "Index scan", name);
  } else {
    ExplainPropertyText("Scan Direction", "Forward", es);
    ExplainPropertyText("Index Name", name, es);
    ExplainPropertyBool("IndexOnly", state->indexOnly, es);
    explain_parallelism(state->parallelism, es);
  }
}
