#include "host/sql/analyse.hpp"

#include <algorithm>
#include <cstdio>

#include "host/base/protect.hpp"
#include "host/catalog/entries.hpp"
#include "host/types/values.hpp"

namespace {

/// The resolved one; in the namespace below the name is that of the query by names.
Query* new_query() { return makeNode(Query); }

}  // namespace

namespace host {
namespace {

/// A query being resolved, with those around it.
struct Scope {
  ::Query* query;
  Scope* outer;
  bool refers_outwards = false;
};

::Expr* expr(void* node) { return static_cast<::Expr*>(node); }
Node* node(::Expr* expr) { return reinterpret_cast<Node*>(expr); }

/// A literal without a type takes `expected`, the type of the other side of its operator.
::Expr* resolve(const Term& term, Scope& scope, Oid expected = InvalidOid);

// ---- columns ----

/// The reference to a column of that entry, or null.
Var* find_column(int index, const RangeTblEntry* entry, const std::string& name) {
  if (entry->rtekind == RTE_SUBQUERY) {
    ListCell* cell;
    foreach (cell, entry->subquery->targetList) {
      TargetEntry* column = lfirst_node(TargetEntry, cell);
      if (name == column->resname) return makeVarFromTargetEntry(static_cast<Index>(index), column);
    }
    return nullptr;
  }
  TupleDesc columns = table(entry->relid)->rd_att;
  for (int i = 0; i < columns->natts; i++) {
    const FormData_pg_attribute* column = TupleDescAttr(columns, i);
    if (name == NameStr(column->attname))
      return makeVar(static_cast<Index>(index), column->attnum, column->atttypid, column->atttypmod,
                     column->attcollation, 0);
  }
  return nullptr;
}

::Expr* resolve_column(const std::string& text, Scope& scope) {
  size_t dot = text.rfind('.');
  std::string alias = dot == std::string::npos ? "" : text.substr(0, dot), name = text.substr(dot + 1);
  Index level = 0;
  for (Scope* from = &scope; from; from = from->outer, level++) {
    Var* found = nullptr;
    for (int i = 1; i <= list_length(from->query->rtable); i++) {
      const RangeTblEntry* entry = rt_fetch(i, from->query->rtable);
      if (!alias.empty() && alias != entry->eref) continue;
      Var* column = find_column(i, entry, name);
      if (column && found) throw Error("42702", "column reference \"" + text + "\" is ambiguous");
      if (column) found = column;
    }
    if (!found) continue;
    found->varlevelsup = level;
    for (Scope* inner = &scope; inner != from; inner = inner->outer) inner->refers_outwards = true;
    return expr(found);
  }
  throw Error("42703", "column \"" + text + "\" does not exist");
}

// ---- literals, operators, functions ----

::Expr* make_literal(const char* text, Typed type) {
  const FormData_pg_type* row = type_row(type.type);
  Datum value = 0;
  if (text) protect([&] { value = input_value(type.type, type.typmod, text); });
  return expr(makeConst(type.type, type.typmod, row->typcollation, row->typlen, value, !text, row->typbyval));
}

int number_rank(Oid type) {
  constexpr Oid ranks[] = {INT2OID, INT4OID, INT8OID, NUMERICOID, FLOAT4OID, FLOAT8OID};
  for (int i = 0; i < 6; i++)
    if (ranks[i] == type) return i + 1;
  return 0;
}

::Expr* cast_number(::Expr* argument, Oid target) {
  Oid source = exprType(node(argument));
  if (source == target) return argument;
  const FunctionRow* row = find_function(NameStr(type_row(target)->typname), source);
  if (!row) return argument;
  FuncExpr* cast = makeNode(FuncExpr);
  cast->funcid = row->oid;
  cast->funcresulttype = target;
  cast->args = list_make1(argument);
  cast->location = -1;
  return expr(cast);
}

/// Operators and functions of texts know no varchar; it is text under another name.
::Expr* as_text(::Expr* argument) {
  if (exprType(node(argument)) != VARCHAROID) return argument;
  RelabelType* relabel = makeNode(RelabelType);
  relabel->arg = argument;
  relabel->resulttype = TEXTOID;
  relabel->resulttypmod = -1;
  relabel->resultcollid = exprCollation(node(argument));
  relabel->location = -1;
  return expr(relabel);
}

/// A column's collation goes before a literal's.
Oid input_collation(::Expr* left, ::Expr* right) {
  Oid first = exprCollation(node(left)), second = exprCollation(node(right));
  return !first || (IsA(left, Const) && second) ? second : first;
}

::Expr* resolve_operator(const Term& term, Scope& scope) {
  auto untyped = [](const Term& side) { return side.kind == Term::Literal && side.type.empty(); };
  const Term &first = term.args[0], &second = term.args[1];
  ::Expr* left = untyped(first) && !untyped(second) ? nullptr : resolve(first, scope);
  ::Expr* right = resolve(second, scope, left ? exprType(node(left)) : InvalidOid);
  if (!left) left = resolve(first, scope, exprType(node(right)));
  left = as_text(left);
  right = as_text(right);
  Oid left_type = exprType(node(left)), right_type = exprType(node(right));
  const OperatorRow* row = find_operator(term.text.c_str(), left_type, right_type);
  int left_rank = number_rank(left_type), right_rank = number_rank(right_type);
  if (!row && left_rank && right_rank) {
    Oid common = std::max(left_rank, right_rank) > number_rank(NUMERICOID) ? FLOAT8OID : NUMERICOID;
    left = cast_number(left, common);
    right = cast_number(right, common);
    row = find_operator(term.text.c_str(), common, common);
  }
  if (!row)
    throw Error("42883", std::string("operator does not exist: ") + NameStr(type_row(left_type)->typname) + " " +
                             term.text + " " + NameStr(type_row(right_type)->typname));
  OpExpr* op = makeNode(OpExpr);
  op->opno = row->oid;
  op->opresulttype = row->oprresult;
  op->inputcollid = input_collation(left, right);
  op->opcollid = type_row(row->oprresult)->typcollation ? op->inputcollid : InvalidOid;
  op->args = list_make2(left, right);
  op->location = -1;
  return expr(op);
}

::Expr* resolve_function(const Term& term, Scope& scope) {
  ::Expr* argument = as_text(resolve(term.args[0], scope));
  const FunctionRow* row = find_function(term.text.c_str(), exprType(node(argument)));
  if (!row || row->aggregate) throw Error("42883", "function " + term.text + " does not exist");
  FuncExpr* call = makeNode(FuncExpr);
  call->funcid = row->oid;
  call->funcresulttype = row->prorettype;
  call->funccollid = type_row(row->prorettype)->typcollation;
  call->inputcollid = exprCollation(node(argument));
  call->args = list_make1(argument);
  call->location = -1;
  return expr(call);
}

::Expr* resolve_parameter(const Term& term) {
  Typed type = parse_type(term.type);
  Param* param = makeNode(Param);
  param->paramkind = PARAM_EXTERN;
  param->paramid = std::stoi(term.text);
  param->paramtype = type.type;
  param->paramtypmod = type.typmod;
  param->paramcollid = type_row(type.type)->typcollation;
  param->location = -1;
  return expr(param);
}

::Query* analyse(const Query& query, Scope* outer, bool* refers_outwards);

::Expr* resolve(const Term& term, Scope& scope, Oid expected) {
  List* args = NIL;
  if (term.kind >= Term::And && term.kind <= Term::Coalesce)
    for (const Term& argument : term.args) {
      args = lappend(args, resolve(argument, scope, expected));
      if (term.kind == Term::Coalesce) expected = exprType(static_cast<Node*>(linitial(args)));
    }
  switch (term.kind) {
    case Term::Column:
      return resolve_column(term.text, scope);
    case Term::Null:
      return make_literal(nullptr, parse_type(term.type));
    case Term::Literal: {
      Oid type = expected == VARCHAROID ? Oid{TEXTOID} : expected ? expected : Oid{TEXTOID};
      return make_literal(term.text.c_str(), term.type.empty() ? Typed{type, -1} : parse_type(term.type));
    }
    case Term::Parameter:
      return resolve_parameter(term);
    case Term::Operator:
      return resolve_operator(term, scope);
    case Term::Function:
      return resolve_function(term, scope);
    case Term::And:
      return makeBoolExpr(AND_EXPR, args, -1);
    case Term::Or:
      return makeBoolExpr(OR_EXPR, args, -1);
    case Term::Not:
      return makeBoolExpr(NOT_EXPR, args, -1);
    case Term::IsNull: {
      NullTest* test = makeNode(NullTest);
      test->arg = expr(linitial(args));
      test->location = -1;
      return expr(test);
    }
    case Term::Coalesce: {
      CoalesceExpr* coalesce = makeNode(CoalesceExpr);
      coalesce->coalescetype = exprType(static_cast<Node*>(linitial(args)));
      coalesce->coalescecollid = exprCollation(static_cast<Node*>(linitial(args)));
      coalesce->args = args;
      coalesce->location = -1;
      return expr(coalesce);
    }
    case Term::Subselect: {
      SubLink* sublink = makeNode(SubLink);
      sublink->subselect = analyse(*term.subselect, &scope, nullptr);
      sublink->location = -1;
      return expr(sublink);
    }
  }
  __builtin_unreachable();
}

// ---- queries ----

RangeTblEntry* make_entry(const Query::Source& source, Scope& scope) {
  RangeTblEntry* entry = makeNode(RangeTblEntry);
  if (source.subquery) {
    entry->rtekind = RTE_SUBQUERY;
    entry->subquery = analyse(*source.subquery, &scope, &entry->lateral);
    entry->eref = pstrdup(source.alias.c_str());
    return entry;
  }
  size_t dot = source.table.find('.');
  std::string schema = source.table.substr(0, dot), name = source.table.substr(dot + 1);
  const Table* relation = find_table(schema.c_str(), name.c_str());
  if (!relation) throw Error("42P01", "relation \"" + source.table + "\" does not exist");
  entry->rtekind = RTE_RELATION;
  entry->relid = relation->rd_id;
  entry->relkind = relation->rd_rel->relkind;
  entry->eref = pstrdup(source.alias.empty() ? name.c_str() : source.alias.c_str());
  return entry;
}

::Query* analyse(const Query& query, Scope* outer, bool* refers_outwards) {
  Scope scope = {new_query(), outer};
  for (const Query::Source& source : query.sources)
    scope.query->rtable = lappend(scope.query->rtable, make_entry(source, scope));
  for (const Query::Output& output : query.outputs) {
    int position = list_length(scope.query->targetList) + 1;
    scope.query->targetList = lappend(scope.query->targetList,
                                      makeTargetEntry(resolve(output.value, scope), static_cast<AttrNumber>(position),
                                                      pstrdup(output.name.c_str()), false));
  }
  for (const Term& condition : query.conditions)
    scope.query->quals = lappend(scope.query->quals, resolve(condition, scope));
  if (refers_outwards) *refers_outwards = scope.refers_outwards;
  return scope.query;
}

}  // namespace

::Query* analyse(const Query& query) { return analyse(query, nullptr, nullptr); }

Typed parse_type(const std::string& name) {
  size_t parenthesis = name.find('(');
  const FormData_pg_type* row = find_type(name.substr(0, parenthesis).c_str());
  if (!row) throw Error("42704", "type \"" + name + "\" does not exist");
  if (parenthesis == std::string::npos) return {row->oid, -1};
  int first = 0, second = 0;
  sscanf(name.c_str() + parenthesis, "(%d,%d)", &first, &second);
  return {row->oid, (row->oid == NUMERICOID ? first << 16 | second : first) + VARHDRSZ};
}

}  // namespace host
