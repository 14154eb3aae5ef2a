/*
 * Defines the arithmetic rows of the operator catalogue for integers, floats, dates, times and
 * intervals. Each rule computes one row; `op_of` reads the operand and result types off its call
 * operator, and `run_rule` makes the column loops from it. A rule without a result for some values
 * also has `refuses` and `raise`. The loop first raises for refused rows that are valid and asked
 * for, then computes all rows, null ones included. A call operator must therefore get through
 * every pair of values without trapping or throwing.
 */
#include <cmath>
#include <functional>

#include "scalar/operator_rule.hpp"

namespace engine {

/// Applies a function object such as std::plus<>. Results of integers that are out of range wrap around, which C++
/// lets unsigned numbers do only, and none that are shorter than int.
template <class F, class T>
static T calculate(T a, T b) {
  if constexpr (std::floating_point<T>) {
    return F()(a, b);
  } else {
    using Wrapping = std::conditional_t<(sizeof(T) < sizeof(int)), unsigned, std::make_unsigned_t<T>>;
    // As uint16_t, two shorts would be promoted to int, where 65535 * 65535 overflows. As
    // unsigned, 30000 + 30000 is 60000, which comes back as the int16_t -5536.
    return T(F()(Wrapping(a), Wrapping(b)));
  }
}

/// Two numbers are brought to the wider type first.
template <class F, class L, class R>
struct Calculate {
  using T = std::common_type_t<L, R>;
  T operator()(L a, R b) const { return calculate<F>(T(a), T(b)); }
};

struct FloatRemainder {
  template <class T>
  T operator()(T a, T b) const {
    return std::fmod(a, b);
  }
};

template <bool remainder, class L, class R>
struct DivideIntegers {
  using T = std::common_type_t<L, R>;
  // The single | and & evaluate all parts without a branch. The minimum is that of the wider type:
  // an int2 of -32768 divided by an int4 of -1 passes, because 32768 fits.
  static bool refuses(L a, R b) { return (b == 0) | ((b == -1) & (T(a) == std::numeric_limits<T>::min())); }
  [[noreturn]] static void raise(L, R b) {
    if (b == 0)
      fault(remainder ? "attempt to calculate the remainder with a divisor of zero" : "attempt to divide by zero");
    fault(remainder ? "attempt to calculate the remainder with overflow" : "attempt to divide with overflow");
  }
  // Null and unwanted rows get here with any divisor, so zero must not trap. The quotient by the
  // changed divisor is meaningless, but no valid and wanted row shows it: `raise` has thrown
  // before.
  T operator()(L left, R right) const {
    T a = left, b = right ^ R(refuses(left, right));  // 0 and -1 become 1 and -2, which divide everything
    // Vectors divide floats only. A double is exact enough to find the quotient of short integers.
    T quotient = sizeof(T) < 8 ? T(int(double(a) / double(b))) : T(a / b);
    // The quotient is cut towards zero, so the remainder takes the sign of the dividend: -7 and 2
    // give -3 and -7 + 6 = -1.
    return remainder ? T(a - quotient * b) : quotient;
  }
};

// Infinite dates are refused because the difference of their stored numbers would pass for a real
// count of days.
struct DaysBetween {
  int32_t operator()(Date a, Date b) const { return calculate<std::minus<>>(a.v, b.v); }
  static bool refuses(Date a, Date b) { return a.infinite() || b.infinite(); }
  [[noreturn]] static void raise(Date, Date) { fault("cannot subtract infinite dates"); }
};

template <class T>
struct TimeBetween {
  Interval operator()(T a, T b) const {
    int64_t difference = calculate<std::minus<>>(a.v, b.v);
    // Both parts are cut towards zero and share a sign: 36 hours are 129600000000 microseconds,
    // thus 1 day and 43200000000000 nanoseconds, and -36 hours are -1 day and -12 hours.
    return {0, int32_t(difference / microseconds_per_day), difference % microseconds_per_day * 1000};
  }
  static bool refuses(T a, T b) { return infinite(a.v) || infinite(b.v); }
  [[noreturn]] static void raise(T, T) { fault("cannot subtract infinite timestamps"); }
};

template <class T, int sign>
struct AddInterval {
  // A refused row gives its timestamp back, since the loop computes it even if it is null. `raise`
  // makes the very call that is left out here, so that the fault is that of `add_interval`.
  T operator()(T timestamp, Interval interval) const {
    return refuses(timestamp, interval) ? timestamp : add_interval(timestamp, interval, sign);
  }
  static bool refuses(T timestamp, Interval) { return timestamp.v < first_timestamp && !infinite(timestamp.v); }
  static void raise(T timestamp, Interval interval) { add_interval(timestamp, interval, sign); }
};

// Infinity stays infinity, whatever the number of days.
static Date add_days(Date date, int32_t days) {
  return date.infinite() ? date : Date{calculate<std::plus<>>(date.v, days)};
}

static Timestamp at(Date date, Time time) {
  Timestamp midnight = date_to_timestamp(date);
  // Adding a time would move an infinite timestamp off the value that marks it as infinite.
  return date.infinite() ? midnight : Timestamp{calculate<std::plus<>>(midnight.v, time.v)};
}

/// The time of day, however many days the clock has passed.
static Time time_of_day(int64_t microseconds) {
  // The remainder of a negative number is negative: 01:00 less 2 hours is -3600000000, and one day
  // more makes it 82800000000, which is 23:00.
  int64_t rest = microseconds % microseconds_per_day;
  return {rest < 0 ? rest + microseconds_per_day : rest};
}

// Deduction needs a rule with a single const call operator that is no template. `FloatRemainder`,
// whose operator is one, therefore comes wrapped in `Calculate`.
template <class Rule, class Out, class L, class R>
static BinaryOp op_of(Out (Rule::*)(L, R) const, std::string name, const char* symbol) {
  return binary_op<L, R, Out>(std::move(name), symbol, CheckOrder::Sum, run_rule<Rule, L, R>);
}

void add_arithmetic(std::vector<BinaryOp>& ops) {
  // Only the type of the rule is used. The loop makes its own `Rule()`, so a rule can hold no
  // state and a lambda no captures.
  auto add = [&]<class Rule>(std::string name, const char* symbol, Rule, CheckOrder order = CheckOrder::Sum) {
    ops.push_back(op_of(&Rule::operator(), std::move(name), symbol));
    ops.back().order = order;
  };

  auto numbers = [&]<class L, class R>() {
    // Equal types are named once, as in "Plusi4", and different ones both, as in "Plusi2i4". Nodes
    // are registered under these names.
    std::string code = std::same_as<L, R> ? code_of<L>() : code_of<L>() + code_of<R>();
    add("Plus" + code, "+", Calculate<std::plus<>, L, R>());
    add("Sub" + code, "-", Calculate<std::minus<>, L, R>());
    add("Mul" + code, "*", Calculate<std::multiplies<>, L, R>());
    if constexpr (std::integral<L>) {
      add("Div" + code, "/", DivideIntegers<false, L, R>(), CheckOrder::Quotient);
      add("Rem" + code, "%", DivideIntegers<true, L, R>(), CheckOrder::Quotient);
    } else {
      // Float rules refuse nothing: a division by zero gives infinity or NaN.
      add("Div" + code, "/", Calculate<std::divides<>, L, R>(), CheckOrder::Quotient);
      add("Rem" + code, "%", Calculate<FloatRemainder, L, R>(), CheckOrder::Quotient);
    }
  };
  for_each_pair<int16_t, int32_t, int64_t>(numbers);
  for_each_pair<float, double>(numbers);

  add("PlusDateDays", "+", [](Date a, int32_t days) { return add_days(a, days); });
  // Negating by a wrapping subtraction keeps the smallest int32_t defined: it stays itself, and
  // the wrapping sum is still the right one modulo 2^32.
  add("SubDateDays", "-", [](Date a, int32_t days) { return add_days(a, calculate<std::minus<>>(0, days)); });
  add("SubDate", "-", DaysBetween());
  add("PlusDateInterval", "+", [](Date a, Interval b) { return add_interval(a, b); });
  add("SubDateInterval", "-", [](Date a, Interval b) { return add_interval(a, b, -1); });
  add("AddDateTime", "+", [](Date a, Time b) { return at(a, b); });
  add("AddTimeDate", "+", [](Time a, Date b) { return at(b, a); });
  add("AddTimestampInterval", "+", AddInterval<Timestamp, 1>());
  add("SubTimestampInterval", "-", AddInterval<Timestamp, -1>());
  add("AddTimestampTzInterval", "+", AddInterval<TimestampTz, 1>());
  add("SubTimestampTzInterval", "-", AddInterval<TimestampTz, -1>());
  add("SubTimestamp", "-", TimeBetween<Timestamp>());
  add("SubTimestampTz", "-", TimeBetween<TimestampTz>());
  // Microseconds become nanoseconds. The days stay 0, as two times of day are less than a day
  // apart.
  add("SubTime", "-", [](Time a, Time b) {
    return Interval{0, 0, calculate<std::multiplies<>>(calculate<std::minus<>>(a.v, b.v), int64_t(1000))};
  });
  add("AddTimeInterval", "+",
      [](Time a, Interval b) { return time_of_day(calculate<std::plus<>>(a.v, b.microseconds())); });
  add("SubTimeInterval", "-",
      [](Time a, Interval b) { return time_of_day(calculate<std::minus<>>(a.v, b.microseconds())); });
}

}  // namespace engine
