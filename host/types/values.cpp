// Values of any type as text, and fitted to a column.

#include "host/types/values.hpp"

#include <charconv>
#include <cmath>

#include "host/catalog/entries.hpp"

namespace {

using host::invalid_input;

template <typename T>
T parse_number(const char* type, const char* text) {
  T value;
  const char* end = text + strlen(text);
  // from_chars doesn't accept a plus sign, so one is skipped here. It doesn't skip blanks either,
  // so " 5" is invalid.
  auto [stop, error] = std::from_chars(text + (*text == '+'), end, value);
  if (error == std::errc::result_out_of_range)
    ereport(ERROR, (errcode(ERRCODE_NUMERIC_VALUE_OUT_OF_RANGE),
                    errmsg("value \"%s\" is out of range for type %s", text, type)));
  // Requires the whole text to be consumed, so "12abc" fails. `value` is set once both checks have
  // passed.
  if (error != std::errc{} || stop != end) invalid_input(type, text);
  return value;
}

template <typename T>
char* print_float(T value) {
  if (std::isnan(value)) return pstrdup("NaN");
  if (std::isinf(value)) return pstrdup(value > 0 ? "Infinity" : "-Infinity");
  // to_chars writes the shortest text that reads back as the same value of type T, so a float 0.1
  // prints as 0.1 and not with the digits of a double. It adds no terminator, hence the byte held
  // back.
  char buffer[32];
  *std::to_chars(buffer, buffer + sizeof buffer - 1, value).ptr = '\0';
  return pstrdup(buffer);
}

// Matches exactly, case included; other spellings end in an error.
bool parse_bool(const char* text) {
  if (!strcmp(text, "t") || !strcmp(text, "true") || !strcmp(text, "1")) return true;
  if (!strcmp(text, "f") || !strcmp(text, "false") || !strcmp(text, "0")) return false;
  invalid_input("boolean", text);
}

/// Cuts blanks off what is too long, and pads a fixed-length text.
Datum fit_text(const text* value, int limit, bool pad) {
  // The limit counts characters while copying counts bytes, so both lengths are needed.
  int length = VARSIZE_ANY_EXHDR(value), characters = pg_mbstrlen_with_len(value->data, length);
  int kept = pg_mbcharcliplen(value->data, length, limit);
  // Losing anything but blanks is an error: "ab   " with limit 3 becomes "ab ", while "abcd"
  // fails.
  for (int i = kept; i < length; i++)
    if (value->data[i] != ' ')
      ereport(ERROR, (errcode(ERRCODE_STRING_DATA_RIGHT_TRUNCATION),
                      errmsg("value too long for type character%s(%d)", pad ? "" : " varying", limit)));
  // Each blank is one byte, so "é" padded to 3 characters takes 2 + 2 = 4 bytes.
  int blanks = pad && characters < limit ? limit - characters : 0;
  text* result = static_cast<text*>(palloc(VARHDRSZ + kept + blanks));
  SET_VARSIZE(result, VARHDRSZ + kept + blanks);
  memcpy(result->data, value->data, kept);
  memset(result->data + kept, ' ', blanks);
  return PointerGetDatum(result);
}

}  // namespace

