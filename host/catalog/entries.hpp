#pragma once
// The types, operators, functions and collations behind the catalogue, for the server itself.

#include <span>
#include <string_view>

#include "host/catalog.h"

namespace host {

// ---- types and collations ----

const FormData_pg_type* type_row(Oid id);
/// "integer" for int4.
const char* long_type_name(Oid id);

struct Typed {
  Oid type;
  int32 typmod;
};
/// "numeric(10,2)"; an ERROR for an unknown name.
Typed parse_type(std::string_view name);

/// Operators know no varchar; it is text under another name.
inline Oid operand_type(Oid type) { return type == VARCHAROID ? Oid{TEXTOID} : type; }

/// Any name is accepted; the default collation orders by bytes.
Oid collation_id(const char* name);
const char* collation_name(Oid id);
inline constexpr Oid default_collation = 100;

Oid namespace_id(const char* name);

// ---- operators ----

struct OperatorRow : FormData_pg_operator {
  Datum (*evaluate)(const OperatorRow& op, Datum left, Datum right, Oid collation);
};
const OperatorRow* operator_row(Oid id);
const OperatorRow* find_operator(const char* name, Oid left, Oid right);

/// The family that an index of that access method has for a column of the type.
Oid operator_family(Oid access_method, Oid type);
/// The strategy of a comparison in the order of its types; 0 for `<>` and all that isn't one.
int order_strategy(Oid op);

// ---- functions ----

struct FunctionRow : FormData_pg_proc {
  Datum (*evaluate)(const FunctionRow& function, Datum argument);
  /// Of an aggregate: its value for arguments that aren't null. Only `count` copes with none.
  Datum (*aggregate)(const FunctionRow& function, std::span<const Datum> arguments, Oid collation);
};
const FunctionRow* function_row(Oid id);
/// Aggregates too; for one without an argument the type is 0. A cast goes by the name of its result's type.
const FunctionRow* find_function(const char* name, Oid argument);
bool is_aggregate(const char* name);
/// The function that compares a key of a partitioned table with a value, or hashes the value. It is only ever named.
Oid partition_support_function(char strategy, Oid key, Oid value);

// ---- the end of a query ----

/// Counts what is taken from the catalogue and not given back.
extern int catalogue_entries_out;
/// What a finished query still holds is a fault of somebody: a WARNING.
void check_released(bool report);

}  // namespace host
