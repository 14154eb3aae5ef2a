// EXPLAIN.

#include "host/catalog/entries.hpp"
#include "host/executor/node_kind.hpp"
#include "host/types/values.hpp"

namespace {

void property(const char* label, ExplainState* es) {
  appendStringInfoSpaces(es->str, es->indent * 2);
  appendStringInfo(es->str, "%s: ", label);
}

}  // namespace

void ExplainPropertyText(const char* label, const char* value, ExplainState* es) {
  property(label, es);
  appendStringInfo(es->str, "%s\n", value);
}

void ExplainPropertyInteger(const char* label, const char* unit, int64 value, ExplainState* es) {
  property(label, es);
  appendStringInfo(es->str, "%ld%s%s\n", value, unit ? " " : "", unit ? unit : "");
}

void ExplainPropertyFloat(const char* label, const char* unit, double value, int digits, ExplainState* es) {
  property(label, es);
  appendStringInfo(es->str, "%.*f%s%s\n", digits, value, unit ? " " : "", unit ? unit : "");
}

namespace host {
namespace {

// ---- expressions as a person would write them ----

struct Names {
  List* rtable;
  const Plan* plan;  // where references to other plans' rows are looked up
};

void append_expression(StringInfo out, const Node* expr, const Names& names);

const char* column_name(const RangeTblEntry* entry, int column) {
  if (entry->rtekind == RTE_RELATION) {
    TupleDesc columns = table(entry->relid)->rd_att;
    return column <= columns->natts ? NameStr(TupleDescAttr(columns, column - 1)->attname) : nullptr;
  }
  List* columns = entry->subquery->targetList;
  return column <= list_length(columns) ? static_cast<TargetEntry*>(list_nth(columns, column - 1))->resname : nullptr;
}

/// The column that it once was, or what the row below has in that place.
void append_var(StringInfo out, const Var* var, const Names& names) {
  bool moved = IS_SPECIAL_VARNO(var->varno);
  Index relation = moved ? var->varnoold : var->varno;
  if (!IS_SPECIAL_VARNO(relation)) {
    const char* name =
        column_name(rt_fetch(static_cast<int>(relation), names.rtable), moved ? var->varoattno : var->varattno);
    return appendStringInfoString(out, name ? name : "?column?");
  }
  const Plan* below = var->varno == OUTER_VAR   ? names.plan->lefttree
                      : var->varno == INNER_VAR ? names.plan->righttree
                                                : names.plan;
  List* row =
      var->varno == INDEX_VAR ? reinterpret_cast<const CustomScan*>(below)->custom_scan_tlist : below->targetlist;
  const Expr* expr = static_cast<TargetEntry*>(list_nth(row, var->varattno - 1))->expr;
  append_expression(out, reinterpret_cast<const Node*>(expr), {names.rtable, below});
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
      return append_var(out, reinterpret_cast<const Var*>(expr), names);
    case T_Const: {
      const Const* constant = reinterpret_cast<const Const*>(expr);
      if (constant->constisnull) return appendStringInfoString(out, "NULL");
      bool quoted = !constant->constbyval || constant->consttype == DATEOID;
      const char* value = output_value(constant->consttype, constant->constvalue);
      return appendStringInfo(out, quoted ? "'%s'" : "%s", value);
    }
    case T_Param:
      return appendStringInfo(out, "$%d", reinterpret_cast<const Param*>(expr)->paramid);
    case T_OpExpr: {
      const OpExpr* op = reinterpret_cast<const OpExpr*>(expr);
      appendStringInfoChar(out, '(');
      append_list(out, op->args, psprintf(" %s ", NameStr(operator_row(op->opno)->oprname)), names);
      return appendStringInfoChar(out, ')');
    }
    case T_FuncExpr: {
      const FuncExpr* function = reinterpret_cast<const FuncExpr*>(expr);
      appendStringInfo(out, "%s(", NameStr(function_row(function->funcid)->proname));
      append_list(out, function->args, ", ", names);
      return appendStringInfoChar(out, ')');
    }
    case T_BoolExpr: {
      const BoolExpr* boolean = reinterpret_cast<const BoolExpr*>(expr);
      appendStringInfoString(out, boolean->boolop == NOT_EXPR ? "(NOT " : "(");
      append_list(out, boolean->args, boolean->boolop == AND_EXPR ? " AND " : " OR ", names);
      return appendStringInfoChar(out, ')');
    }
    case T_RelabelType:
      return append_expression(out, reinterpret_cast<const Node*>(reinterpret_cast<const RelabelType*>(expr)->arg),
                               names);
    case T_CoalesceExpr:
      appendStringInfoString(out, "COALESCE(");
      append_list(out, reinterpret_cast<const CoalesceExpr*>(expr)->args, ", ", names);
      return appendStringInfoChar(out, ')');
    case T_NullTest: {
      const NullTest* test = reinterpret_cast<const NullTest*>(expr);
      appendStringInfoChar(out, '(');
      append_expression(out, reinterpret_cast<const Node*>(test->arg), names);
      return appendStringInfoString(out, test->nulltesttype == IS_NULL ? " IS NULL)" : " IS NOT NULL)");
    }
    default:
      return appendStringInfoChar(out, '?');
  }
}

void explain_clauses(const char* label, List* clauses, const Plan* plan, ExplainState* es) {
  if (!clauses) return;
  StringInfoData out;
  initStringInfo(&out);
  append_list(&out, clauses, " AND ", {es->rtable, plan});
  ExplainPropertyText(label, out.data, es);
}

// ---- plan nodes ----

void explain_node(PlanState* node, const char* relationship, ExplainState* es);

const char* node_name(const Plan* plan) {
  switch (plan->type) {
    case T_Result:
      return "Result";
    case T_Append:
      return "Append";
    case T_NestLoop:
      return "Nested Loop";
    case T_SeqScan:
      return "Seq Scan";
    case T_SubqueryScan:
      return "Subquery Scan";
    case T_RemotePlan:
      return "Remote Scan";
    case T_CustomScan:
      return psprintf("Custom Scan (%s)", reinterpret_cast<const CustomScan*>(plan)->methods->CustomName);
    default:
      return "???";
  }
}

Index scanned_relation(const Plan* plan) {
  bool scan = IsA(plan, SeqScan) || IsA(plan, SubqueryScan) || IsA(plan, RemotePlan) || IsA(plan, CustomScan);
  return scan ? reinterpret_cast<const Scan*>(plan)->scanrelid : 0;
}

void explain_header(const PlanState* node, ExplainState* es) {
  const Plan* plan = node->plan;
  appendStringInfoString(es->str, node_name(plan));
  if (Index relation = scanned_relation(plan))
    appendStringInfo(es->str, " on %s", rt_fetch(static_cast<int>(relation), es->rtable)->eref);
  if (es->costs)
    appendStringInfo(es->str, "  (cost=%.2f..%.2f rows=%.0f width=%d)", plan->startup_cost, plan->total_cost,
                     plan->plan_rows, plan->plan_width);
  if (es->analyze) {
    const Instrumentation* measured = node->instrument;
    double loops = measured->nloops;
    if (loops <= 0)
      appendStringInfoString(es->str, " (never executed)");
    else
      appendStringInfo(es->str, " (actual time=%.3f..%.3f rows=%.0f loops=%.0f)", 1000 * measured->startup / loops,
                       1000 * measured->total / loops, measured->ntuples / loops, loops);
  }
  appendStringInfoChar(es->str, '\n');
}

void explain_details(PlanState* node, ExplainState* es) {
  const Plan* plan = node->plan;
  if (IsA(plan, Result))
    explain_clauses("One-Time Filter", reinterpret_cast<List*>(reinterpret_cast<const Result*>(plan)->resconstantqual),
                    plan, es);
  if (IsA(plan, RemotePlan)) ExplainPropertyText("SQL", reinterpret_cast<const RemotePlan*>(plan)->prepared_sql, es);
  if (IsA(plan, NestLoop))
    explain_clauses("Join Filter", reinterpret_cast<const NestLoop*>(plan)->join.joinqual, plan, es);
  explain_clauses("Filter", plan->qual, plan, es);
}

void explain_children(PlanState* node, ExplainState* es) {
  ListCell* cell;
  foreach (cell, node->initPlan) {
    const SubPlanState* init = lfirst_node(SubPlanState, cell);
    explain_node(init->planstate, init->subplan->plan_name, es);
  }
  if (node->lefttree) explain_node(node->lefttree, nullptr, es);
  if (node->righttree) explain_node(node->righttree, nullptr, es);
  switch (node->type) {
    case T_AppendState:
      for (int i = 0; i < reinterpret_cast<AppendState*>(node)->as_nplans; i++)
        explain_node(reinterpret_cast<AppendState*>(node)->appendplans[i], nullptr, es);
      break;
    case T_SubqueryScanState:
      explain_node(reinterpret_cast<SubqueryScanState*>(node)->subplan, nullptr, es);
      break;
    case T_CustomScanState:
      foreach (cell, reinterpret_cast<CustomScanState*>(node)->custom_ps) {
        explain_node(lfirst_node(PlanState, cell), nullptr, es);
      }
      break;
    default:
      break;
  }
}

/// An extension's node goes first, before its own counters and all below it are read: asked to explain itself, it may
/// fill them in. What it writes is put after them.
void explain_node(PlanState* node, const char* relationship, ExplainState* es) {
  if (node->instrument) end_measured_loop(node->instrument);
  int indent = es->indent;
  if (relationship) {
    appendStringInfoSpaces(es->str, indent * 2);
    appendStringInfo(es->str, "%s\n", relationship);
    es->indent++;
  }
  StringInfo whole = es->str;
  StringInfo own = makeStringInfo();
  int depth = es->indent;
  es->indent += es->indent ? 3 : 1;
  if (node->type == T_CustomScanState) {
    CustomScanState* custom = reinterpret_cast<CustomScanState*>(node);
    es->str = own;
    if (custom->methods->ExplainCustomScan) custom->methods->ExplainCustomScan(custom, NIL, es);
    es->str = whole;
  }
  if (depth) {
    appendStringInfoSpaces(whole, depth * 2);
    appendStringInfoString(whole, "->  ");
  }
  explain_header(node, es);
  explain_details(node, es);
  appendBinaryStringInfo(whole, own->data, own->len);
  explain_children(node, es);
  es->indent = indent;
}

}  // namespace

char* explain_plan(PlannedStmt* statement, PlanState* top, bool analyze) {
  ExplainState es = {};
  es.str = makeStringInfo();
  es.analyze = es.timing = analyze;
  es.costs = true;
  es.rtable = statement->rtable;
  explain_node(top, nullptr, &es);
  return es.str->data;
}

}  // namespace host