namespace host {

void invalid_input(const char* type, const char* text) {
  // ERROR leaves the function by a jump, which is what makes the [[noreturn]] in the header true;
  // callers such as parse_bool have no return after it.
  ereport(ERROR, (errcode(ERRCODE_INVALID_TEXT_REPRESENTATION),
                  errmsg("invalid input syntax for type %s: \"%s\"", type, text)));
}

void out_of_range(Oid type) {
  ereport(ERROR,
          (errcode(ERRCODE_NUMERIC_VALUE_OUT_OF_RANGE), errmsg("%s out of range", NameStr(type_row(type)->typname))));
}

void division_by_zero() { ereport(ERROR, (errcode(ERRCODE_DIVISION_BY_ZERO), errmsg("division by zero"))); }

Datum fit_integer(Oid type, __int128 number) {
  // Narrows first and then compares with the original: 40000 as INT2 turns into -25536, which
  // differs, so it is out of range.
  int64 fitting = type == INT2OID   ? static_cast<int16>(number)
                  : type == INT4OID ? static_cast<int32>(number)
                                    : static_cast<int64>(number);
  if (fitting != number) out_of_range(type);
  return Int64GetDatum(fitting);
}

// The modifier matters for numeric and the text types; the other types ignore it.
Datum input_value(Oid type, int32 typmod, const char* text) {
  switch (type) {
    case BOOLOID:
      return BoolGetDatum(parse_bool(text));
    case INT2OID:
      return Int16GetDatum(parse_number<int16>("smallint", text));
    case INT4OID:
      return Int32GetDatum(parse_number<int32>("integer", text));
    case INT8OID:
      return Int64GetDatum(parse_number<int64>("bigint", text));
    case FLOAT4OID:
      return Float4GetDatum(parse_number<float>("real", text));
    case FLOAT8OID:
      return Float8GetDatum(parse_number<double>("double precision", text));
    case NUMERICOID:
      return fit_to_typmod(type, typmod, NumericGetDatum(parse_numeric(text)));
    case NAMEOID: {
      // The buffer is zeroed and at most NAMEDATALEN - 1 bytes are copied, so a longer name is cut
      // and still ends in a zero byte.
      char* name = static_cast<char*>(palloc0(NAMEDATALEN));
      return PointerGetDatum(strncpy(name, text, NAMEDATALEN - 1));
    }
    case TEXTOID:
    case VARCHAROID:
    case BPCHAROID:
    case BYTEAOID:
      return fit_to_typmod(type, typmod, CStringGetTextDatum(text));
    case DATEOID:
    case TIMEOID:
    case TIMESTAMPOID:
    case TIMESTAMPTZOID:
    case INTERVALOID:
      return parse_datetime(type, text);
    default:
      ereport(ERROR, (errcode(ERRCODE_FEATURE_NOT_SUPPORTED), errmsg("type %u has no text form", type)));
  }
}

char* output_value(Oid type, Datum value) {
  switch (type) {
    case BOOLOID:
      return pstrdup(DatumGetBool(value) ? "t" : "f");
    case INT2OID:
      return psprintf("%d", DatumGetInt16(value));
    case INT4OID:
      return psprintf("%d", DatumGetInt32(value));
    case INT8OID:
      return psprintf("%ld", DatumGetInt64(value));
    case FLOAT4OID:
      return print_float(DatumGetFloat4(value));
    case FLOAT8OID:
      return print_float(DatumGetFloat8(value));
    case NUMERICOID:
      // numeric_out takes its argument through the function call interface, so it is called that
      // way rather than directly.
      return DatumGetCString(DirectFunctionCall1(numeric_out, value));
    case NAMEOID:
      return pstrdup(NameStr(*DatumGetName(value)));
    case TEXTOID:
    case VARCHAROID:
    case BPCHAROID:
    case BYTEAOID:
      return TextDatumGetCString(value);
    case DATEOID:
    case TIMEOID:
    case TIMESTAMPOID:
    case TIMESTAMPTZOID:
    case INTERVALOID:
      return print_datetime(type, value);
    default:
      ereport(ERROR, (errcode(ERRCODE_FEATURE_NOT_SUPPORTED), errmsg("type %u has no text form", type)));
  }
}

Datum fit_to_typmod(Oid type, int32 typmod, Datum value) {
  // Modifiers carry an offset of VARHDRSZ, so smaller values, -1 among them, mean no limit. A
  // limit of 5 characters is stored as VARHDRSZ + 5.
  if (typmod < VARHDRSZ) return value;
  // Rounds to the decimals of the column and raises an error if the whole part is too long for its
  // precision.
  if (type == NUMERICOID) return DirectFunctionCall2(numeric, value, Int32GetDatum(typmod));
  if (type == VARCHAROID || type == BPCHAROID)
    return fit_text(reinterpret_cast<text*>(value), typmod - VARHDRSZ, type == BPCHAROID);
  return value;
}

}  // namespace host
