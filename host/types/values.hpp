#pragma once
// Values of the server's types: as text, compared, and computed with. Failures are ERRORs.

#include "host/catalog.h"

namespace host {

/// -1, 0 or 1.
template <typename T>
int compare(T a, T b) {
  return (a > b) - (a < b);
}

// Any type.
[[noreturn]] void invalid_input(const char* type, const char* text);
Datum input_value(Oid type, int32 typmod, const char* text);
char* output_value(Oid type, Datum value);
/// -1, 0 or 1, for values of types that have a comparison operator.
int compare_values(Oid left_type, Datum left, Oid right_type, Datum right, Oid collation);
/// Fits a value of the type to the modifier of a column.
Datum fit_to_typmod(Oid type, int32 typmod, Datum value);

// Numbers of fixed size.
inline int64 integer(Oid type, Datum value) {
  return type == INT2OID ? DatumGetInt16(value) : type == INT4OID ? DatumGetInt32(value) : DatumGetInt64(value);
}
inline bool is_float(Oid type) { return type == FLOAT4OID || type == FLOAT8OID; }
inline double real(Oid type, Datum value) { return type == FLOAT4OID ? DatumGetFloat4(value) : DatumGetFloat8(value); }
/// The number as a value of the integer type, which must have room for it.
Datum fit_integer(Oid type, __int128 number);
[[noreturn]] void out_of_range(Oid type);
[[noreturn]] void division_by_zero();

// numeric
/// Of a column with this modifier; 0 without one.
inline int numeric_decimals(int32 typmod) { return typmod < VARHDRSZ ? 0 : (typmod - VARHDRSZ) & 0xffff; }
Numeric parse_numeric(const char* text);
int compare_numeric(Numeric a, Numeric b);
Numeric add_numeric(Numeric a, Numeric b, bool subtract);
Numeric multiply_numeric(Numeric a, Numeric b);
/// Rounded to at least 16 significant digits, and no fewer decimals than either has.
Numeric divide_numeric(Numeric a, Numeric b);
Numeric numeric_remainder(Numeric a, Numeric b);

// dates and times
Datum parse_datetime(Oid type, const char* text);
char* print_datetime(Oid type, Datum value);
inline constexpr int64 microseconds_per_day = 86'400'000'000;
Timestamp date_to_timestamp(DateADT date);
/// A time, a timestamp, or a date as its midnight.
inline int64 microseconds(Oid type, Datum value) {
  return type == DATEOID ? date_to_timestamp(DatumGetInt32(value)) : DatumGetInt64(value);
}
Timestamp add_interval(Timestamp timestamp, const Interval* interval, int sign);
int compare_intervals(const Interval* a, const Interval* b);

}  // namespace host
