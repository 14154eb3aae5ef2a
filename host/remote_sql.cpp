#include "host/remote_sql.h"

#include <cstdlib>
#include <string_view>

extern "C" {
#include <access/detoast.h>
#include <parser/parse_oper.h>
#include <utils/datetime.h>
#include <utils/fmgroids.h>
#include <utils/json.h>
}

namespace {

struct Sql {
  PlannerInfo* root;
  StringInfoData text;
  Index relid;
  List *params, *locations;
};

bool is_integer(Oid type) { return type == INT2OID || type == INT4OID || type == INT8OID; }

bool has_date(Oid type) { return type == DATEOID || type == TIMESTAMPOID || type == TIMESTAMPTZOID; }

/// Types whose values a storage node compares as this server does. Texts depend on collations, and single floats are
/// compared as something else there. Of uuids, the texts compare as they do.
bool compares_alike(Oid type) {
  return is_integer(type) || type == FLOAT8OID || type == NUMERICOID || type == TIMEOID || has_date(type) ||
         type == UUIDOID;
}

// ---- values ----

/// The value's text, whatever the session's settings for texts are.
const char* text_of(Oid type, Datum value) {
  if (type == FLOAT8OID) return psprintf("%.17g", DatumGetFloat8(value));
  if (type == TIMESTAMPTZOID) type = TIMESTAMPOID;  // both count from the same moment, and the connection is in UTC
  if (type == TIMEOID || has_date(type))
    return JsonEncodeDateTime(static_cast<char*>(palloc(MAXDATELEN + 1)), value, type, nullptr);
  Oid output;
  bool is_varlena;
  getTypeOutputInfo(type, &output, &is_varlena);
  return OidOutputFunctionCall(output, value);
}

bool is_before_our_era(std::string_view moment) { return moment.starts_with('-') || moment.ends_with("BC"); }

/// Whether a moment is infinite or lies after the calendar of the storage nodes.
bool is_late(std::string_view moment) {
  constexpr int last_year = 9999;
  int year = atoi(moment.data());  // 0 for infinity
  return !is_before_our_era(moment) && (year == 0 || year > last_year);
}

/// What a storage node compares as this server compares the value; null if it has nothing like it. It knows neither NaN
/// nor infinity, and takes a longer number for another.
const char* text_at_node(Oid type, Datum value) {
  constexpr size_t most_digits = 65;
  std::string_view text = text_of(type, value);
  if (type == FLOAT8OID || type == NUMERICOID) {
    bool known = text.find_first_of("Nni") == text.npos && (type == FLOAT8OID || text.size() <= most_digits);
    return known ? text.data() : nullptr;
  }
  // No row has a moment beyond its calendar, nor at the ends of that: these compare alike. Only among timestamps, the
  // last one is a usual "for ever".
  if (has_date(type) && is_before_our_era(text)) return "0000-01-01";
  if (has_date(type) && is_late(text)) return type == TIMESTAMPOID ? nullptr : "9999-12-31T23:59:59.999999";
  return text.data();
}

/// The elements of an array, as they stand in IN (...). SQL has no empty list, but nothing equals NULL either.
const char* list_of(Oid element, Datum array) {
  Datum null = CStringGetTextDatum("NULL");
  bool quoted = element == UUIDOID;
  Datum separator = CStringGetTextDatum(quoted ? "', '" : ", ");
  const char* list =
      TextDatumGetCString(OidFunctionCall3(F_ARRAY_TO_STRING_ANYARRAY_TEXT_TEXT, array, separator, null));
  if (!*list) return "NULL";
  if (!quoted) return list;
  return TextDatumGetCString(DirectFunctionCall3Coll(
      replace_text, C_COLLATION_OID, CStringGetTextDatum(psprintf("'%s'", list)), CStringGetTextDatum("'NULL'"), null));
}

/// False for a value that nodes don't know.
bool append_value(StringInfo out, Oid type, Datum value, bool isnull) {
  if (isnull) {
    appendStringInfoString(out, "NULL");
    return true;
  }
  if (Oid element = get_element_type(type)) {
    appendStringInfoString(out, list_of(element, value));
    return true;
  }
  const char* text = text_at_node(type, value);
  if (!text) return false;
  bool number = is_integer(type) || type == FLOAT8OID || type == NUMERICOID;
  appendStringInfo(out, number ? "%s" : "'%s'", text);
  return true;
}

bool append_constant(StringInfo out, const Const* constant) {
  return append_value(out, constant->consttype, constant->constvalue, constant->constisnull);
}

// ---- conditions ----

int declared_decimals(int32 typmod) { return typmod < VARHDRSZ ? 0 : (typmod - VARHDRSZ) & 0x7ff; }

/// A node rounds the other side to a column's type before it looks into the index: 0.004 finds 0.00, and a timestamp
/// its day. It also passes a constant on from one column to another that equals it. Without a column, it compares
/// dates as texts.
bool compares_without_rounding(Node* side, Node* other) {
  if (!IsA(side, Var)) return false;
  const Var* column = reinterpret_cast<Var*>(side);
  Oid type = exprType(other);
  if (is_integer(type)) return true;
  if (type == DATEOID && !IsA(other, Var)) return column->vartype != TIMESTAMPTZOID;  // it is a timestamp too
  if (IsA(other, Const) && type == NUMERICOID && !reinterpret_cast<Const*>(other)->constisnull) {
    const char* point = strchr(text_of(type, reinterpret_cast<Const*>(other)->constvalue), '.');
    return !point || int(strlen(point + 1)) <= declared_decimals(column->vartypmod);
  }
  return type == column->vartype && exprTypmod(other) == column->vartypmod;
}

void append_column(Sql* sql, const Var* column) {
  char* name = get_attname(planner_rt_fetch(sql->relid, sql->root)->relid, column->varattno, false);
  appendStringInfoString(&sql->text, make_qualified_name(InvalidOid, nullptr, name));
}

/// What the server computes when the scan runs.
void append_parameter(Sql* sql, Node* expr) {
  sql->locations = lappend_int(sql->locations, sql->text.len);
  sql->params = lappend(sql->params, copyObjectImpl(expr));
  appendStringInfoChar(&sql->text, '?');
}

/// One of the server's own comparisons.
bool is_comparison(const OpExpr* op) {
  if (op->opno >= FirstNormalObjectId || list_length(op->args) != 2) return false;
  const char* name = get_opname(op->opno);
  return name && strstr(" < <= = <> >= > ", psprintf(" %s ", name));
}

/// Whether the value depends on a column, be it that of an outer relation. Those are parameters of the executor.
bool depends_on_row(Node* expr, void*) {
  if (!expr) return false;
  if (IsA(expr, Var)) return true;
  if (IsA(expr, Param)) return reinterpret_cast<Param*>(expr)->paramkind == PARAM_EXEC;
  return expression_tree_walker(expr, depends_on_row, nullptr);
}

/// Whether the server can compute the value once for the whole scan. For a new one, the node would be asked again.
bool is_known_before(Node* expr) { return !depends_on_row(expr, nullptr) && !contain_volatile_functions(expr); }

/// A node takes only so long a statement, and makes a range of each element.
bool is_long(Node* list) {
  constexpr Size longest = 1'000'000;
  const Const* constant = reinterpret_cast<Const*>(list);
  return IsA(list, Const) && !constant->constisnull && toast_raw_datum_size(constant->constvalue) > longest;
}

/// While a node looks a uuid up, it could send twenty rows. A hundred are no matter.
bool has_too_many_uuids(const Sql* sql, Node* list) {
  return estimate_array_length(list) > std::max(100.0, find_base_rel(sql->root, int(sql->relid))->tuples / 20);
}

/// Whether the value is another one for each row of an outer relation.
bool is_outer(const Sql* sql, Node* value) {
  bool own_column = IsA(value, Var) && reinterpret_cast<Var*>(value)->varno == int(sql->relid);
  return !own_column && depends_on_row(value, nullptr);
}

/// Whether it pays to ask the node anew for each outer row. Otherwise the server goes through the rows that the other
/// conditions leave: it has got them for the first one.
bool finds_few_among_many(const Sql* sql, Node* comparison) {
  constexpr double rows_per_question = 1500;  // so many does it see in the meantime
  const RelOptInfo* rel = find_base_rel(sql->root, int(sql->relid));
  double found = rel->tuples * clauselist_selectivity(sql->root, rel->baserestrictinfo, 0, JOIN_INNER, nullptr);
  double seen = found / clause_selectivity(sql->root, comparison, 0, JOIN_INNER, nullptr);
  bool first_will_do = sql->root->tuple_fraction > 0 && !sql->root->parse->sortClause;
  if (first_will_do) seen /= std::max(1.0, found);
  return seen > rows_per_question + 3 * found;
}

/// `column` IN (...), with the same integers or uuids whenever the scan runs.
bool is_in_list(const Sql* sql, const ScalarArrayOpExpr* op) {
  Node *column = static_cast<Node*>(linitial(op->args)), *list = static_cast<Node*>(lsecond(op->args));
  Oid element = get_element_type(exprType(list));
  return op->useOr && op->opno < FirstNormalObjectId && strcmp(get_opname(op->opno), "=") == 0 && IsA(column, Var) &&
         (is_integer(element) || (element == UUIDOID && !has_too_many_uuids(sql, list))) && !is_long(list) &&
         is_known_before(list);
}

/// The date as a timestamp. The engine, which may send the statement, has this sum, but no cast.
Node* midnight_of(Node* date) {
  List* plus = list_make2(makeString(pstrdup("pg_catalog")), makeString(pstrdup("+")));
  Const* zero = makeConst(TIMEOID, -1, InvalidOid, sizeof(TimeADT), TimeADTGetDatum(0), false, true);
  return reinterpret_cast<Node*>(make_op(nullptr, plus, date, reinterpret_cast<Node*>(zero), nullptr, -1));
}

bool append_condition(Sql* sql, Node* expr, int depth = 0);

/// A side of a comparison. Nodes can't compare a timestamp with a late moment, so a computed value is sent only if the
/// planner can tell that it isn't late. A parameter is always sent, and an error if it is late.
bool append_side(Sql* sql, Node* side, Node* other) {
  if (exprType(other) != TIMESTAMPOID || IsA(side, Var)) return append_condition(sql, side);
  if (!IsA(side, Param)) {
    const Const* value = reinterpret_cast<Const*>(estimate_expression_value(sql->root, side));
    if (!IsA(value, Const)) return false;
    if (!value->constisnull && is_late(text_of(value->consttype, value->constvalue))) return false;
  }
  if (IsA(side, Const)) return append_condition(sql, side);
  // A late date would go as the end of the calendar, which may be a row's "for ever". Its midnight is the error.
  append_parameter(sql, exprType(side) == DATEOID ? midnight_of(side) : side);
  return true;
}

/// False where the storage node can't compute it; what has been written then is void.
bool append_condition(Sql* sql, Node* expr, int depth) {
  constexpr int deepest = 500;  // a node's stack is small
  Oid type = exprType(expr);
  // Of computed values, a node would round floats and decimals.
  if ((is_integer(type) || has_date(type) || type == UUIDOID) && !IsA(expr, Const) && is_known_before(expr)) {
    append_parameter(sql, expr);
    return true;
  }
  switch (nodeTag(expr)) {
    case T_Const: {
      const Const* constant = reinterpret_cast<Const*>(expr);
      return compares_alike(constant->consttype) && append_constant(&sql->text, constant);
    }
    case T_Var:
      if (Var* column = reinterpret_cast<Var*>(expr); column->varno == int(sql->relid)) {
        append_column(sql, column);
        return column->varattno > 0 && compares_alike(column->vartype);
      }
      [[fallthrough]];  // of an outer relation: a parameter when the scan runs
    case T_Param:
      append_parameter(sql, expr);
      // The node is asked again for each outer row. That pays where few rows match, and moments mostly bound many.
      // Dates and timestamps are sent all the same: joins on them are much faster so.
      return compares_alike(type) && type != TIMESTAMPTZOID;
    case T_OpExpr: {
      const OpExpr* op = reinterpret_cast<OpExpr*>(expr);
      if (!is_comparison(op)) return false;
      Node *left = static_cast<Node*>(linitial(op->args)), *right = static_cast<Node*>(lsecond(op->args));
      if (!compares_without_rounding(left, right) && !compares_without_rounding(right, left)) return false;
      bool outer_uuid = exprType(left) == UUIDOID && (is_outer(sql, left) || is_outer(sql, right));
      if (outer_uuid && !finds_few_among_many(sql, expr)) return false;
      if (!append_side(sql, left, right)) return false;
      appendStringInfo(&sql->text, " %s ", get_opname(op->opno));
      return append_side(sql, right, left);
    }
    case T_ScalarArrayOpExpr: {
      const ScalarArrayOpExpr* op = reinterpret_cast<ScalarArrayOpExpr*>(expr);
      if (!is_in_list(sql, op) || !append_condition(sql, static_cast<Node*>(linitial(op->args)))) return false;
      appendStringInfoString(&sql->text, " IN (");
      Node* list = static_cast<Node*>(lsecond(op->args));
      if (IsA(list, Const))
        append_constant(&sql->text, reinterpret_cast<Const*>(list));
      else
        append_parameter(sql, list);
      appendStringInfoChar(&sql->text, ')');
      return true;
    }
    case T_BoolExpr: {
      if (depth == deepest) return false;
      const BoolExpr* boolean = reinterpret_cast<BoolExpr*>(expr);
      const char* separator = boolean->boolop == NOT_EXPR ? "NOT " : "";
      appendStringInfoChar(&sql->text, '(');
      ListCell* cell;
      foreach (cell, boolean->args) {
        appendStringInfoString(&sql->text, separator);
        Node* argument = static_cast<Node*>(lfirst(cell));
        if (exprType(argument) != BOOLOID || !append_condition(sql, argument, depth + 1)) return false;
        separator = boolean->boolop == AND_EXPR ? " AND " : " OR ";
      }
      appendStringInfoChar(&sql->text, ')');
      return true;
    }
    case T_NullTest: {
      const NullTest* test = reinterpret_cast<NullTest*>(expr);
      const Var* column = reinterpret_cast<Var*>(test->arg);
      if (!IsA(column, Var) || column->varno != int(sql->relid) || column->varattno <= 0) return false;
      append_column(sql, column);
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
    if (append_condition(sql, static_cast<Node*>(lfirst(cell)))) {
      separator = " AND ";
      continue;
    }
    sql->text.data[sql->text.len = length] = '\0';
    sql->params = list_truncate(sql->params, params);
    sql->locations = list_truncate(sql->locations, params);
    rest = lappend(rest, lfirst(cell));
  }
  return rest;
}

// ---- the whole statement ----

/// The columns that the node's target list and its own quals want; where there are none, a number for each row. Those
/// of outer relations are parameters by the time the scan runs.
List* columns_to_read(Index relid, List* tlist, List* quals) {
  List* columns = NIL;
  ListCell* cell;
  for (List* exprs : {tlist, quals})
    foreach (cell, pull_var_clause(reinterpret_cast<Node*>(exprs), PVC_RECURSE_PLACEHOLDERS | PVC_RECURSE_AGGREGATES))
      if (lfirst_node(Var, cell)->varno == int(relid)) columns = list_append_unique(columns, lfirst(cell));
  return columns ? columns : list_make1(makeConst(INT4OID, -1, InvalidOid, 4, Int32GetDatum(1), false, true));
}

void append_selected(Sql* sql, Node* expr) {
  if (!IsA(expr, Var)) return appendStringInfoChar(&sql->text, '1');
  // As a text, a node's single float has only six digits.
  if (exprType(expr) == FLOAT4OID) appendStringInfoString(&sql->text, "1e0 * ");
  append_column(sql, reinterpret_cast<Var*>(expr));
}

}  // namespace

bool node_checks(PlannerInfo* root, Index relid, Node* condition) {
  Sql trial = {root, {}, relid, NIL, NIL};
  initStringInfo(&trial.text);
  return append_condition(&trial, condition);
}

void write_remote_sql(PlannerInfo* root, RemotePlan* plan) {
  Sql where = {root, {}, plan->scan.scanrelid, NIL, NIL}, select = where;
  initStringInfo(&where.text);
  plan->scan.plan.qual = append_filter(&where, plan->scan.plan.qual);
  plan->scan_list = columns_to_read(plan->scan.scanrelid, plan->scan.plan.targetlist, plan->scan.plan.qual);

  initStringInfo(&select.text);
  const char* separator = "SELECT ";
  ListCell* cell;
  foreach (cell, plan->scan_list) {
    appendStringInfoString(&select.text, separator);
    append_selected(&select, static_cast<Node*>(lfirst(cell)));
    separator = ", ";
  }
  Oid relation = planner_rt_fetch(plan->scan.scanrelid, root)->relid;
  appendStringInfo(&select.text, " FROM %s",
                   make_qualified_name(get_rel_namespace(relation), get_rel_name(relation), nullptr));
  foreach (cell, where.locations) lfirst_int(cell) += select.text.len;
  appendStringInfoString(&select.text, where.text.data);
  plan->prepared_sql = select.text.data;
  plan->params = where.params;
  plan->param_locations = where.locations;
}

char* remote_sql_with_values(const char* sql, List* param_locations, List* param_states, ExprContext* context) {
  StringInfoData out;
  initStringInfo(&out);
  int written = 0;
  ListCell *location, *state;
  forboth(location, param_locations, state, param_states) {
    appendBinaryStringInfo(&out, sql + written, lfirst_int(location) - written);
    written = lfirst_int(location) + 1;
    ExprState* param = static_cast<ExprState*>(lfirst(state));
    Oid type = exprType(reinterpret_cast<Node*>(param->expr));
    bool isnull;
    Datum value = ExecEvalExprSwitchContext(param, context, &isnull);
    if (!append_value(&out, type, value, isnull))
      elog(ERROR, "storage nodes don't know the value %s", text_of(type, value));
  }
  appendStringInfoString(&out, sql + written);
  return out.data;
}
