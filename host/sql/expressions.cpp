// From terms to expressions.

#include <charconv>

#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/sql/coercion.hpp"
#include "host/sql/scope.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

// ---- columns ----

List* columns_of(Index index, const RangeTblEntry* entry) {
  // Each call builds new `Var` nodes at level 0, which `resolve_column` may then change without
  // touching another expression. A subquery shows its outputs but not its junk.
  List* columns = NIL;
  if (entry->rtekind == RTE_SUBQUERY) {
    for (TargetEntry* column : each<TargetEntry>(output_columns(entry->subquery)))
      columns = append_entry(columns, makeVarFromTargetEntry(index, column), column->resname);
    return columns;
  }
  TupleDesc row = table(entry->relid)->rd_att;
  for (const FormData_pg_attribute& column : std::span(row->attrs, row->natts)) {
    Var* var = makeVar(index, column.attnum, column.atttypid, column.atttypmod, column.attcollation, 0);
    columns = append_entry(columns, var, NameStr(column.attname));
  }
  return columns;
}

Expr* resolve_column(const Term& term, const Scope& scope) {
  const char* name = psprintf("%s%s%s", term.qualifier.c_str(), term.qualifier.empty() ? "" : ".", term.text.c_str());
  Index levels_up = 0;
  // The search goes from the innermost scope outwards and stops at the first that knows the name,
  // so an inner column hides an outer one. Only two matches within one scope are ambiguous.
  for (const Scope* place = &scope; place; place = place->outer) {
    if (List* found = find_columns(*place, term.qualifier, term.text)) {
      if (list_length(found) > 1)
        ereport(ERROR, (errcode(ERRCODE_AMBIGUOUS_COLUMN), errmsg("column reference \"%s\" is ambiguous", name)));
      Var* var = as<Var>(linitial_node(TargetEntry, found)->expr);
      var->varlevelsup = levels_up;
      var->location = term.location;
      // Noted at the level that owns the table, even if a subselect further in names the column.
      place->level.referenced = bms_add_member(place->level.referenced, var->varno);
      return &var->xpr;
    }
    // Several scopes can belong to one query, so only a step to another `level` counts. A column
    // found two queries further out gets `varlevelsup` 2.
    levels_up += place->outer && &place->outer->level != &place->level;
  }
  ereport(ERROR, (errcode(ERRCODE_UNDEFINED_COLUMN), errmsg("column \"%s\" does not exist", name)));
}

// ---- literals and parameters ----

bool is_untyped(const Term& term) { return term.kind == Term::String || term.kind == Term::Null; }

Expr* make_literal(const Term& term, Typed type) {
  const FormData_pg_type* row = type_row(type.type);
  bool null = term.kind == Term::Null;
  // A NULL has no text to read, so the type's input isn't called for it.
  Datum value = null ? 0 : input_value(type.type, type.typmod, term.text.c_str());
  return &makeConst(type.type, type.typmod, row->typcollation, row->typlen, value, null, row->typbyval)->xpr;
}

template <typename Integer>
bool fits(const std::string& text) {
  Integer value;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // The number must fit and the text must end where it does. `3000000000` is too large for int32
  // but fits int64; `1.5` stops at the point and fits neither, so `number_type` makes it NUMERIC.
  return error == std::errc{} && !*end;
}

Oid number_type(const std::string& text) {
  return fits<int32>(text) ? INT4OID : fits<int64>(text) ? INT8OID : NUMERICOID;
}

Expr* resolve_parameter(const Term& term, const Scope& scope) {
  // A number too large for an int becomes 0 and is refused with the rest. Numbers count from 1, so
  // `$2` is the element at index 1.
  int number = fits<int>(term.text) ? std::stoi(term.text) : 0;
  if (number < 1 || number > std::ssize(scope.level.parameters))
    ereport(ERROR, (errcode(ERRCODE_UNDEFINED_PARAMETER), errmsg("there is no parameter $%s", term.text.c_str())));
  Typed type = parse_type(scope.level.parameters[number - 1].type);
  // The value stays out of the tree, which keeps only the number and type of the parameter.
  return &make_param(PARAM_EXTERN, number, type.type, type.typmod, type_row(type.type)->typcollation)->xpr;
}

Expr* resolve_cast(const Term& term, const Scope& scope) {
  Typed type = parse_type(term.text);
  const Term& value = term.args[0];
  // Such a literal is read directly as the target type, with its modifier. `1.5::numeric(10,2)` is
  // thus one constant, without a cast at run time.
  if (is_untyped(value) || (value.kind == Term::Number && type.type == NUMERICOID)) return make_literal(value, type);
  // `coerce` takes no modifier, so a length or precision would be lost without a word.
  if (type.typmod >= 0)
    ereport(ERROR,
            (errcode(ERRCODE_FEATURE_NOT_SUPPORTED), errmsg("only a literal can be cast to %s", term.text.c_str())));
  return coerce(resolve(value, scope), type.type);
}

