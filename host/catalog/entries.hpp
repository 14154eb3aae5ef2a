#pragma once
// The tables behind the catalogue, for the server itself.

#include "host/catalog.h"

namespace host {

struct OperatorRow : FormData_pg_operator {
  /// Null: known to the planner, but this server can't compute it.
  Datum (*evaluate)(const OperatorRow& op, Datum left, Datum right, Oid collation);
};
const OperatorRow* operator_row(Oid id);
const OperatorRow* find_operator(const char* name, Oid left, Oid right);

struct FunctionRow : FormData_pg_proc {
  Datum (*evaluate)(const FunctionRow& function, Datum argument);
  bool aggregate;
};
const FunctionRow* function_row(Oid id);
/// Aggregates too; for one without an argument the type is 0.
const FunctionRow* find_function(const char* name, Oid argument);

const FormData_pg_type* type_row(Oid id);
const FormData_pg_type* find_type(const char* name);

/// Any name is accepted; the default collation orders by bytes.
Oid collation_id(const char* name);
inline constexpr Oid default_collation = 100;

struct LocalRow {
  Datum* values;
  bool* nulls;
};

/// A relation as the catalogue keeps it.
struct Table : RelationData {
  double rows;     // estimated
  List* contents;  // LocalRow, of a table that lives in this server
};
Oid namespace_id(const char* name);
Table* find_table(const char* schema, const char* name);
Table* table(Oid id);
/// Everything that the record refers to must live in the top context. Returns the id.
Oid add_table(Table* table);

/// Rows and relations that a finished query still holds are a fault of somebody: a WARNING.
void check_released(bool report);

}  // namespace host
