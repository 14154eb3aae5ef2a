// A query's clauses from its outputs on, and unions.

#include "host/sql/analyse.hpp"

#include "host/base/protect.hpp"
#include "host/catalog/tables.hpp"
#include "host/sql/coercion.hpp"
#include "host/sql/scope.hpp"

namespace host {
namespace {

// A cast is named after what it casts, however deeply nested: `price::text` is still `price`.
const char* default_name(const Term& term) {
  if (term.kind == Term::Cast) return default_name(term.args[0]);
  return term.kind == Term::Column || term.kind == Term::Call ? term.text.c_str() : "?column?";
}

// ---- GROUP BY and ORDER BY ----

/// The output that a key names or counts, or null.
TargetEntry* find_output(const Term& key, const Query* query) {
  TargetEntry* found = nullptr;
  for (TargetEntry* entry : each<TargetEntry>(output_columns(query))) {
    // Compared as texts, so `2` finds the second output, while `02` or `1.5` finds none and ends
    // in the ERROR below.
    if (key.kind == Term::Number && key.text == psprintf("%d", entry->resno)) return entry;
    if (key.kind != Term::Column || !key.qualifier.empty() || key.text != entry->resname) continue;
    // Two outputs of one name are fine while they compute the same, as in `SELECT a, a ... ORDER
    // BY a`. The first is taken.
    if (found && !equal(found->expr, entry->expr))
      ereport(ERROR, (errcode(ERRCODE_AMBIGUOUS_COLUMN), errmsg("output \"%s\" is ambiguous", entry->resname)));
    if (!found) found = entry;
  }
  // A bare number is always a position here, so it never falls through to become a constant key.
  if (key.kind == Term::Number)
    ereport(ERROR, (errcode(ERRCODE_UNDEFINED_COLUMN), errmsg("position %s is not in select list", key.text.c_str())));
  return found;
}

/// The entry that computes the key; a junk one is added where there is none.
TargetEntry* find_or_add_entry(const Term& key, const Scope& scope) {
  Query* query = scope.level.query;
  // The target list of a union describes the columns of its result, so there is no row of FROM
  // from which another key could be computed.
  if (query->setOperations)
    ereport(ERROR, (errcode(ERRCODE_FEATURE_NOT_SUPPORTED), errmsg("a union can be ordered by its columns only")));
  Expr* value = resolve(key, scope);
  // The search includes junk entries, so a key that GROUP BY has added serves ORDER BY as well.
  for (TargetEntry* entry : each<TargetEntry>(query->targetList))
    if (equal(entry->expr, value)) return entry;
  query->targetList = append_entry(query->targetList, value);
  auto junk = as<TargetEntry>(llast(query->targetList));
  // Junk is computed for grouping or sorting, but `output_columns` leaves it out.
  junk->resjunk = true;
  return junk;
}

// The entry's own number is its reference, so GROUP BY and ORDER BY agree on it without a counter.
// A key that is already there adds nothing: `ORDER BY a, a DESC` sorts by `a` ascending, since the
// second can't change the order.
List* add_key(List* clauses, TargetEntry* entry, bool descending = false, bool nulls_first = false) {
  entry->ressortgroupref = entry->resno;
  if (get_sortgroupref_clause_noerr(entry->ressortgroupref, clauses)) return clauses;
  return lappend(clauses, make_sort_clause(entry->ressortgroupref, type_of(entry->expr), descending, nulls_first));
}

/// Here a name is a column of FROM before it is an output.
void add_group_by(const Select& select, const Scope& scope) {
  Query* query = scope.level.query;
  for (const Term& key : select.group_by) {
    // With `SELECT lower(name) AS name ... GROUP BY name`, the groups are those of the column, not
    // of the output.
    bool is_input = key.kind == Term::Column && find_columns(scope, key.qualifier, key.text);
    TargetEntry* entry = is_input ? nullptr : find_output(key, query);
    if (!entry) entry = find_or_add_entry(key, scope.in("GROUP BY"));
    // `scope.in` stops aggregates only in keys resolved here. A key like `GROUP BY 1` can lead to
    // an output resolved earlier, with an aggregate in it. The walk stays out of subselects, which
    // may have aggregates of their own.
    walk(entry->expr, [](Node* node) {
      if (IsA(node, Aggref))
        ereport(ERROR, (errcode(ERRCODE_GROUPING_ERROR), errmsg("aggregate functions are not allowed in GROUP BY")));
      return !IsA(node, SubLink);
    });
    query->groupClause = add_key(query->groupClause, entry);
  }
}

void add_order_by(const Select& select, const Scope& scope) {
  Query* query = scope.level.query;
  for (const Select::OrderKey& key : select.order_by) {
    // Unlike in GROUP BY, an output's name goes before a column of FROM.
    TargetEntry* entry = find_output(key.value, query);
    if (!entry) entry = find_or_add_entry(key.value, scope);
    query->sortClause = add_key(query->sortClause, entry, key.descending, key.nulls_first);
  }
}

/// Whether the keys include the primary key of that entry, which settles all its columns.
bool has_primary_key_of(const Query* query, List* keys, Index index) {
  const RangeTblEntry* entry = rt_fetch(index, query->rtable);
  if (entry->rtekind != RTE_RELATION) return false;
  Bitmapset* grouped = nullptr;
  // Keys can be any expressions, despite the type in the loop. Only plain columns of this entry,
  // at this query level, count.
  for (Var* key : each<Var>(keys))
    if (IsA(key, Var) && key->varno == index && key->varlevelsup == 0) grouped = bms_add_member(grouped, key->varattno);
  for (Relation candidate : each<RelationData>(table(entry->relid)->indexes)) {
    const FormData_pg_index* form = candidate->rd_index;
    // Starting from `indisprimary` rules out indexes that are merely unique. Then each key column
    // must be grouped: for a primary key (a, b), grouping by `a` alone isn't enough.
    bool covered = form->indisprimary;
    for (int i = 0; i < form->indnkeyatts; i++) covered &= bms_is_member(form->indkey.values[i], grouped);
    if (covered) return true;
  }
  return false;
}

/// Outside of aggregates, a grouped query may name only what is the same for a whole group.
void check_grouped(const Query* query, const void* expr) {
  List* keys = get_sortgrouplist_exprs(query->groupClause, query->targetList);
  walk(expr, [=](Node* node) {
    // A match with a whole key ends the descent. With `GROUP BY lower(a)`, the output `lower(a)`
    // passes, while a bare `a` is reached below and refused.
    if (IsA(node, Aggref) || list_member(keys, node)) return false;
    // Only the left side of an IN belongs to this query level; the subselect is a query with its
    // own grouping.
    if (auto sublink = if_is(SubLink, node)) {
      check_grouped(query, sublink->testexpr);
      return false;
    }
    // A column from an outer query has one value during the whole run of this query, so it needs
    // no key.
    if (auto var = if_is(Var, node); var && var->varlevelsup == 0 && !has_primary_key_of(query, keys, var->varno))
      ereport(ERROR, (errcode(ERRCODE_GROUPING_ERROR),
                      errmsg("column \"%s\" must appear in the GROUP BY clause or be used in an aggregate function",
                             column_name(rt_fetch(var->varno, query->rtable), var->varattno))));
    return true;
  });
}

// With no visible tables, the count can't name a column of its own query, which has no single row
// to take it from. Names of outer queries still resolve. A missing clause gives null.
Node* resolve_count(const std::optional<Term>& count, const Scope& scope) {
  if (!count) return nullptr;
  return as<Node>(coerce(resolve(*count, {scope.level, scope.outer, nullptr, "LIMIT and OFFSET"}, INT8OID), INT8OID));
}

// ---- unions ----

/// A union or one of its leaves, with its columns as the union above sees them.
struct Operand {
  Node* node;
  List* columns;  // TargetEntry
};

Operand add_union(const Select& select, const Scope& scope);

// A plain union inside a union becomes a branch of the same tree. One with its own ORDER BY, LIMIT
// or OFFSET must be computed apart, so it becomes a subquery like any simple SELECT.
Operand add_operand(const Select& select, const Scope& scope) {
  if (!select.sides.empty() && select.order_by.empty() && !select.limit && !select.offset)
    return add_union(select, scope);
  Query *query = scope.level.query, *leaf = analyse_subselect(select, scope);
  // The alias is numbered by the entry's place in the range table: `*SELECT* 1`, `*SELECT* 2` and
  // so on.
  const char* alias = psprintf("*SELECT* %d", list_length(query->rtable) + 1);
  return {as<Node>(add_subquery(query, leaf, alias)), output_columns(leaf)};
}

Operand add_union(const Select& select, const Scope& scope) {
  // The left side is finished before the right one starts, so the leaves enter the range table in
  // the order of the text.
  Operand left = add_operand(select.sides[0], scope), right = add_operand(select.sides[1], scope);
  if (list_length(left.columns) != list_length(right.columns))
    ereport(ERROR, (errcode(ERRCODE_SYNTAX_ERROR), errmsg("each UNION query must have the same number of columns")));
  SetOperationStmt* op = makeNode(SetOperationStmt);
  *op = {T_SetOperationStmt, SETOP_UNION, select.all, left.node, right.node, NIL, NIL, NIL};
  List* columns = NIL;
  for (TargetEntry* column : each<TargetEntry>(left.columns)) {
    const Expr *a = column->expr, *b = list_nth_node(TargetEntry, right.columns, column->resno - 1)->expr;
    Oid type = common_type(type_of(a), type_of(b), "UNION"),
        collation = common_collation(collation_of(a), collation_of(b));
    // A type modifier survives only if both sides have the same type and modifier; otherwise -1
    // leaves the length or precision open.
    int32 typmod = type_of(a) == type_of(b) && typmod_of(a) == typmod_of(b) ? typmod_of(a) : -1;
    op->colTypes = lappend_oid(op->colTypes, type);
    op->colTypmods = lappend_int(op->colTypmods, typmod);
    op->colCollations = lappend_oid(op->colCollations, collation);
    // Entry number 0 is in no range table: the column stands for the union's result. Its name
    // comes from the left side.
    columns = append_entry(columns, makeVar(0, column->resno, type, typmod, collation, 0), column->resname);
  }
  return {as<Node>(op), columns};
}

// ---- queries ----

Query* analyse_level(const Select& select, const std::vector<Parameter>& parameters, const Scope* outer) {
  // The order of the steps counts. FROM gives the names that the other clauses use, and the target
  // list must exist before GROUP BY and ORDER BY look for their keys in it. Every scope of this
  // query refers to the same `level`, so what one clause records there is seen by the rest.
  Query* query = makeNode(Query);
  Level level = {query, parameters};
  Scope scope = {level, outer};
  if (select.sides.empty()) {
    if (select.from) query->jointree = add_source(*select.from, scope);
    query->quals = resolve_conditions(select.where, scope.in("WHERE"), &query->jointree);
    query->targetList = resolve_outputs(select, scope);
    add_group_by(select, scope);
    query->havingQual = as<Node>(resolve_conditions(select.having, scope));
  } else {
    Operand whole = add_union(select, scope);
    query->setOperations = whole.node;
    query->targetList = whole.columns;
  }
  add_order_by(select, scope);
  query->limitCount = resolve_count(select.limit, scope);
  query->limitOffset = resolve_count(select.offset, scope);
  // Done last, so that junk entries added by ORDER BY are checked too.
  if (is_grouped(query)) check_grouped(query, list_make2(query->targetList, query->havingQual));
  return query;
}

}  // namespace

List* resolve_outputs(const Select& select, const Scope& scope) {
  List* tlist = NIL;
  for (const auto& [value, name] : select.outputs) {
    if (value.kind != Term::AllColumns) {
      tlist = append_entry(tlist, resolve(value, scope), name.empty() ? default_name(value) : name.c_str());
      continue;
    }
    List* columns = find_columns(scope, value.qualifier, "");
    // A `*` that finds no columns is an ERROR without a FROM or with an unknown alias. A plain `*`
    // over a table that has no columns gives an empty list.
    if (!columns && (!scope.visible || !value.qualifier.empty()))
      ereport(ERROR,
              (errcode(ERRCODE_UNDEFINED_TABLE), errmsg("no table for the * at position %d", value.location + 1)));
    for (TargetEntry* column : each<TargetEntry>(columns)) tlist = append_entry(tlist, column->expr, column->resname);
  }
  return tlist;
}

// Junk is added behind the outputs, so the entries given here are numbered from 1 without gaps.
// `add_union` relies on that to pair its columns.
List* output_columns(const Query* query) {
  List* columns = NIL;
  for (TargetEntry* entry : each<TargetEntry>(query->targetList))
    if (!entry->resjunk) columns = lappend(columns, entry);
  return columns;
}

TargetEntry* only_column(List* columns) {
  if (list_length(columns) != 1)
    ereport(ERROR, (errcode(ERRCODE_SYNTAX_ERROR), errmsg("subquery must return only one column")));
  return linitial_node(TargetEntry, columns);
}

// The outer scope lets the subselect name columns of the queries around it; the parameters are
// common to all levels.
Query* analyse_subselect(const Select& select, const Scope& outer) {
  return analyse_level(select, outer.level.parameters, &outer);
}

Query* analyse(const std::string& sql, const std::vector<Parameter>& parameters) {
  Select select = read_select(sql);
  Query* query = nullptr;
  protect([&] { query = analyse_level(select, parameters, nullptr); });
  return query;
}

}  // namespace host
