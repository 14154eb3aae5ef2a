/*
 * Builds numeric, interval, name and blank-padded character values in the host's own memory
 * layout, each in freshly allocated memory.
 */
#include "cshim/execution/datums.h"

#include <algorithm>

/// The long form of a numeric.
struct LongNumeric {
  uint32 size;
  uint16 sign_and_scale;  // two bits, and 14 for the number of decimals to display
  int16 weight;
  int16 digits[];
};

// The digits are in base 10000: 12345.67 is 1, 2345, 6700 with weight 1. A typmod of -1 means no
// declared precision; otherwise the host's numeric function rounds to it and raises an error if
// the value doesn't fit.
Datum build_pg_decimal(bool negative, int16 weight, const void* digits, size_t ndigits, int32 typmod) {
  Size size = sizeof(LongNumeric) + ndigits * sizeof(int16);
  LongNumeric* value = static_cast<LongNumeric*>(palloc(size));
  SET_VARSIZE(value, static_cast<uint32>(size));
  int scale = std::clamp((static_cast<int>(ndigits) - weight + 1) * 4, 0, 0x3FFF);
  value->sign_and_scale = static_cast<uint16>((negative ? 0x4000 : 0) | scale);
  value->weight = weight;
  memcpy(value->digits, digits, ndigits * sizeof(int16));
  Datum result = PointerGetDatum(value);
  return typmod == -1 ? result : DirectFunctionCall2(numeric, result, Int32GetDatum(typmod));
}

// The host counts in microseconds, so the division drops the rest: 1999 nanoseconds become 1.
Datum build_pg_interval(int32 months, int32 days, int64 nanoseconds) {
  Interval* value = static_cast<Interval*>(palloc(sizeof(Interval)));
  *value = {.time = nanoseconds / 1000, .day = days, .month = months};
  return IntervalPGetDatum(value);
}

Datum build_pg_name(const char* bytes, size_t length) {
  // Zeroed, so that the bytes after the text end the string.
  Name value = static_cast<Name>(palloc0(sizeof(NameData)));
  memcpy(value->data, bytes, std::min<size_t>(length, NAMEDATALEN - 1));
  return NameGetDatum(value);
}

Datum build_pg_bpchar(const char* bytes, size_t length, int32 typmod) {
  int size = static_cast<int>(length);
  if (typmod < VARHDRSZ) return PointerGetDatum(cstring_to_text_with_len(bytes, size));
  // The typmod includes the header's 4 bytes, so char(5) has 9, and lengths count characters, not
  // bytes. For "ab" three blanks are missing.
  int max = typmod - VARHDRSZ, missing = max - pg_mbstrlen_with_len(bytes, size);
  // Too long: "abc  " fits char(3) because only blanks go, while "abcd" raises the error.
  if (missing < 0) {
    int kept = pg_mbcharcliplen(bytes, size, max);
    for (int i = kept; i < size; i++)
      if (bytes[i] != ' ')
        ereport(ERROR,
                (errcode(ERRCODE_STRING_DATA_RIGHT_TRUNCATION), errmsg("value too long for type character(%d)", max)));
    return PointerGetDatum(cstring_to_text_with_len(bytes, kept));
  }
  text* value = static_cast<text*>(palloc(VARHDRSZ + length + static_cast<size_t>(missing)));
  SET_VARSIZE(value, static_cast<uint32>(VARHDRSZ + size + missing));
  memcpy(VARDATA(value), bytes, length);
  memset(VARDATA(value) + length, ' ', static_cast<size_t>(missing));
  return PointerGetDatum(value);
}
