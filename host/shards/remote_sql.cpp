/*
 * Turns the scan of a sharded table into SQL for its storage node and divides the filter between
 * the node and this server. For a plan, `write_remote_sql` writes the WHERE clause first, leaves
 * in the plan's qual what the node can't be trusted to answer alike, and then selects the columns
 * that the target list and this rest need. Parameters stay as "?" with their byte positions, where
 * `remote_sql_with_values` later puts literals. A clause goes out whole or not at all: one part
 * with an unsuitable type, value or rounding keeps it here.
 */
#include "host/shards/remote_sql.hpp"

#include <cmath>
#include <cstdlib>
#include <string_view>

#include "host/base/settings.hpp"
#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/executor/node_kind.hpp"
#include "host/nodes/traversal.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

struct Sql {
  StringInfoData text;
  const Table* table;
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

bool is_integer(Oid type) { return type == INT2OID || type == INT4OID || type == INT8OID; }

/// A storage node has neither NaN nor infinity, and takes a longer number or a year beyond its calendar for another.
bool node_knows(Oid type, Datum value) {
  constexpr int most_digits = 65, last_year = 9999;
  if (type == FLOAT8OID) return std::isfinite(DatumGetFloat8(value));
  if (type == NUMERICOID) {
    // The limit counts characters, so a sign and the point use it up too.
    std::string_view text = output_value(type, value);
    return text != "NaN" && text.size() <= most_digits;
  }
  if (type != DATEOID && type != TIMESTAMPOID) return true;
  // `atoi` reads the year that the text starts with, 2024 from 2024-02-29. From "infinity" it gets
  // 0, which the lower bound refuses.
  int year = atoi(output_value(type, value));
  return year >= 1 && year <= last_year;
}

/// A node rounds the other side to a column's type before it looks into the index: 0.004 finds 0.00, and a timestamp
/// its day. It also passes a constant on from one column to another that equals it. Without a column, it compares
/// dates as texts.
bool compares_without_rounding(const void* side, const void* other) {
  const Var* column = if_is(Var, side);
  if (!column) return false;
  Oid type = type_of(other);
  if (is_integer(type)) return true;
  if (type == DATEOID && !IsA(other, Var)) return true;  // it is a timestamp too
  if (auto number = if_is(Const, other); number && type == NUMERICOID && !number->constisnull) {
    // For a numeric(10,2) column, 0.5 has one decimal and may go out, while 0.004 has three and
    // stays here. Decimals are counted in the text, so trailing zeros count too: 1.500 stays.
    const char* point = strchr(output_value(type, number->constvalue), '.');
    return !point || static_cast<int>(strlen(point + 1)) <= numeric_decimals(column->vartypmod);
  }
  // Otherwise type and modifier must both agree. A numeric parameter without a declared scale
  // fails here against numeric(10,2), as does a timestamp against a date column.
  return type == column->vartype && typmod_of(other) == column->vartypmod;
}

void append_literal(StringInfo out, Oid type, Datum value, bool isnull) {
  if (isnull) return appendStringInfoString(out, "NULL");
  if (type == BOOLOID) return appendStringInfoChar(out, DatumGetBool(value) ? '1' : '0');
  bool number = is_integer(type) || type == FLOAT8OID || type == NUMERICOID;
  if (!number) appendStringInfoChar(out, '\'');
  for (const char* in = output_value(type, value); *in; in++) {
    if (*in == '\'' || *in == '\\') appendStringInfoChar(out, *in);
    appendStringInfoChar(out, *in);
  }
  if (!number) appendStringInfoChar(out, '\'');
}

void append_column(Sql* sql, const Var* var) {
  const char* name = NameStr(TupleDescAttr(sql->table->rd_att, var->varattno - 1)->attname);
  // Without schema and table this gives just the quoted name, with a backtick in it doubled.
  appendStringInfoString(&sql->text, make_qualified_name(InvalidOid, nullptr, name));
}

/// False where the storage node can't compute it; what has been written then is void.
bool append_expression(Sql* sql, const Node* expr) {
  switch (expr->type) {
    case T_Var:
      append_column(sql, as<Var>(expr));
      return compares_alike(exprType(expr));
    case T_Const: {
      const Const* constant = as<Const>(expr);
      if (!compares_alike(constant->consttype)) return false;
      // A constant can be checked now, but the value of a parameter only in
      // `remote_sql_with_values`.
      if (!constant->constisnull && !node_knows(constant->consttype, constant->constvalue)) return false;
      append_literal(&sql->text, constant->consttype, constant->constvalue, constant->constisnull);
      return true;
    }
    case T_Param:
      // Taken before the marker is written, so it is the position of the "?" itself.
      sql->locations = lappend_int(sql->locations, sql->text.len);
      sql->params = lappend(sql->params, copyObject(const_cast<Node*>(expr)));
      appendStringInfoChar(&sql->text, '?');
      return compares_alike(exprType(expr));
    case T_OpExpr: {
      const OpExpr* op = as<OpExpr>(expr);
      const Node *left = as<Node>(linitial(op->args)), *right = as<Node>(lsecond(op->args));
      if (op->opresulttype != BOOLOID || !compares_alike(type_of(left))) return false;
      // The column may be on either side of the operator, so `id` < 10 and 10 > `id` both pass; a
      // comparison without a plain column stays here.
      if (!compares_without_rounding(left, right) && !compares_without_rounding(right, left)) return false;
      if (!append_expression(sql, left)) return false;
      appendStringInfo(&sql->text, " %s ", NameStr(operator_row(op->opno)->oprname));
      return append_expression(sql, right);
    }
    case T_BoolExpr: {
      const BoolExpr* boolean = as<BoolExpr>(expr);
      const char* separator = boolean->boolop == NOT_EXPR ? "NOT " : "";
      appendStringInfoChar(&sql->text, '(');
      for (Node* argument : each<Node>(boolean->args)) {
        appendStringInfoString(&sql->text, separator);
        // One argument that can't be written voids the whole expression: an OR without one of its
        // branches would lose rows.
        if (exprType(argument) != BOOLOID || IsA(argument, Var) || !append_expression(sql, argument)) return false;
        separator = boolean->boolop == AND_EXPR ? " AND " : " OR ";
      }
      appendStringInfoChar(&sql->text, ')');
      return true;
    }
    case T_NullTest: {
      const NullTest* test = as<NullTest>(expr);
      // A test for null compares no values, so the column may have any type, even text.
      if (!IsA(test->arg, Var)) return false;
      append_column(sql, as<Var>(test->arg));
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
  for (Node* clause : each<Node>(clauses)) {
    int length = sql->text.len, params = list_length(sql->params);
    appendStringInfoString(&sql->text, separator);
    if (enable_remote_filter && append_expression(sql, clause)) {
      separator = " AND ";
      continue;
    }
    sql->text.data[sql->text.len = length] = '\0';
    sql->params = list_truncate(sql->params, params);
    sql->locations = list_truncate(sql->locations, params);
    rest = lappend(rest, clause);
  }
  return rest;
}

/// The columns that the node's target list and its own quals want.
List* columns_to_read(List* tlist, List* quals) {
  List* columns = NIL;
  for (List* expressions : {tlist, quals}) {
    // `list_member` compares by content, so a column that is used twice is read once.
    for (Var* column : each<Var>(pull_var_clause(as<Node>(expressions), PVC_RECURSE_PLACEHOLDERS)))
      if (!list_member(columns, column)) columns = lappend(columns, column);
  }
  return columns ? columns : list_make1(makeConst(INT4OID, -1, InvalidOid, 4, Int32GetDatum(1), false, true));
}

}  // namespace

char* remote_sql_with_values(const RemotePlan* plan, ExprContext* context) {
  StringInfoData sql;
  initStringInfo(&sql);
  int written = 0;
  ListCell *param, *location;
  forboth(param, plan->params, location, plan->param_locations) {
    appendBinaryStringInfo(&sql, plan->prepared_sql + written, lfirst_int(location) - written);
    bool isnull;
    Datum value = evaluate(lfirst(param), context, &isnull);
    Oid type = type_of(lfirst(param));
    // The clause has already left the plan's qual, so this server would not check it instead, and
    // the statement has to fail. A null passes and is written as NULL.
    if (!isnull && !node_knows(type, value))
      elog(ERROR, "storage nodes don't know the value %s", output_value(type, value));
    append_literal(&sql, type, value, isnull);
    written = lfirst_int(location) + 1;
  }
  appendStringInfoString(&sql, plan->prepared_sql + written);
  return sql.data;
}

// The plan must already have its target list and its qual, as bare expressions. Call this once for
// a plan: it replaces the qual by what stays here, so a second call would write SQL without the
// clauses that had gone to the node.
void write_remote_sql(RemotePlan* plan, Oid relation) {
  // Copied before either text has a buffer, so that each gets its own.
  Sql where = {{}, table(relation), NIL, NIL}, select = where;
  initStringInfo(&where.text);
  plan->scan.plan.qual = append_filter(&where, plan->scan.plan.qual);
  plan->scan_list = columns_to_read(plan->scan.plan.targetlist, plan->scan.plan.qual);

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
  // Moves the positions from the WHERE text to the whole statement: behind "SELECT 1 FROM
  // `shop`.`orders`", which has 29 bytes, a marker at 14 is at 43.
  foreach (cell, where.locations) lfirst_int(cell) += select.text.len;
  appendStringInfoString(&select.text, where.text.data);
  plan->prepared_sql = select.text.data;
  plan->params = where.params;
  plan->param_locations = where.locations;
}

}  // namespace host
