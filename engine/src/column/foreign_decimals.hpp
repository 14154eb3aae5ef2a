#pragma once
// Decimals that another process has written. Those in DECIMAL columns are checked once, where they come in; all other
// code trusts them. Bytes in BINARY columns aren't, so the average checks the sums in its partial states itself.

#include "column/column.hpp"

namespace engine {

/// The same numbers in the normal form of `Decimal`, which a peer may depart from by zero digits at either end. Bytes
/// that are no number are an `Error`. Among `partial_states`, a row without bytes stays: it is a sum without values.
Column checked_decimals(Column column, bool partial_states);

}  // namespace engine
