// The join tree of a query: its FROM, and the sub-selects of its WHERE that become semi and anti joins.

#include <algorithm>
#include <utility>

#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/sql/coercion.hpp"
#include "host/sql/scope.hpp"

namespace host {
namespace {

RangeTblRef* add_entry(Query* query, RangeTblEntry* entry) {
  query->rtable = lappend(query->rtable, entry);
  RangeTblRef* reference = makeNode(RangeTblRef);
  reference->rtindex = list_length(query->rtable);
  return reference;
}

RangeTblRef* add_table(Query* query, const Source& source) {
  const Table* relation = find_table(source.table);
  RangeTblEntry* entry = makeNode(RangeTblEntry);
  entry->rtekind = RTE_RELATION;
  entry->relid = relation->rd_id;
  entry->relkind = relation->rd_rel->relkind;
  entry->inh = relation->partitions != nullptr;
  entry->eref = pstrdup(source.alias.empty() ? RelationGetRelationName(relation) : source.alias.c_str());
  return add_entry(query, entry);
}

RangeTblRef* add_subselect(const Source& source, const Scope& scope) {
  Query* query = scope.level.query;
  Query* subquery =
      analyse_subselect(*source.select, {scope.level, scope.outer, source.lateral ? scope.visible : nullptr});
  return add_subquery(query, subquery, source.alias.c_str());
}

JoinExpr* make_join(JoinType type, Node* left) {
  JoinExpr* join = makeNode(JoinExpr);
  join->jointype = type;
  join->larg = left;
  return join;
}

// ---- sub-selects as joins ----

bool has_aggregate(const Term& term) {
  return (term.kind == Term::Call && is_aggregate(term.text.c_str())) || std::ranges::any_of(term.args, has_aggregate);
}

/// Whether it has a row for each row of its FROM that passes its WHERE.
bool is_plain(const Select& select) {
  return select.from && select.group_by.empty() && !select.having && select.order_by.empty() && !select.limit &&
         !select.offset && std::ranges::none_of(select.outputs, has_aggregate, &Select::Output::value);
}

/// Fills in the right side and the conditions of the join for an EXISTS or IN. The tables of a plain sub-select become
/// the query's own. False unless the conditions, and only they, refer to the left side, and nothing to other entries.
bool build_right_side(JoinExpr* join, const Term& test, const Scope& scope) {
  Level& level = scope.level;
  const Select& select = *test.select;
  Scope inner = {level, &scope};
  if (is_plain(select)) {
    join->rarg = add_source(*select.from, inner);
  } else if (test.kind == Term::In) {
    join->rarg = as<Node>(add_subquery(level.query, analyse_subselect(select, scope), "ANY_subquery"));
    inner.visible = relations_in(join->rarg);
  } else {
    return false;
  }
  if (!bms_is_subset(level.referenced, inner.visible)) return false;

  if (is_plain(select)) join->quals = resolve_conditions(select.where, inner.in("WHERE"), &join->rarg);
  List* columns = is_plain(select) ? resolve_outputs(select, inner) : find_columns(inner, "", "");
  if (test.kind == Term::In) {
    Expr* column = only_column(columns)->expr;
    join->quals = lappend(join->quals, make_operator("=", resolve(test.args[0], scope, type_of(column)), column));
  }
  return bms_overlap(level.referenced, relations_in(join->larg)) &&
         bms_is_subset(level.referenced, relations_in(as<Node>(join)));
}

/// Puts the join that does what the condition says on top of the tree, if there is one.
bool join_subselect(const Term& condition, const Scope& scope, Node** jointree) {
  bool anti = condition.kind == Term::Not && condition.args[0].kind == Term::Exists;
  if (!anti && condition.kind != Term::Exists && condition.kind != Term::In) return false;
  Level& level = scope.level;
  int entries = list_length(level.query->rtable);
  Relids referenced = std::exchange(level.referenced, nullptr);
  JoinExpr* join = make_join(anti ? JOIN_ANTI : JOIN_SEMI, *jointree);
  bool built = build_right_side(join, anti ? condition.args[0] : condition, scope);
  if (built)
    *jointree = as<Node>(join);
  else
    level.query->rtable = list_truncate(level.query->rtable, entries);
  level.referenced = built ? bms_union(referenced, level.referenced) : referenced;
  return built;
}

List* add_conditions(List* quals, const Term& condition, const Scope& scope, Node** jointree) {
  if (condition.kind == Term::And) {
    for (const Term& part : condition.args) quals = add_conditions(quals, part, scope, jointree);
    return quals;
  }
  if (jointree && *jointree && join_subselect(condition, scope, jointree)) return quals;
  return lappend(quals, resolve_condition(condition, scope));
}

}  // namespace

RangeTblRef* add_subquery(Query* query, Query* subquery, const char* alias) {
  RangeTblEntry* entry = makeNode(RangeTblEntry);
  entry->rtekind = RTE_SUBQUERY;
  entry->subquery = subquery;
  entry->eref = pstrdup(alias);
  return add_entry(query, entry);
}

Node* add_source(const Source& source, Scope& scope) {
  if (source.sides.empty()) {
    RangeTblRef* reference = source.select ? add_subselect(source, scope) : add_table(scope.level.query, source);
    scope.visible = bms_add_member(scope.visible, reference->rtindex);
    return as<Node>(reference);
  }
  JoinExpr* join = make_join(source.left ? JOIN_LEFT : JOIN_INNER, add_source(source.sides[0], scope));
  join->rarg = add_source(source.sides[1], scope);
  if (source.on)
    join->quals =
        resolve_conditions(source.on, {scope.level, scope.outer, relations_in(as<Node>(join)), "JOIN conditions"});
  return as<Node>(join);
}

List* resolve_conditions(const std::optional<Term>& condition, const Scope& scope, Node** jointree) {
  return condition ? add_conditions(NIL, *condition, scope, jointree) : NIL;
}

}  // namespace host