// ---- operators and calls ----

Expr* resolve_operator(const Term& term, const Scope& scope) {
  const Term &first = term.args[0], &second = term.args[1];
  // A string or NULL has no type of its own and takes that of the other operand. In `id = '7'` the
  // text is read as the type of `id`; in `'7' = id` the left side has to wait until the right one
  // is resolved.
  Expr* left = is_untyped(first) ? nullptr : resolve(first, scope);
  Expr* right = resolve(second, scope, operand_type(type_of(left)));
  if (!left) left = resolve(first, scope, operand_type(type_of(right)));
  return make_operator(term.text.c_str(), left, right);
}

// Two passes are needed, as an untyped argument can come before the one that settles the type. The
// first resolves the typed arguments and leaves null in the place of the others; the second casts
// the former and reads the latter as the common type.
Expr* resolve_coalesce(const Term& term, const Scope& scope) {
  List* typed = NIL;
  Oid type = InvalidOid;
  for (const Term& argument : term.args) {
    Expr* value = is_untyped(argument) ? nullptr : resolve(argument, scope);
    if (value) type = type ? common_type(type, type_of(value), "COALESCE") : type_of(value);
    typed = lappend(typed, value);
  }
  CoalesceExpr* coalesce = makeNode(CoalesceExpr);
  // With strings and NULLs alone there is no common type. `resolve` falls back to text for them,
  // and so does the result.
  coalesce->coalescetype = type ? type : Oid{TEXTOID};
  coalesce->location = term.location;
  for (Expr* value : each<Expr>(typed)) {
    // Each round appends one argument, so the length of the list so far is the index of the
    // present term.
    value = value ? coerce(value, type) : resolve(term.args[list_length(coalesce->args)], scope, type);
    coalesce->coalescecollid = common_collation(coalesce->coalescecollid, collation_of(value));
    coalesce->args = lappend(coalesce->args, value);
  }
  return &coalesce->xpr;
}

/// One of outer columns alone would belong to the query that has them.
void refuse_outer_aggregate(const Expr* argument) {
  bool own = false, outer = false;
  walk(argument, [&](Node* node) {
    if (auto var = if_is(Var, node)) (var->varlevelsup ? outer : own) = true;
    return !IsA(node, SubLink);
  });
  if (outer && !own)
    ereport(ERROR,
            (errcode(ERRCODE_FEATURE_NOT_SUPPORTED), errmsg("an aggregate must read a column of its own query")));
}

/// Without an argument it is one of all rows.
Expr* make_aggregate(const Term& term, const FunctionRow& function, Expr* argument, const Scope& scope) {
  // Holds the name of the clause that forbids aggregates, for the message, or null where they are
  // allowed.
  if (scope.without_aggregates)
    ereport(ERROR, (errcode(ERRCODE_GROUPING_ERROR),
                    errmsg("aggregate functions are not allowed in %s", scope.without_aggregates)));
  scope.level.query->hasAggs = true;
  Aggref* call = makeNode(Aggref);
  call->aggfnoid = function.oid;
  call->aggtype = function.prorettype;
  call->aggstar = !argument;
  call->location = term.location;
  if (!argument) return &call->xpr;
  refuse_outer_aggregate(argument);
  call->inputcollid = collation_of(argument);
  if (type_row(call->aggtype)->typcollation) call->aggcollid = call->inputcollid;
  call->aggargtypes = list_make1_oid(type_of(argument));
  call->args = append_entry(NIL, argument);
  // The argument is the only entry of its list, so reference 1 is free. The entry and the sort
  // clause must carry the same one.
  if (term.distinct)
    call->aggdistinct =
        list_make1(make_sort_clause(linitial_node(TargetEntry, call->args)->ressortgroupref = 1, type_of(argument)));
  return &call->xpr;
}

Expr* resolve_call(const Term& term, const Scope& scope) {
  // `coalesce(DISTINCT ...)` isn't caught here and ends below as a function that doesn't exist.
  if (term.text == "coalesce" && !term.distinct) return resolve_coalesce(term, scope);
  const char* name = term.text.c_str();
  // Relies on the term having at least one argument; for `count(*)` that is the star itself.
  bool aggregate = is_aggregate(name), all_rows = term.args[0].kind == Term::AllColumns && !term.distinct;
  // The scope for an aggregate's argument forbids aggregates, so `sum(count(x))` is refused while
  // the inner call is resolved.
  Expr* argument = all_rows ? nullptr : resolve(term.args[0], aggregate ? scope.in("an aggregate") : scope);
  // Functions are found by the operand type of their argument, so it is cast to that first.
  // `count` only asks whether there is a value and keeps the type.
  if (argument && term.text != "count") argument = coerce(argument, operand_type(type_of(argument)));
  const FunctionRow* function = find_function(name, type_of(argument));
  if (!function || term.args.size() > 1 || (term.distinct && !aggregate))
    ereport(ERROR, (errcode(ERRCODE_UNDEFINED_FUNCTION),
                    errmsg("function %s(%s%s%s) does not exist", name, term.distinct ? "DISTINCT " : "",
                           argument ? long_type_name(type_of(argument)) : "*", term.args.size() > 1 ? ", ..." : "")));
  return aggregate ? make_aggregate(term, *function, argument, scope) : make_call(function->oid, argument);
}

