/*
 * Turns operators, functions and aggregates into text by looking up their rows in the system
 * catalogue. The three signature functions each gather a name and a list of type Oids, and
 * signature() looks up the type names and joins them. An unknown operator or function gives an
 * empty string rather than an error, so callers have to expect one.
 */
#include "cshim/planning/signatures.h"

static char* signature(const NameData& name, List* types) {
  StringInfoData out;
  initStringInfo(&out);
  appendStringInfo(&out, "%s(", NameStr(name));
  ListCell* cell;
  foreach (cell, types) {
    // The comma goes before each type but the first, so an empty list gives "name()".
    if (cell != list_head(types)) appendStringInfoChar(&out, ',');
    HeapTuple tuple = SearchSysCache1(TYPEOID, ObjectIdGetDatum(lfirst_oid(cell)));
    if (!HeapTupleIsValid(tuple)) continue;
    appendStringInfoString(&out, NameStr(reinterpret_cast<Form_pg_type>(GETSTRUCT(tuple))->typname));
    ReleaseSysCache(tuple);
  }
  appendStringInfoChar(&out, ')');
  return out.data;
}

char* operator_signature(const OpExpr* expr) {
  HeapTuple tuple = SearchSysCache1(OPEROID, ObjectIdGetDatum(expr->opno));
  if (!HeapTupleIsValid(tuple)) return pstrdup("");
  List* types = NIL;
  ListCell* cell;
  foreach (cell, expr->args) types = lappend_oid(types, exprType(static_cast<Node*>(lfirst(cell))));
  // The name lies inside the cached tuple, so the text is built before the tuple is released.
  char* result = signature(reinterpret_cast<Form_pg_operator>(GETSTRUCT(tuple))->oprname, types);
  ReleaseSysCache(tuple);
  return result;
}

char* func_signature(const FuncExpr* expr) {
  HeapTuple tuple = SearchSysCache1(PROCOID, ObjectIdGetDatum(expr->funcid));
  if (!HeapTupleIsValid(tuple)) return pstrdup("");
  const FormData_pg_proc* function = reinterpret_cast<Form_pg_proc>(GETSTRUCT(tuple));
  List* types = NIL;
  // pronargs counts the input arguments, which are the ones that proargtypes holds.
  for (int i = 0; i < function->pronargs; i++) types = lappend_oid(types, function->proargtypes.values[i]);
  char* result = signature(function->proname, types);
  ReleaseSysCache(tuple);
  return result;
}

char* aggref_signature(const Aggref* expr) {
  HeapTuple tuple = SearchSysCache1(PROCOID, ObjectIdGetDatum(expr->aggfnoid));
  if (!HeapTupleIsValid(tuple)) return pstrdup("");
  char* result = signature(reinterpret_cast<Form_pg_proc>(GETSTRUCT(tuple))->proname, expr->aggargtypes);
  ReleaseSysCache(tuple);
  return result;
}

FunctionHead function_head(Oid function) {
  HeapTuple tuple = SearchSysCache1(PROCOID, ObjectIdGetDatum(function));
  if (!HeapTupleIsValid(tuple)) return {};
  Form_pg_proc row = reinterpret_cast<Form_pg_proc>(GETSTRUCT(tuple));
  FunctionHead head = {};
  // The name is copied because the tuple is released below. Without arguments the head stays
  // empty, with a null name.
  if (row->pronargs > 0) head = {pstrdup(NameStr(row->proname)), row->proargtypes.values[0]};
  ReleaseSysCache(tuple);
  return head;
}
