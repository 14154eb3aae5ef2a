/*
 * Turns expression trees into the text that EXPLAIN shows for filters and keys. A list is written
 * item by item with a separator between, and each expression recurses into its arguments,
 * appending to one shared buffer. Columns are the hard part: one that remembers its original table
 * is named from the range table, while others are followed down through the target lists of the
 * plans below until something printable turns up. The `Names` record carries the range table and
 * the plan at which such references are to be read.
 */
#include "host/executor/expression_text.hpp"

#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/nodes/traversal.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

// Declared ahead because columns and lists both lead back to it.
void append_expression(StringInfo out, const Node* expr, const Names& names);

/// The column that it once was, or what the row below has in that place.
void append_var(StringInfo out, const Var* var, Names names) {
  if (var->varnoold) {
    const RangeTblEntry* entry = rt_fetch(static_cast<int>(var->varnoold), names.rtable);
    if (names.qualified) appendStringInfo(out, "%s.", entry->eref);
    return appendStringInfoString(out, column_name(entry, var->varoattno));
  }
  if (!IS_SPECIAL_VARNO(var->varno)) return appendStringInfo(out, "column%d", var->varattno);  // of a union
  // The special numbers say where the row comes from: INNER_VAR the right child, OUTER_VAR the
  // left one, INDEX_VAR the node's own scan list. An Append has no left child, so its first
  // sub-plan stands in for all of them.
  const Plan* plan = names.plan;
  if (var->varno == INNER_VAR) names.plan = plan->righttree;
  if (var->varno == OUTER_VAR)
    names.plan = IsA(plan, Append) ? linitial_node(Plan, as<Append>(plan)->appendplans) : plan->lefttree;
  List* row = var->varno != INDEX_VAR ? names.plan->targetlist
              : IsA(plan, CustomScan) ? as<CustomScan>(plan)->custom_scan_tlist
                                      : entries_for(as<RemotePlan>(plan)->scan_list);
  // The entry may itself be a reference to a row still further down. It is read with the child as
  // the plan, so the search goes one level deeper each time; for INDEX_VAR the plan stays the
  // same.
  append_expression(out, list_nth_node(Node, row, var->varattno - 1), names);
}

void append_list(StringInfo out, List* expressions, const char* separator, const Names& names) {
  ListCell* cell;
  foreach (cell, expressions) {
    if (cell != list_head(expressions)) appendStringInfoString(out, separator);
    append_expression(out, static_cast<Node*>(lfirst(cell)), names);
  }
}

void append_expression(StringInfo out, const Node* expr, const Names& names) {
  switch (expr->type) {
    case T_Var:
      return append_var(out, as<Var>(expr), names);
    case T_Const: {
      const Const* constant = as<Const>(expr);
      if (constant->constisnull) return appendStringInfoString(out, "NULL");
      // Dates are passed by value like numbers, but unquoted, 2024-01-31 would read as a
      // subtraction.
      bool quoted = !constant->constbyval || constant->consttype == DATEOID;
      const char* value = output_value(constant->consttype, constant->constvalue);
      return appendStringInfo(out, quoted ? "'%s'" : "%s", value);
    }
    case T_Param:
      return appendStringInfo(out, "$%d", as<Param>(expr)->paramid);
    case T_OpExpr: {
      const OpExpr* op = as<OpExpr>(expr);
      appendStringInfoChar(out, '(');
      // The operator's name is the separator, so a and b under + come out as (a + b). The
      // parentheses keep the nesting visible without any rules of precedence.
      append_list(out, op->args, psprintf(" %s ", NameStr(operator_row(op->opno)->oprname)), names);
      return appendStringInfoChar(out, ')');
    }
    case T_FuncExpr: {
      const FuncExpr* function = as<FuncExpr>(expr);
      appendStringInfo(out, "%s(", NameStr(function_row(function->funcid)->proname));
      append_list(out, function->args, ", ", names);
      return appendStringInfoChar(out, ')');
    }
    case T_Aggref: {
      const Aggref* call = as<Aggref>(expr);
      appendStringInfo(out, "%s(%s", NameStr(function_row(call->aggfnoid)->proname),
                       call->aggstar       ? "*"
                       : call->aggdistinct ? "DISTINCT "
                                           : "");
      append_list(out, call->args, ", ", names);
      return appendStringInfoChar(out, ')');
    }
    case T_TargetEntry:
      return append_expression(out, as<Node>(as<TargetEntry>(expr)->expr), names);
    case T_SubPlan:
      // The same name heads the sub-plan's own part of the EXPLAIN output.
      return appendStringInfo(out, "(%s)", as<SubPlan>(expr)->plan_name);
    case T_BoolExpr: {
      const BoolExpr* boolean = as<BoolExpr>(expr);
      appendStringInfoString(out, boolean->boolop == NOT_EXPR ? "(NOT " : "(");
      // NOT has a single argument, so the OR chosen for it here is never written.
      append_list(out, boolean->args, boolean->boolop == AND_EXPR ? " AND " : " OR ", names);
      return appendStringInfoChar(out, ')');
    }
    case T_RelabelType:
      // A relabelling changes only the type, not the value, so just its argument is shown.
      return append_expression(out, as<Node>(as<RelabelType>(expr)->arg), names);
    case T_CoalesceExpr:
      appendStringInfoString(out, "COALESCE(");
      append_list(out, as<CoalesceExpr>(expr)->args, ", ", names);
      return appendStringInfoChar(out, ')');
    case T_NullTest: {
      const NullTest* test = as<NullTest>(expr);
      appendStringInfoChar(out, '(');
      append_expression(out, as<Node>(test->arg), names);
      return appendStringInfoString(out, test->nulltesttype == IS_NULL ? " IS NULL)" : " IS NOT NULL)");
    }
    default:
      // An unknown kind of node becomes a question mark rather than an error, so the rest is still
      // printed.
      return appendStringInfoChar(out, '?');
  }
}

}  // namespace

char* expression_text(List* expressions, const char* separator, const Names& names) {
  StringInfo out = makeStringInfo();
  append_list(out, expressions, separator, names);
  return out->data;
}

}  // namespace host
