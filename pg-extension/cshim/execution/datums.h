#pragma once
// Values of the host that are made from bytes, in the current memory context.

#include "host/host.h"

/// `digits` holds 16-bit numbers below 10000, the first of them times 10000^weight.
Datum build_pg_decimal(bool negative, int16 weight, const void* digits, size_t ndigits, int32 typmod);
Datum build_pg_interval(int32 months, int32 days, int64 nanoseconds);
/// Cut after 63 bytes.
Datum build_pg_name(const char* bytes, size_t length);
/// Padded with blanks to the declared length. Only blanks may be cut off.
Datum build_pg_bpchar(const char* bytes, size_t length, int32 typmod);
