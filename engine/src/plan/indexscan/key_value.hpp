#pragma once
// An index is searched with values of its columns' own types; a query may compare them with others.

#include "column/value.hpp"

namespace engine {

/// How a value fits a type.
enum class Fit {
  Exact,
  Rounded,     // no value of the type lies between it and what it became
  AboveRange,  // larger than every value of the type
  BelowRange,
  Foreign,  // the two types have no common order
};

/// Makes the value one of the type, if it fits exactly or rounded.
Fit try_convert_value(Value& value, ColumnType type);

}  // namespace engine
