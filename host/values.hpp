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
Datum input_value(Oid type, int32 typmod, const char* text);
char* output_value(Oid type, Datum value);
/// Fits a value of the type to the modifier of a column.
Datum fit_to_typmod(Oid type, int32 typmod, Datum value);

// numeric
Numeric parse_numeric(const char* text);
int compare_numeric(Numeric a, Numeric b);
Numeric add_numeric(Numeric a, Numeric b, bool subtract);
Numeric multiply_numeric(Numeric a, Numeric b);

// dates and times
Datum parse_datetime(Oid type, const char* text);
char* print_datetime(Oid type, Datum value);
Timestamp date_to_timestamp(DateADT date);
Timestamp add_interval(Timestamp timestamp, const Interval* interval, int sign);
int compare_intervals(const Interval* a, const Interval* b);

}  // namespace host
