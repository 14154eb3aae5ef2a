#pragma once
// A single value of one of the column types. Null is the absence of a value.

#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "column/column_type.hpp"

namespace engine {

/// `Text` holds the bytes of a DECIMAL or BINARY value.
template <class Text>
struct BasicValue {
  using Payload = std::variant<bool, int16_t, int32_t, int64_t, float, double, Interval, Text>;

  ColumnType type;
  Payload payload;

  bool operator==(const BasicValue&) const = default;
};

/// A value whose bytes belong to somebody else: a column, an arena, a `MatValue`.
using Value = BasicValue<std::string_view>;
/// A value that owns its bytes.
using MatValue = BasicValue<std::string>;

MatValue materialize(const Value& value);
std::optional<MatValue> materialize(const std::optional<Value>& value);
Value lend(const MatValue& value);
std::optional<Value> lend(const std::optional<MatValue>& value);

/// An integer of any width; none for a value of another type.
std::optional<int64_t> as_integer(const Value& value);
/// A float of either width; none for a value of another type.
std::optional<double> as_float(const Value& value);

/// The name and the payload: "INT4(42)", "BINARY([97, 98])". The date of a `MatValue` is called "DATA".
std::string debug_text(const Value& value);
std::string debug_text(const MatValue& value);

/// A value of another type than the one that is needed here.
[[noreturn]] void unexpected_value(const Value& value, ColumnType needed);

/// The payload of a value that must be of the type; `T` is the C++ type of its rows. Types that look alike in
/// memory are still different: a DATE is no INT4.
template <class T>
T unwrap(const Value& value, ColumnType type) {
  if (value.type != type) unexpected_value(value, type);
  return std::get<T>(value.payload);
}

}  // namespace engine

namespace engine::wire {

/// `{"INT4":42}`. Bytes are an array of numbers, and a date is called "DATA".
template <>
struct Codec<MatValue> {
  static void read(Reader& in, MatValue& value);
  static void write(std::string& out, const MatValue& value);
  static void debug(std::string& out, const MatValue& value) { out += debug_text(value); }
};

}  // namespace engine::wire
