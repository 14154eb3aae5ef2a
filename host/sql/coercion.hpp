#pragma once
// Making expressions fit each other. Failures are ERRORs.

#include "host/catalog.h"

namespace host {

/// The expression as one of that type: itself, relabelled, or cast.
Expr* coerce(Expr* expr, Oid type);
/// The type that values of both can be cast to, for a column of a union or for COALESCE.
Oid common_type(Oid first, Oid second, const char* construct);
/// One that a column was declared with goes before the default.
Oid common_collation(Oid first, Oid second);

/// The operator of that name for these operands, which are cast where they must be.
Expr* make_operator(const char* name, Expr* left, Expr* right);
Expr* make_call(Oid function, Expr* argument);
/// How values of the type are ordered and found equal.
SortGroupClause* make_sort_clause(Index reference, Oid type, bool descending = false, bool nulls_first = false);

}  // namespace host
