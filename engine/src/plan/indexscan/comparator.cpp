/*
 * Gives index column values their order. Each cmp brings both operands to one C++ type, compares
 * them and reduces the result to -1, 0 or 1 through sign_of. An operand that has no such form
 * raises an internal error, so the range walk in indexkey.cpp runs query values through
 * try_convert_value before it compares them.
 */
#include "plan/indexscan/comparator.hpp"

#include "error.hpp"
#include "plan/key_order.hpp"
#include "typ/decimal.hpp"

namespace engine {

using enum ColumnType;

/// What is neither equal nor less counts as greater.
static int sign_of(std::partial_ordering order) { return order == 0 ? 0 : order < 0 ? -1 : 1; }

static std::string shown(const Value& value) { return "Some(" + debug_text(materialize(value)) + ")"; }

int IntegerComparator::cmp(const Value& a, const Value& b) const {
  auto x = as_integer(a), y = as_integer(b);
  // When x is present, b must be the operand that failed. When both failed, only a is shown.
  if (!x || !y) throw Error::internal("Unexpected arguments for IntegerComparator: " + shown(x ? b : a));
  return sign_of(*x <=> *y);
}

int FloatComparator::cmp(const Value& a, const Value& b) const {
  auto x = as_float(a), y = as_float(b);
  if (!x || !y) throw Error::internal("Unexpected arguments for FloatComparator: " + shown(x ? b : a));
  // A NaN is unordered and so comes out as 1. The range walk drops NaNs from its equality lists
  // before it sorts them with a comparator.
  return sign_of(*x <=> *y);
}

int TextComparator::cmp(const Value& a, const Value& b) const {
  return sign_of(compare_texts(collation, a, b, [](const Value& value) { return std::string(name_of(value.type)); }));
}

int DecimalComparator::cmp(const Value& a, const Value& b) const {
  // Nothing is widened here: an integer beside a decimal is an error too.
  if (a.type != DECIMAL || b.type != DECIMAL)
    throw Error::internal("Unexpected argument for DecimalComparator: " + shown(a) + " and " + shown(b) + " ");
  auto number = [](const Value& value) { return Decimal::from_bytes(std::get<std::string_view>(value.payload)); };
  return sign_of(number(a) <=> number(b));
}

int TemporalComparator::cmp(const Value& a, const Value& b) const {
  if (a.type == DATE && b.type == DATE) return sign_of(std::get<int32_t>(a.payload) <=> std::get<int32_t>(b.payload));
  // A date counts as a timestamp without a zone, so DATE with TIMESTAMP passes and DATE with
  // TIMESTAMPTZ fails.
  auto clock = [](const Value& value) { return value.type == DATE ? TIMESTAMP : value.type; };
  if (clock(a) != clock(b) || (clock(a) != TIME && clock(a) != TIMESTAMP && clock(a) != TIMESTAMPTZ))
    throw Error::internal("Unexpected arguments for TemporalComparator: " + shown(a) + " and " + shown(b));
  auto microseconds = [](const Value& value) {
    return value.type == DATE ? date_to_timestamp({std::get<int32_t>(value.payload)}).v
                              : std::get<int64_t>(value.payload);
  };
  return sign_of(microseconds(a) <=> microseconds(b));
}

void ScanKeyComparator::wire_register(wire::Registry<ScanKeyComparator>& types) {
  types.add<IntegerComparator>();
  types.add<FloatComparator>();
  types.add<TextComparator>();
  types.add<DecimalComparator>();
  types.add<TemporalComparator>();
}

}  // namespace engine
