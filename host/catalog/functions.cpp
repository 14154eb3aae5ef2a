// The functions: casts between numbers, a few others, and the aggregates.

#include <cmath>
#include <vector>

#include "host/catalog/entries.hpp"
#include "host/types/values.hpp"

namespace {

Datum call(PGFunction function, FunctionCallInfo info) {
  info->isnull = false;
  Datum result = function(info);
  if (info->isnull) elog(ERROR, "function %p returned NULL", reinterpret_cast<void*>(function));
  return result;
}

}  // namespace

Datum DirectFunctionCall1Coll(PGFunction function, Oid collation, Datum arg1) {
  FunctionCallInfoData info;
  info.fncollation = collation;
  info.nargs = 1;
  info.arg[0] = arg1;
  info.argnull[0] = false;
  return call(function, &info);
}

Datum DirectFunctionCall2Coll(PGFunction function, Oid collation, Datum arg1, Datum arg2) {
  FunctionCallInfoData info;
  info.fncollation = collation;
  info.nargs = 2;
  info.arg[0] = arg1;
  info.arg[1] = arg2;
  info.argnull[0] = info.argnull[1] = false;
  return call(function, &info);
}

namespace host {
namespace {

constexpr Oid first_id = 20001;

using Evaluate = decltype(FunctionRow::evaluate);

/// Only the way to numeric leads over the text.
Datum cast_number(const FunctionRow& cast, Datum value) {
  Oid source = cast.proargtypes.values[0], target = cast.prorettype;
  if (source == FLOAT4OID || source == FLOAT8OID) {
    double number = real(source, value);
    if (target == FLOAT8OID) return Float8GetDatum(number);
    if (target == FLOAT4OID) {
      if (std::isinf(static_cast<float>(number)) && !std::isinf(number)) out_of_range(target);
      return Float4GetDatum(static_cast<float>(number));
    }
    const char* digits = source == FLOAT4OID ? "%.6g" : "%.15g";
    if (target == NUMERICOID) return NumericGetDatum(parse_numeric(psprintf(digits, number)));
    number = std::rint(number);
    if (!(number >= -0x1p63 && number < 0x1p63)) out_of_range(target);
    return fit_integer(target, static_cast<int64>(number));
  }
  int64 number = integer(source, value);
  switch (target) {
    case FLOAT4OID:
      return Float4GetDatum(static_cast<float>(number));
    case FLOAT8OID:
      return Float8GetDatum(static_cast<double>(number));
    case NUMERICOID:
      return NumericGetDatum(parse_numeric(psprintf("%ld", number)));
    default:
      return fit_integer(target, number);
  }
}

Datum text_length(const FunctionRow&, Datum value) {
  return Int32GetDatum(pg_mbstrlen_with_len(VARDATA(value), VARSIZE_ANY_EXHDR(value)));
}

std::vector<FunctionRow> build() {
  std::vector<FunctionRow> rows;
  auto add = [&rows](const char* name, Oid argument, Oid result, Evaluate evaluate, bool aggregate) {
    FunctionRow row{};
    row.oid = first_id + static_cast<Oid>(rows.size());
    strcpy(NameStr(row.proname), name);
    row.pronargs = argument != InvalidOid;
    row.proargtypes = {row.pronargs, {argument}};
    row.prorettype = result;
    row.evaluate = evaluate;
    row.aggregate = aggregate;
    rows.push_back(row);
  };
  constexpr Oid numbers[] = {INT2OID, INT4OID, INT8OID, FLOAT4OID, FLOAT8OID, NUMERICOID};
  for (Oid target : numbers)
    for (Oid source : numbers)
      if (source != NUMERICOID && (source != target || target == FLOAT8OID))
        add(NameStr(type_row(target)->typname), source, target, cast_number, false);
  add("length", TEXTOID, INT4OID, text_length, false);

  add("count", InvalidOid, INT8OID, nullptr, true);
  for (Oid type : {BOOLOID, INT2OID, INT4OID, INT8OID, FLOAT4OID, FLOAT8OID, NUMERICOID, TEXTOID, BPCHAROID, VARCHAROID,
                   DATEOID, TIMEOID, TIMESTAMPOID, TIMESTAMPTZOID, INTERVALOID}) {
    add("count", type, INT8OID, nullptr, true);
    add("min", type, type, nullptr, true);
    add("max", type, type, nullptr, true);
    add("any", type, type, nullptr, true);
  }
  for (Oid type : numbers) {
    bool inexact = type == FLOAT4OID || type == FLOAT8OID;
    add("sum", type,
        type == INT2OID || type == INT4OID ? Oid{INT8OID}
        : type == INT8OID                  ? Oid{NUMERICOID}
                                           : type,
        nullptr, true);
    add("avg", type, inexact ? FLOAT8OID : NUMERICOID, nullptr, true);
  }
  return rows;
}

const std::vector<FunctionRow>& rows() {
  static const std::vector<FunctionRow> all = build();
  return all;
}

}  // namespace

const FunctionRow* function_row(Oid id) {
  return id >= first_id && id - first_id < rows().size() ? &rows()[id - first_id] : nullptr;
}

const FunctionRow* find_function(const char* name, Oid argument) {
  for (const FunctionRow& row : rows())
    if (row.proargtypes.values[0] == argument && !strcmp(NameStr(row.proname), name)) return &row;
  return nullptr;
}

}  // namespace host
