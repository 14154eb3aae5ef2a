// Scans of sharded tables: the SQL for the storage node, and the server's own way to run it.

#include <initializer_list>

#include "host/base/settings.hpp"
#include "host/catalog/entries.hpp"
#include "host/executor/node_kind.hpp"
#include "host/planner/stages.hpp"
#include "host/shards/sharding.hpp"
#include "host/types/values.hpp"

// Execution state of one scan. The storage node's answer is fetched whole into `answer`, and
// `next_row` walks its rows, each an array of texts in the order of the plan's `scan_list`.
// `started` tells whether the query has been sent since `init` or the last rescan; once it has, a
// null `next_row` means the rows have ended. `ss` comes first because pointers to the state are
// cast between the types.
struct RemotePlanState {
  ScanState ss;
  MemoryContext answer;
  ListCell* next_row;  // char**
  bool started;
};

namespace host {
namespace {

// ---- SQL ----

struct Sql {
  StringInfoData text;
  const Table* table;
  // These grow in step: the n-th location is the byte in `text` at which the n-th parameter has
  // its "?".
  List *params, *locations;
};

/// Types whose values a storage node compares as this server does. Texts depend on collations, and single floats are
/// compared as something else there.
bool compares_alike(Oid type) {
  switch (type) {
    case INT2OID:
    case INT4OID:
    case INT8OID:
    case FLOAT8OID:
    case NUMERICOID:
    case DATEOID:
    case TIMEOID:
    case TIMESTAMPOID:
      return true;
    default:
      return false;
  }
}

// Numbers go bare and other values in quotes. Within a value, a quote or a backslash is written
// twice, since MySQL takes a single backslash for an escape: it's becomes 'it''s'. Booleans are
// written as 1 or 0.
void append_literal(StringInfo out, Oid type, Datum value, bool isnull) {
  if (isnull) return appendStringInfoString(out, "NULL");
  if (type == BOOLOID) return appendStringInfoChar(out, DatumGetBool(value) ? '1' : '0');
  bool number = type == INT2OID || type == INT4OID || type == INT8OID || type == FLOAT8OID || type == NUMERICOID;
  if (!number) appendStringInfoChar(out, '\'');
  for (const char* in = output_value(type, value); *in; in++) {
    if (*in == '\'' || *in == '\\') appendStringInfoChar(out, *in);
    appendStringInfoChar(out, *in);
  }
  if (!number) appendStringInfoChar(out, '\'');
}

void append_column(Sql* sql, const Var* var) {
  appendStringInfo(&sql->text, "`%s`", NameStr(TupleDescAttr(sql->table->rd_att, var->varattno - 1)->attname));
}

/// False where the storage node can't compute it; what has been written then is void.
bool append_expression(Sql* sql, const Node* expr) {
  switch (expr->type) {
    case T_Var:
      append_column(sql, reinterpret_cast<const Var*>(expr));
      return compares_alike(exprType(expr));
    case T_Const: {
      const Const* constant = reinterpret_cast<const Const*>(expr);
      if (!compares_alike(constant->consttype)) return false;
      append_literal(&sql->text, constant->consttype, constant->constvalue, constant->constisnull);
      return true;
    }
    case T_Param:
      sql->locations = lappend_int(sql->locations, sql->text.len);
      sql->params = lappend(sql->params, copyObject(const_cast<Node*>(expr)));
      appendStringInfoChar(&sql->text, '?');
      return compares_alike(exprType(expr));
    case T_OpExpr: {
      const OpExpr* op = reinterpret_cast<const OpExpr*>(expr);
      if (op->opresulttype != BOOLOID) return false;
      if (!append_expression(sql, static_cast<Node*>(linitial(op->args)))) return false;
      appendStringInfo(&sql->text, " %s ", NameStr(operator_row(op->opno)->oprname));
      return append_expression(sql, static_cast<Node*>(lsecond(op->args)));
    }
    case T_BoolExpr: {
      const BoolExpr* boolean = reinterpret_cast<const BoolExpr*>(expr);
      // NOT stands before its one argument, while AND and OR come between arguments, so their
      // separator starts empty: (NOT `a` = 1), but (`a` = 1 OR `b` = 2).
      const char* separator = boolean->boolop == NOT_EXPR ? "NOT " : "";
      appendStringInfoChar(&sql->text, '(');
      ListCell* cell;
      foreach (cell, boolean->args) {
        appendStringInfoString(&sql->text, separator);
        const Node* argument = static_cast<Node*>(lfirst(cell));
        if (exprType(argument) != BOOLOID || IsA(argument, Var) || !append_expression(sql, argument)) return false;
        separator = boolean->boolop == AND_EXPR ? " AND " : " OR ";
      }
      appendStringInfoChar(&sql->text, ')');
      return true;
    }
    case T_NullTest: {
      const NullTest* test = reinterpret_cast<const NullTest*>(expr);
      if (!IsA(test->arg, Var)) return false;
      append_column(sql, reinterpret_cast<const Var*>(test->arg));
      appendStringInfoString(&sql->text, test->nulltesttype == IS_NULL ? " IS NULL" : " IS NOT NULL");
      return true;
    }
    default:
      return false;
  }
}

/// Writes what the storage node can filter; returns the rest.
List* append_filter(Sql* sql, List* clauses) {
  List* rest = NIL;
  const char* separator = " WHERE ";
  ListCell* cell;
  foreach (cell, clauses) {
    int length = sql->text.len, params = list_length(sql->params);
    appendStringInfoString(&sql->text, separator);
    if (enable_remote_filter && append_expression(sql, static_cast<Node*>(lfirst(cell)))) {
      separator = " AND ";
      continue;
    }
    // Cuts off the separator and the half-written clause along with its parameters. From `a` < 5,
    // a text comparison and `b` = 2 comes " WHERE `a` < 5 AND `b` = 2", and the text comparison is
    // returned.
    sql->text.data[sql->text.len = length] = '\0';
    sql->params = list_truncate(sql->params, params);
    sql->locations = list_truncate(sql->locations, params);
    rest = lappend(rest, lfirst(cell));
  }
  return rest;
}

/// The columns that the node's target list and its own quals want.
List* columns_to_read(List* tlist, List* quals) {
  List* columns = NIL;
  for (List* expressions : {tlist, quals}) {
    ListCell* cell;
    foreach (cell, pull_var_clause(reinterpret_cast<Node*>(expressions), PVC_RECURSE_PLACEHOLDERS)) {
      if (!list_member(columns, lfirst(cell))) columns = lappend(columns, lfirst(cell));
    }
  }
  // A scan that needs no column, as for count(*), still has to deliver its rows, so it selects the
  // constant 1 for each.
  return columns ? columns : list_make1(makeConst(INT4OID, -1, InvalidOid, 4, Int32GetDatum(1), false, true));
}

// ---- execution ----

RemotePlanState* remote(PlanState* node) { return reinterpret_cast<RemotePlanState*>(node); }

// Copies the SQL up to each marker, puts the value there and goes on one byte after the marker. It
// goes by the recorded positions, which must ascend, and doesn't search for "?".
char* with_values(const RemotePlan* plan, PlanState* node) {
  StringInfoData sql;
  initStringInfo(&sql);
  int written = 0;
  ListCell *param, *location;
  forboth(param, plan->params, location, plan->param_locations) {
    appendBinaryStringInfo(&sql, plan->prepared_sql + written, lfirst_int(location) - written);
    bool isnull;
    Datum value = ExecEvalExpr(ExecInitExpr(static_cast<Expr*>(lfirst(param)), node), node->ps_ExprContext, &isnull);
    append_literal(&sql, exprType(static_cast<Node*>(lfirst(param))), value, isnull);
    written = lfirst_int(location) + 1;
  }
  appendStringInfoString(&sql, plan->prepared_sql + written);
  return sql.data;
}

PlanState* init(Plan* plan, EState* estate, int) {
  RemotePlanState* state = makeNode(RemotePlanState);
  init_plan_state(&state->ss.ps, plan, estate);
  open_scan_relation(&state->ss, reinterpret_cast<RemotePlan*>(plan)->scan.scanrelid);
  // The scan slot gets one attribute for each entry of `scan_list`, in its order; `next_row`
  // relies on that when it fills attribute i from text i.
  List* columns = make_tlist_from_pathtarget(make_target(reinterpret_cast<RemotePlan*>(plan)->scan_list));
  ExecInitScanTupleSlot(estate, &state->ss, ExecTypeFromTL(columns, false));
  init_projection(&state->ss.ps, state->ss.ss_ScanTupleSlot->tts_tupleDescriptor);
  state->answer = AllocSetContextCreate(estate->es_query_cxt, "answer", ALLOCSET_DEFAULT_SIZES);
  return &state->ss.ps;
}

TupleTableSlot* next_row(ScanState* node) {
  RemotePlanState* state = reinterpret_cast<RemotePlanState*>(node);
  // The query goes out when the first row is wanted, not in `init`, so a plan that is merely
  // initialised sends nothing.
  if (!state->started) {
    state->started = true;
    // Drops the answer from before a rescan. The SQL with its values and the new rows are then
    // allocated here, so they outlive single tuples.
    MemoryContextReset(state->answer);
    MemoryContext old_context = MemoryContextSwitchTo(state->answer);
    List* rows = query_storage_node(node->ss_currentRelation->rd_rel->relshardid,
                                    with_values(reinterpret_cast<RemotePlan*>(node->ps.plan), &node->ps));
    MemoryContextSwitchTo(old_context);
    state->next_row = list_head(rows);
  }
  TupleTableSlot* slot = ExecClearTuple(node->ss_ScanTupleSlot);
  // An empty slot tells `ExecScan` that the rows have ended. The pointer stays null, so another
  // call ends the same way and sends no query.
  if (!state->next_row) return slot;
  char** row = static_cast<char**>(lfirst(state->next_row));
  state->next_row = lnext(state->next_row);
  // The parsed values live as long as the current tuple: `ExecScan` resets this context before it
  // fetches another.
  MemoryContext old_context = MemoryContextSwitchTo(node->ps.ps_ExprContext->ecxt_per_tuple_memory);
  for (int i = 0; i < slot->tts_tupleDescriptor->natts; i++) {
    const FormData_pg_attribute* column = TupleDescAttr(slot->tts_tupleDescriptor, i);
    slot->tts_isnull[i] = !row[i];
    if (!row[i]) continue;
    // Booleans arrive as numbers: a text that starts with 0 becomes f, any other t.
    const char* text = column->atttypid != BOOLOID ? row[i] : *row[i] == '0' ? "f" : "t";
    slot->tts_values[i] = input_value(column->atttypid, column->atttypmod, text);
  }
  MemoryContextSwitchTo(old_context);
  return ExecStoreVirtualTuple(slot);
}

TupleTableSlot* next(PlanState* node) { return ExecScan(&remote(node)->ss, next_row, nullptr); }

// Parameters may have changed, so the next fetch asks the node again; the old answer stays in
// memory until then.
void rescan(PlanState* node) {
  ExecScanReScan(&remote(node)->ss);
  remote(node)->started = false;
}

// The answer needs no release of its own: its context is a child of the query's and goes with it.
void end(PlanState* node) { close_scan_relation(&remote(node)->ss); }

}  // namespace

// When off, every clause stays in the plan's qual and the SQL has no WHERE, so the node returns
// the whole table.
bool enable_remote_filter;

const NodeKind remote_kind = {init, next, rescan, end};

// Writes WHERE before SELECT, because only then is it known which clauses stay here and which
// columns they need. `clauses` are bare expressions; one wrapped in a RestrictInfo would not be
// recognised and would stay here.
RemotePlan* create_remote_plan(PlannerInfo* root, RemotePath* path, List* tlist, List* clauses) {
  const RelOptInfo* rel = path->path.parent;
  Sql where = {{}, table(planner_rt_fetch(rel->relid, root)->relid), NIL, NIL}, select = where;
  initStringInfo(&where.text);
  RemotePlan* plan = makeNode(RemotePlan);
  plan->scan.scanrelid = rel->relid;
  plan->scan.plan.targetlist = tlist;
  plan->scan.plan.qual = append_filter(&where, clauses);
  plan->scan_list = columns_to_read(tlist, plan->scan.plan.qual);

  initStringInfo(&select.text);
  const char* separator = "SELECT ";
  ListCell* cell;
  foreach (cell, plan->scan_list) {
    appendStringInfoString(&select.text, separator);
    if (IsA(lfirst(cell), Var))
      append_column(&select, lfirst_node(Var, cell));
    else
      appendStringInfoChar(&select.text, '1');
    separator = ", ";
  }
  appendStringInfo(
      &select.text, " FROM %s",
      make_qualified_name(where.table->rd_rel->relnamespace, RelationGetRelationName(where.table), nullptr));
  // Positions so far count from the start of the WHERE text. In " WHERE `id` < ?" the marker is at
  // 14; behind "SELECT `note` FROM `shop`.`orders`", which has 34 bytes, it is at 48.
  foreach (cell, where.locations) lfirst_int(cell) += select.text.len;
  appendStringInfoString(&select.text, where.text.data);
  plan->prepared_sql = select.text.data;
  plan->params = where.params;
  plan->param_locations = where.locations;
  return plan;
}

}  // namespace host
