/*
 * Moves single values between the host's datums and the engine's values by a constant table with
 * one row per host type. `find_host_type` looks up the row, whose `from_datum` copies a value out
 * of the host's memory and whose `to_datum` builds a datum from a borrowed view. Errors of the
 * host are treated differently in the two directions: `from_datum` wraps the calls that may raise
 * one in `host_call`, while `to_datum` calls the host directly and relies on its caller for that.
 */
#include "src/types.hpp"

#include <algorithm>

#include "cshim/execution/datums.h"
#include "error.hpp"
#include "src/sys/setjump.hpp"
#include "typ/decimal.hpp"
#include "utf8.hpp"

namespace engine {

namespace {

// Floats need the host's macros, since a cast of the datum would take their bits for an integer.
// For integers the cast drops the upper bits, and for bool it makes true of anything but 0.
template <class Row>
Row read(Datum datum) {
  if constexpr (std::is_same_v<Row, float>)
    return DatumGetFloat4(datum);
  else if constexpr (std::is_same_v<Row, double>)
    return DatumGetFloat8(datum);
  else
    return static_cast<Row>(datum);
}

Datum write(float value) { return Float4GetDatum(value); }
Datum write(double value) { return Float8GetDatum(value); }
Datum write(std::integral auto value) { return static_cast<Datum>(value); }

/// A type whose values lie in the datum itself.
template <ColumnType type, class Row>
constexpr HostType by_value(Oid id) {
  // `std::get` throws on a payload of another C++ type. INT4 and DATE both hold an int32, so
  // mixing up those two would go unnoticed here; the caller has to compare the column types.
  return {id, type,
          [](Datum datum) {
            return std::optional(MatValue{type, read<Row>(datum)});
          },
          [](const Value& value, int32) { return write(std::get<Row>(value.payload)); }};
}

/// An empty text may have no place in memory; the host wants one.
std::string_view bytes(const Value& value) {
  std::string_view text = std::get<std::string_view>(value.payload);
  return text.data() ? text : "";
}

/// Takes over a text of the host. The values of a nested loop's parameters pass here for each of its rows.
std::string take(char* text) {
  std::string copy = text;
  host_call([=] { pfree(text); });
  return copy;
}

// ---- texts ----

std::optional<MatValue> from_text(Datum datum) {
  if (!datum) fault("a text without a value");
  return MatValue{ColumnType::BINARY, take(host_call([&] { return TextDatumGetCString(datum); }))};
}

Datum make_text(std::string_view text) {
  return PointerGetDatum(cstring_to_text_with_len(text.data(), static_cast<int>(text.size())));
}

Datum to_text(const Value& value, int32) { return make_text(bytes(value)); }

/// Only blanks may be cut off.
Datum to_varchar(const Value& value, int32 typmod) {
  std::string_view text = bytes(value);
  // The typmod counts the header of 4 bytes too: varchar(3) arrives as 7. Without a declared
  // length it is -1, `max` becomes -5 and the text passes uncut.
  int max = typmod - VARHDRSZ;
  if (max < 1 || text.size() <= static_cast<size_t>(max)) return make_text(text);
  // The limit is in characters, the result in bytes: of "äöü" with a `max` of 3, all 6 bytes are
  // kept. For "abcd" 3 are kept, and the "d" behind them is no blank.
  size_t kept = static_cast<size_t>(pg_mbcharcliplen(text.data(), static_cast<int>(text.size()), max));
  if (text.find_first_not_of(' ', kept) != text.npos)
    fault("value too long for type character varying(" + std::to_string(max) + ")");
  return make_text(text.substr(0, kept));
}

/// Without the blanks at its end. They mean nothing to the host and storage nodes don't send them, but some collations
/// would tell the two apart. They come back with the declared length.
std::optional<MatValue> from_bpchar(Datum datum) {
  std::optional<MatValue> value = from_text(datum);
  std::string& text = std::get<std::string>(value->payload);
  // In a text of nothing but blanks the search gives `npos`, and adding 1 wraps it to 0, so that
  // the whole text goes.
  text.erase(text.find_last_not_of(' ') + 1);
  return value;
}

Datum to_bpchar(const Value& value, int32 typmod) {
  return build_pg_bpchar(bytes(value).data(), bytes(value).size(), typmod);
}

std::optional<MatValue> from_name(Datum datum) {
  if (!datum) fault("a name without a value");
  const char* name = NameStr(*DatumGetName(datum));
  // Looks at no more than the fixed width of a name, so a missing zero byte can't lead the search
  // beyond it.
  size_t length = strnlen(name, NAMEDATALEN);
  if (length == NAMEDATALEN) fault("a name without an end");
  return MatValue{ColumnType::BINARY, std::string(name, length)};
}

Datum to_name(const Value& value, int32) { return build_pg_name(bytes(value).data(), bytes(value).size()); }

// ---- numbers ----

std::optional<MatValue> from_numeric(Datum datum) {
  std::string text = take(host_call([&] { return DatumGetCString(DirectFunctionCall1(numeric_out, datum)); }));
  if (text.ends_with("Infinity")) return std::nullopt;
  Scope scope;
  return MatValue{ColumnType::DECIMAL, std::string(Decimal::from_str(text, scope).bytes())};
}

Datum to_numeric(const Value& value, int32 typmod) {
  Decimal decimal = Decimal::from_binary(bytes(value));
  return build_pg_decimal(decimal.sign() < 0, static_cast<int16>(decimal.weight()), decimal.bytes().data() + 4,
                          static_cast<size_t>(decimal.digit_count()), typmod);
}

// ---- intervals ----

std::optional<MatValue> from_interval(Datum datum) {
  if (!datum) fault("an interval without a value");
  const auto& interval = *reinterpret_cast<const ::Interval*>(datum);
  int64 nanoseconds;
  // The host counts microseconds, the engine nanoseconds. Beyond about 292 years in `time` the
  // product leaves 64 bits.
  if (__builtin_mul_overflow(interval.time, 1000, &nanoseconds)) return std::nullopt;
  return MatValue{ColumnType::INTERVAL, Interval{interval.month, interval.day, nanoseconds}};
}

Datum to_interval(const Value& value, int32) {
  const Interval& interval = std::get<Interval>(value.payload);
  return build_pg_interval(interval.month, interval.day, interval.ns);
}

constexpr HostType host_types[] = {
    by_value<ColumnType::BOOL, bool>(BOOLOID),
    by_value<ColumnType::INT2, int16>(INT2OID),
    by_value<ColumnType::INT4, int32>(INT4OID),
    by_value<ColumnType::INT8, int64>(INT8OID),
    by_value<ColumnType::FLOAT4, float>(FLOAT4OID),
    by_value<ColumnType::FLOAT8, double>(FLOAT8OID),
    {NUMERICOID, ColumnType::DECIMAL, from_numeric, to_numeric},
    // Both sides count dates in days and timestamps in microseconds, from 2000-01-01, and times from midnight.
    by_value<ColumnType::DATE, int32>(DATEOID),
    by_value<ColumnType::TIME, int64>(TIMEOID),
    by_value<ColumnType::TIMESTAMP, int64>(TIMESTAMPOID),
    by_value<ColumnType::TIMESTAMPTZ, int64>(TIMESTAMPTZOID),
    {INTERVALOID, ColumnType::INTERVAL, from_interval, to_interval},
    {TEXTOID, ColumnType::BINARY, from_text, to_text},
    {VARCHAROID, ColumnType::BINARY, from_text, to_varchar},
    {BPCHAROID, ColumnType::BINARY, from_bpchar, to_bpchar},
    {NAMEOID, ColumnType::BINARY, from_name, to_name},
    {INTERNALOID, ColumnType::BINARY, nullptr, nullptr},
};

}  // namespace

const HostType* find_host_type(Oid id) {
  auto* type = std::ranges::find(host_types, id, &HostType::id);
  if (type == std::end(host_types)) return nullptr;
  // The row of "internal" is BINARY too, but has no `from_datum`; it stays available whatever the
  // encoding of the database.
  bool is_text = type->type == ColumnType::BINARY && type->from_datum;
  return is_text && GetDatabaseEncoding() != PG_UTF8 ? nullptr : type;
}

// The type must have a row, as the search result is used unchecked. Apart from BINARY each type
// has just one, so the way back to an id is unambiguous.
Oid partial_state_type(ColumnType type) {
  if (type == ColumnType::BINARY) return INTERNALOID;
  return std::ranges::find(host_types, type, &HostType::type)->id;
}

ColumnType column_type(Oid id) {
  const HostType* type = find_host_type(id);
  if (!type) fault("the engine has no type " + std::to_string(id));
  return type->type;
}

std::string make_string(const char* text) {
  // If there is nothing to convert, the host returns `text` itself, so the result must not be
  // freed here. The return copies it either way.
  const char* utf8 = host_call([&] { return pg_server_to_any(text, int(strlen(text)), PG_UTF8); });
  if (auto error = utf8_error(utf8)) fault("a text of the host is no UTF-8: " + *error);
  return utf8;
}

}  // namespace engine
