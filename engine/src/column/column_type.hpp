#pragma once
// The thirteen logical types of a column, and the eight physical kinds that stand behind them.

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "typ/datetime.hpp"
#include "wire/names.hpp"

namespace engine {

/// The position is the type's identity in the binary stream, the name in the plan's wire form.
enum class ColumnType : uint8_t {
  BOOL,
  INT2,
  INT4,
  INT8,
  FLOAT4,
  FLOAT8,
  DECIMAL,
  DATE,
  TIME,
  TIMESTAMP,
  TIMESTAMPTZ,
  INTERVAL,
  BINARY
};
WIRE_NAMES(ColumnType, "BOOL", "INT2", "INT4", "INT8", "FLOAT4", "FLOAT8", "DECIMAL", "DATE", "TIME", "TIMESTAMP",
           "TIMESTAMPTZ", "INTERVAL", "BINARY")

/// How the rows lie in memory. Columns of one kind can take each other's rows.
enum class Kind : uint8_t { Bit, Int16, Int32, Int64, Float32, Float64, Interval, Bytes };

inline constexpr Kind kinds[] = {Kind::Bit,     Kind::Int16,    Kind::Int32, Kind::Int64, Kind::Float32,
                                 Kind::Float64, Kind::Bytes,    Kind::Int32, Kind::Int64, Kind::Int64,
                                 Kind::Int64,   Kind::Interval, Kind::Bytes};
constexpr Kind kind_of(ColumnType type) { return kinds[size_t(type)]; }

inline std::string_view name_of(ColumnType type) { return wire::names_of<ColumnType>()[size_t(type)]; }

/// Bytes per row of fixed width; 0 for bits and bytes.
constexpr size_t width_of(ColumnType type) {
  constexpr size_t widths[] = {0, 2, 4, 8, 4, 8, 16, 0};
  return widths[size_t(kind_of(type))];
}

/// Calls `f.operator()<T>()` with the C++ type of one row: bool, an integer, a float, `Interval`, or
/// `std::string_view` for DECIMAL and BINARY. Whatever is said for every type is said once, through this.
template <class F>
decltype(auto) visit(Kind kind, F&& f) {
  switch (kind) {
    case Kind::Bit:
      return f.template operator()<bool>();
    case Kind::Int16:
      return f.template operator()<int16_t>();
    case Kind::Int32:
      return f.template operator()<int32_t>();
    case Kind::Int64:
      return f.template operator()<int64_t>();
    case Kind::Float32:
      return f.template operator()<float>();
    case Kind::Float64:
      return f.template operator()<double>();
    case Kind::Interval:
      return f.template operator()<Interval>();
    case Kind::Bytes:
      return f.template operator()<std::string_view>();
  }
  __builtin_unreachable();
}

template <class T>
inline constexpr Kind kind_for = [] {
  if constexpr (std::is_same_v<T, bool>) return Kind::Bit;
  if constexpr (std::is_same_v<T, int16_t>) return Kind::Int16;
  if constexpr (std::is_same_v<T, int32_t>) return Kind::Int32;
  if constexpr (std::is_same_v<T, int64_t>) return Kind::Int64;
  if constexpr (std::is_same_v<T, float>) return Kind::Float32;
  if constexpr (std::is_same_v<T, double>) return Kind::Float64;
  if constexpr (std::is_same_v<T, Interval>) return Kind::Interval;
  if constexpr (std::is_same_v<T, std::string_view>) return Kind::Bytes;
}();

}  // namespace engine
