/*
 * Makes operands, arguments and union columns agree on a type and collation, and builds the typed
 * nodes for operators, calls and sort keys. `coerce` is the one place where an expression changes
 * its type. `make_operator` first settles the operand types and then leaves the change to it.
 */
#include "host/sql/coercion.hpp"

#include <algorithm>

#include "host/catalog/entries.hpp"
#include "host/nodes/traversal.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

/// A number can be cast to any type further on without a word. 0 for what is no number.
int number_rank(Oid type) {
  // The order decides `common_type`: INT2 has rank 1, INT8 rank 3 and FLOAT8 rank 6.
  constexpr Oid ranks[] = {INT2OID, INT4OID, INT8OID, NUMERICOID, FLOAT4OID, FLOAT8OID};
  const Oid* found = std::ranges::find(ranks, type);
  return found == std::end(ranks) ? 0 : static_cast<int>(found - ranks) + 1;
}

// A type without a collation of its own, such as a number, gets none, whatever the inputs had.
Oid result_collation(Oid type, Oid input) { return type_row(type)->typcollation ? input : InvalidOid; }

const OperatorRow* existing_operator(const char* name, Oid left, Oid right) {
  const OperatorRow* row = find_operator(name, left, right);
  if (!row)
    ereport(ERROR, (errcode(ERRCODE_UNDEFINED_FUNCTION),
                    errmsg("operator does not exist: %s %s %s", long_type_name(left), name, long_type_name(right))));
  return row;
}

}  // namespace

Expr* coerce(Expr* expr, Oid type) {
  Oid source = type_of(expr);
  if (source == type) return expr;
  // Types with the same operand type share their representation here, so a new label is enough and
  // no function runs. The collation stays that of the input.
  if (operand_type(source) == operand_type(type)) {
    RelabelType* relabel = makeNode(RelabelType);
    *relabel = {{T_RelabelType}, expr, type, -1, collation_of(expr), -1};
    return &relabel->xpr;
  }
  // A cast is a function named after its target: from INT4 to INT8 it is `int8` with an INT4
  // argument.
  const FunctionRow* cast = find_function(NameStr(type_row(type)->typname), source);
  if (!cast)
    ereport(ERROR, (errcode(ERRCODE_DATATYPE_MISMATCH),
                    errmsg("cannot cast type %s to %s", long_type_name(source), long_type_name(type))));
  return make_call(cast->oid, expr);
}

Oid common_type(Oid first, Oid second, const char* construct) {
  if (first == second) return first;
  // The higher rank wins, so INT4 and NUMERIC give NUMERIC.
  if (number_rank(first) && number_rank(second)) return std::ranges::max(first, second, {}, number_rank);
  if (operand_type(first) == operand_type(second)) return TEXTOID;
  if (operator_family(BTREE_AM_OID, first) == operator_family(BTREE_AM_OID, second)) return TIMESTAMPOID;  // and a date
  ereport(ERROR, (errcode(ERRCODE_DATATYPE_MISMATCH), errmsg("%s types %s and %s cannot be matched", construct,
                                                             long_type_name(first), long_type_name(second))));
}

// A missing collation gives way to the other, and the default gives way to any that is present.
// Between two that are neither, the first wins.
Oid common_collation(Oid first, Oid second) {
  return !first || (first == default_collation && second) ? second : first;
}

Expr* make_operator(const char* name, Expr* left, Expr* right) {
  Oid left_type = operand_type(type_of(left)), right_type = operand_type(type_of(right));
  // Numbers are cast only if no operator takes the pair as it is. INT4 with NUMERIC makes both
  // NUMERIC. With a FLOAT4 on one side, the INT4 on the other becomes FLOAT8, while the FLOAT4
  // stays as it is.
  if (number_rank(left_type) && number_rank(right_type) && !find_operator(name, left_type, right_type)) {
    Oid common = is_float(left_type) || is_float(right_type) ? FLOAT8OID : NUMERICOID;
    if (!is_float(left_type)) left_type = common;
    if (!is_float(right_type)) right_type = common;
  }
  const OperatorRow* row = existing_operator(name, left_type, right_type);
  OpExpr* op = makeNode(OpExpr);
  op->opno = row->oid;
  op->opresulttype = row->oprresult;
  op->inputcollid = common_collation(collation_of(left), collation_of(right));
  op->opcollid = result_collation(row->oprresult, op->inputcollid);
  op->args = list_make2(coerce(left, left_type), coerce(right, right_type));
  op->location = -1;
  return &op->xpr;
}

Expr* make_call(Oid function, Expr* argument) {
  FuncExpr* call = makeNode(FuncExpr);
  call->funcid = function;
  call->funcresulttype = function_row(function)->prorettype;
  call->inputcollid = collation_of(argument);
  call->funccollid = result_collation(call->funcresulttype, call->inputcollid);
  call->args = list_make1(argument);
  call->location = -1;
  return &call->xpr;
}

SortGroupClause* make_sort_clause(Index reference, Oid type, bool descending, bool nulls_first) {
  // Operators are looked up by operand type, so types that borrow another's operators can be
  // sorted too. One without `<` or `>` ends in an ERROR.
  type = operand_type(type);
  SortGroupClause* clause = makeNode(SortGroupClause);
  clause->tleSortGroupRef = reference;
  clause->sortop = existing_operator(descending ? ">" : "<", type, type)->oid;
  clause->nulls_first = nulls_first;
  clause->hashable = true;
  return clause;
}

}  // namespace host