Expr* resolve_connective(BoolExprType type, const Term& term, const Scope& scope) {
  List* args = NIL;
  for (const Term& argument : term.args) args = lappend(args, resolve_condition(argument, scope));
  return makeBoolExpr(type, args, term.location);
}

Expr* resolve_null_test(NullTestType type, const Term& term, const Scope& scope) {
  NullTest* test = makeNode(NullTest);
  *test = {{T_NullTest}, resolve(term.args[0], scope), type, term.location};
  return &test->xpr;
}

Expr* resolve_subselect(SubLinkType type, const Term& term, const Scope& scope) {
  SubLink* sublink = makeNode(SubLink);
  *sublink = {{T_SubLink}, type, nullptr, analyse_subselect(*term.select, scope), term.location};
  // EXISTS asks only for rows, so the subselect may have any number of columns.
  if (type == EXISTS_SUBLINK) return &sublink->xpr;
  const Expr* column = only_column(output_columns(sublink->subselect))->expr;
  if (type == ANY_SUBLINK) {
    // For IN, parameter 1 stands for the subselect's column in the row being compared. The test is
    // an ordinary `=`, so the two sides may differ in type as far as `make_operator` allows, and a
    // string on the left is read as the column's type.
    Param* value = make_param(PARAM_SUBLINK, 1, type_of(column), typmod_of(column), collation_of(column));
    sublink->testexpr = as<Node>(make_operator("=", resolve(term.args[0], scope, type_of(column)), &value->xpr));
  }
  return &sublink->xpr;
}

}  // namespace

// Gives every match, so the callers decide whether several are an ambiguity or, with an empty
// name, the columns of a star. An empty alias matches all visible tables.
List* find_columns(const Scope& scope, std::string_view alias, std::string_view name) {
  List* found = NIL;
  for (int index : members(scope.visible)) {
    const RangeTblEntry* entry = rt_fetch(index, scope.level.query->rtable);
    if (!alias.empty() && alias != entry->eref) continue;
    for (TargetEntry* column : each<TargetEntry>(columns_of(index, entry)))
      if (name.empty() || name == column->resname) found = lappend(found, column);
  }
  return found;
}

Expr* resolve_condition(const Term& term, const Scope& scope) {
  // The expected type helps only untyped literals: `WHERE NULL` becomes a boolean NULL. Nothing is
  // cast, so `WHERE 1` is an INT4 and is refused.
  Expr* condition = resolve(term, scope, BOOLOID);
  if (type_of(condition) != BOOLOID)
    ereport(ERROR,
            (errcode(ERRCODE_DATATYPE_MISMATCH), errmsg("the condition at position %d must be of type boolean, not %s",
                                                        term.location + 1, long_type_name(type_of(condition)))));
  return condition;
}

// `expected` is a hint for strings and NULLs alone. The other kinds ignore it, so a caller that
// needs a certain type must check or coerce the result.
Expr* resolve(const Term& term, const Scope& scope, Oid expected) {
  switch (term.kind) {
    case Term::Column:
      return resolve_column(term, scope);
    case Term::AllColumns:
      // A star that has a meaning is handled before it gets here, by `resolve_outputs` or
      // `resolve_call`. Any other leads to the syntax error below.
      break;
    case Term::Number:
      return make_literal(term, {number_type(term.text), -1});
    case Term::String:
    case Term::Null:
      return make_literal(term, {expected ? expected : Oid{TEXTOID}, -1});
    case Term::Parameter:
      return resolve_parameter(term, scope);
    case Term::Operator:
      return resolve_operator(term, scope);
    case Term::Call:
      return resolve_call(term, scope);
    case Term::Cast:
      return resolve_cast(term, scope);
    case Term::And:
      return resolve_connective(AND_EXPR, term, scope);
    case Term::Or:
      return resolve_connective(OR_EXPR, term, scope);
    case Term::Not:
      return resolve_connective(NOT_EXPR, term, scope);
    case Term::IsNull:
      return resolve_null_test(IS_NULL, term, scope);
    case Term::IsNotNull:
      return resolve_null_test(IS_NOT_NULL, term, scope);
    case Term::Subselect:
      return resolve_subselect(EXPR_SUBLINK, term, scope);
    case Term::Exists:
      return resolve_subselect(EXISTS_SUBLINK, term, scope);
    case Term::In:
      return resolve_subselect(ANY_SUBLINK, term, scope);
  }
  ereport(ERROR,
          (errcode(ERRCODE_SYNTAX_ERROR), errmsg("syntax error at or near \"*\" (position %d)", term.location + 1)));
}

}  // namespace host
