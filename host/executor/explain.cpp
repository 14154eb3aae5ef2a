// EXPLAIN.

#include "host/catalog/entries.hpp"
#include "host/executor/expression_text.hpp"
#include "host/executor/node_kind.hpp"
#include "host/nodes/own_plans.hpp"

void ExplainPropertyText(const char* label, const char* value, ExplainState* es) {
  appendStringInfoSpaces(es->str, es->indent * 2);
  appendStringInfo(es->str, "%s: %s\n", label, value);
}

void ExplainPropertyBool(const char* label, bool value, ExplainState* es) {
  ExplainPropertyText(label, value ? "true" : "false", es);
}

void ExplainPropertyInteger(const char* label, const char* unit, int64 value, ExplainState* es) {
  // A null unit leaves out the space before it as well, so 5 with "kB" gives "5 kB" and without a
  // unit just "5".
  ExplainPropertyText(label, psprintf("%ld%s%s", value, unit ? " " : "", unit ? unit : ""), es);
}

void ExplainPropertyFloat(const char* label, const char* unit, double value, int digits, ExplainState* es) {
  ExplainPropertyText(label, psprintf("%.*f%s%s", digits, value, unit ? " " : "", unit ? unit : ""), es);
}

namespace host {
namespace {

// Declared ahead because `explain_children` calls it for each plan below, and it calls
// `explain_children` in turn.
void explain_node(PlanState* node, const char* relationship, ExplainState* es);

// ---- the head of a node ----

const char* node_name(const Plan* plan) {
  switch (plan->type) {
    case T_Result:
      return "Result";
    case T_Append:
      return "Append";
    case T_NestLoop: {
      JoinType type = as<Join>(plan)->jointype;
      // An inner join has no word for its type; whatever is neither inner, left nor semi is shown
      // as Anti.
      return type == JOIN_INNER ? "Nested Loop"
                                : psprintf("Nested Loop %s Join", type == JOIN_LEFT   ? "Left"
                                                                  : type == JOIN_SEMI ? "Semi"
                                                                                      : "Anti");
    }
    case T_Agg:
      return "Aggregate";
    case T_Sort:
      return "Sort";
    case T_Unique:
      return "Unique";
    case T_Limit:
      return "Limit";
    case T_SeqScan:
      return "Seq Scan";
    case T_SubqueryScan:
      return "Subquery Scan";
    case T_RemotePlan:
      return "Remote Scan";
    case T_CustomScan:
      return psprintf("Custom Scan (%s)", as<CustomScan>(plan)->methods->CustomName);
    default:
      return "???";
  }
}

/// Or null.
const char* scanned_relation(const Plan* plan, const ExplainState* es) {
  // The record of each of these kinds begins with a Scan, which is what makes the cast below
  // valid. A `scanrelid` of 0 means that the node reads no single table, and then there is no name
  // to show.
  bool scan = IsA(plan, SeqScan) || IsA(plan, SubqueryScan) || IsA(plan, RemotePlan) || IsA(plan, CustomScan);
  return scan && as<Scan>(plan)->scanrelid ? rt_fetch(static_cast<int>(as<Scan>(plan)->scanrelid), es->rtable)->eref
                                           : nullptr;
}

void write_text_head(const PlanState* node, int depth, ExplainState* es) {
  const Plan* plan = node->plan;
  // The empty string padded to `depth * 2` yields the indentation. The top node, at depth 0, has
  // neither indentation nor arrow.
  if (depth) appendStringInfo(es->str, "%*s->  ", depth * 2, "");
  appendStringInfoString(es->str, node_name(plan));
  if (const char* relation = scanned_relation(plan, es)) appendStringInfo(es->str, " on %s", relation);
  appendStringInfo(es->str, "  (cost=%.2f..%.2f rows=%.0f width=%d)", plan->startup_cost, plan->total_cost,
                   plan->plan_rows, plan->plan_width);
  if (es->analyze) {
    const Instrumentation* measured = node->instrument;
    // Times and rows are shown as averages per loop, and times in milliseconds: a total of 0.5
    // seconds over 2 loops prints as 250.000. A node that never ran has 0 loops and must not reach
    // the division.
    double loops = measured->nloops;
    if (loops <= 0)
      appendStringInfoString(es->str, " (never executed)");
    else
      appendStringInfo(es->str, " (actual time=%.3f..%.3f rows=%.0f loops=%.0f)", 1000 * measured->startup / loops,
                       1000 * measured->total / loops, measured->ntuples / loops, loops);
  }
  appendStringInfoChar(es->str, '\n');
}

void write_yaml_head(const PlanState* node, int depth, ExplainState* es) {
  // The dash takes two columns, so at depth 1 the key starts in column 4, where the properties at
  // indent 2 start too. YAML needs them aligned to read them as one mapping.
  appendStringInfo(es->str, "%*s- Node Type: %s\n", depth * 2, "", node_name(node->plan));
  if (const char* relation = scanned_relation(node->plan, es)) ExplainPropertyText("Relation Name", relation, es);
  ExplainPropertyFloat("Total Cost", nullptr, node->plan->total_cost, 2, es);
  ExplainPropertyFloat("Plan Rows", nullptr, node->plan->plan_rows, 0, es);
  if (!es->analyze) return;
  // Unlike the text format, this is the sum over the loops, not the average.
  ExplainPropertyFloat("Actual Rows In All", nullptr, node->instrument->ntuples, 0, es);
  ExplainPropertyFloat("Actual Loops", nullptr, node->instrument->nloops, 0, es);
}

// ---- what a node does ----

void explain_clauses(const char* label, const void* clauses, const Plan* plan, ExplainState* es) {
  // Null clauses print no line at all. Columns carry their table's name only in a nested loop,
  // where two inputs meet and may have columns of the same name.
  if (clauses)
    ExplainPropertyText(label, expression_text(as<List>(clauses), " AND ", {es->rtable, plan, IsA(plan, NestLoop)}),
                        es);
}

void explain_keys(const char* label, const Plan* plan, ExplainState* es) {
  const Plan* input = plan->lefttree;
  StringInfo text = makeStringInfo();
  for (SortGroupClause* key : each<SortGroupClause>(as<OrderingPlan>(plan)->keys)) {
    // The key's reference serves as a position, counted from 1, in the target list of the node
    // below. The entry is wrapped in a list because `expression_text` takes one.
    List* column = list_make1(list_nth(input->targetlist, static_cast<int>(key->tleSortGroupRef) - 1));
    bool descending = order_strategy(key->sortop) == BTGreaterStrategyNumber;
    // Nulls come last by default when ascending and first when descending, so only a departure
    // from that is spelled out: a descending key with `nulls_first` false gets NULLS LAST, an
    // ascending one with it true gets NULLS FIRST.
    const char* nulls = key->nulls_first == descending ? "" : key->nulls_first ? " NULLS FIRST" : " NULLS LAST";
    appendStringInfo(text, "%s%s%s%s", text->len ? ", " : "", expression_text(column, "", {es->rtable, input, false}),
                     descending ? " DESC" : "", nulls);
  }
  // An aggregate without grouping has no keys and so gets no line.
  if (text->len) ExplainPropertyText(label, text->data, es);
}

void explain_details(const PlanState* node, ExplainState* es) {
  const Plan* plan = node->plan;
  if (auto result = if_is(Result, plan)) explain_clauses("One-Time Filter", result->resconstantqual, plan, es);
  if (auto remote = if_is(RemotePlan, plan)) ExplainPropertyText("SQL", remote->prepared_sql, es);
  if (auto loop = if_is(NestLoop, plan)) explain_clauses("Join Filter", loop->join.joinqual, plan, es);
  if (IsA(plan, Sort)) explain_keys("Sort Key", plan, es);
  if (IsA(plan, Agg)) explain_keys("Group Key", plan, es);
  // The plan lists all children, the state only those that were started: 5 plans with 2 states
  // print 3. When every child is ruled out, one is still started, so the same 5 plans print 4.
  if (auto append = if_is(Append, plan))
    if (int removed = list_length(append->appendplans) - as<AppendState>(node)->as_nplans)
      ExplainPropertyInteger("Subplans Removed", nullptr, removed, es);
  explain_clauses("Filter", plan->qual, plan, es);
}

// ---- the tree ----

List* children_of(const PlanState* node) {
  // The order here is the order of printing. Nodes that keep their inputs outside `lefttree` and
  // `righttree` have them added from their own state records; for an extension's node, that is
  // whatever it has put into `custom_ps`.
  List* children = NIL;
  for (PlanState* child : {node->lefttree, node->righttree})
    if (child) children = lappend(children, child);
  if (auto append = if_is(AppendState, node))
    for (int i = 0; i < append->as_nplans; i++) children = lappend(children, append->appendplans[i]);
  if (auto scan = if_is(SubqueryScanState, node)) children = lappend(children, scan->subplan);
  if (auto custom = if_is(CustomScanState, node)) children = joined(children, custom->custom_ps);
  return children;
}

/// The sub-plans that the node runs for its rows, each once.
List* subplans_of(const Plan* plan) {
  // Besides the target list and the filter, a nested loop's join clauses and a Result's one-time
  // filter can hold sub-plans, so they are searched as well.
  List *exprs = list_make2(plan->targetlist, plan->qual), *found = NIL;
  if (auto loop = if_is(NestLoop, plan)) exprs = lappend(exprs, loop->join.joinqual);
  if (auto result = if_is(Result, plan)) exprs = lappend(exprs, result->resconstantqual);
  walk(exprs, [&found](Node* node) {
    if (IsA(node, SubPlan) && !list_member(found, node)) found = lappend(found, node);
    return true;
  });
  return found;
}

void explain_children(const PlanState* node, ExplainState* es) {
  List *subplans = joined(node->plan->initPlan, subplans_of(node->plan)), *children = children_of(node);
  // The key is written only when an entry will follow, since a bare "Plans:" would stand for a
  // null value in YAML.
  if (es->format == EXPLAIN_FORMAT_YAML && (subplans || children))
    appendStringInfo(es->str, "%*sPlans:\n", es->indent * 2, "");
  // A `plan_id` counts from 1, the list of states from 0. The sub-plan's name goes along as the
  // relationship, which lets a reader match it with the expression that mentions it.
  for (SubPlan* subplan : each<SubPlan>(subplans))
    explain_node(list_nth_node(PlanState, node->state->es_subplanstates, subplan->plan_id - 1), subplan->plan_name, es);
  for (PlanState* child : each<PlanState>(children)) explain_node(child, nullptr, es);
}

/// What an extension has to say about its node.
const char* ask_extension(PlanState* node, ExplainState es) {
  CustomScanState* custom = if_is(CustomScanState, node);
  if (!custom || !custom->methods->ExplainCustomScan) return "";
  es.str = makeStringInfo();
  custom->methods->ExplainCustomScan(custom, NIL, &es);
  return es.str->data;
}

/// An extension's node goes first, before its own counters and all below it are read: asked to explain itself, it may
/// fill them in. What it writes is put after them.
void explain_node(PlanState* node, const char* relationship, ExplainState* es) {
  // The heads print the figures of finished loops, so the loop in progress has to be closed before
  // they are written.
  if (node->instrument) end_measured_loop(node->instrument);
  bool text = es->format == EXPLAIN_FORMAT_TEXT;
  int indent = es->indent;
  // In text, a sub-plan's name gets a line of its own and the node moves one level below it; YAML
  // writes the name as a property after the head instead.
  if (relationship && text) appendStringInfo(es->str, "%*s%s\n", es->indent++ * 2, "", relationship);
  int depth = es->indent;
  // The arrow and its spaces take up two levels, so a text node below the top needs 3 for its
  // properties to stand two columns right of its name: at depth 1 the name starts in column 6 and
  // they start in column 8.
  es->indent += text && depth ? 3 : 1;
  const char* extension = ask_extension(node, *es);
  (text ? write_text_head : write_yaml_head)(node, depth, es);
  if (relationship && !text) ExplainPropertyText("Subplan Name", relationship, es);
  explain_details(node, es);
  appendStringInfoString(es->str, extension);
  explain_children(node, es);
  // Put back for the next sibling, as everything below has been written at deeper levels.
  es->indent = indent;
}

}  // namespace

char* explain_plan(PlanState* top, ExplainFormat format) {
  ExplainState es = {};
  es.str = makeStringInfo();
  // Whether the query was measured decides this, because the heads read `instrument` without a
  // test when `analyze` is set.
  es.analyze = top->state->es_instrument;
  es.format = format;
  es.rtable = top->state->es_range_table;
  explain_node(top, nullptr, &es);
  return es.str->data;
}

}  // namespace host
