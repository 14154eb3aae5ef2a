/*
 * Checks date arithmetic and decimal numbers against answers worked out by other means. For
 * intervals, days are counted from 2000-01-01 and scaled to the microseconds that add_interval()
 * returns. For decimals, tables fix the parsed groups, the bytes and the printed form; then random
 * pairs are computed again with integers of unlimited size. The random generators have fixed
 * seeds, so a failure comes back on the next run.
 */
#include <gtest/gtest.h>

#include <boost/multiprecision/cpp_int.hpp>
#include <random>

#include "fixtures/failure.hpp"
#include "typ/datetime.hpp"
#include "typ/decimal.hpp"
#include "wire/wire.hpp"

using namespace engine;
using namespace std::string_literals;

namespace {

bool leap(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

int month_length(int year, int month) {
  constexpr int lengths[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  return month == 2 && leap(year) ? 29 : lengths[month - 1];
}

/// Days from 2000-01-01, counted year by year and month by month.
int day_number(int year, int month, int day) {
  // A year before 2000 goes back by whole years, its own included, then forward by months:
  // 1999-12-31 gives 30 - 365 + 334 = -1, the day before day 0.
  int days = day - 1;
  for (int y = 2000; y < year; y++) days += 365 + leap(y);
  for (int y = year; y < 2000; y++) days -= 365 + leap(y);
  for (int m = 1; m < month; m++) days += month_length(year, m);
  return days;
}

// Timestamps count microseconds, so an hour is 3600 million of them. The ends of int64_t stand for
// infinity; the lower one is written -forever - 1.
constexpr int64_t hour = 3'600'000'000, forever = std::numeric_limits<int64_t>::max();

}  // namespace

// Every day of ten thousand years, each moved by another number of months.
TEST(Interval, MonthsFollowTheCalendar) {
  // Index 0 is January of the year 1. The table runs to the year 10010 because dates up to 9999
  // are moved as much as 119 months on.
  std::vector<int> first_of_month;  // from the year 1 on
  for (int day = day_number(1, 1, 1), year = 1; year <= 10'010; year++)
    for (int month = 1; month <= 12; day += month_length(year, month++)) first_of_month.push_back(day);

  int day = first_of_month[0];
  for (int m = 0; m < 9999 * 12; m++)
    for (int day_of_month = 1; day < first_of_month[m + 1]; day++, day_of_month++) {
      // The remainder has the sign of `day`, so dates before 2000 move back and later ones
      // forward, by up to 119 months.
      int months = day % 120;
      if (m + months < 0) continue;
      // A day that the target month lacks spills over: 31 January 2023 plus one month is 1
      // February plus 30 days, which is 3 March.
      int64_t expected = (first_of_month[m + months] + day_of_month - 1) * microseconds_per_day;
      ASSERT_EQ(add_interval(Date{day}, {months, 0, 0}).v, expected) << day << " + " << months;
      ASSERT_EQ(add_interval(Date{day}, {-months, 0, 0}, -1).v, expected) << day << " - " << -months;
      ASSERT_EQ(add_interval(Timestamp{day * microseconds_per_day + 5}, {months, 0, 0}).v, expected + 5);
    }
}

// The order shows in 2001-01-31 plus a month and a day: the month leads to 3 March and the day to
// 4 March. With the day first it would be 1 March.
TEST(Interval, MonthsThenDaysThenTime) {
  // The last part of an interval is in nanoseconds, `time` in microseconds after midnight of the
  // target day. Fractions are cut toward zero: -1999 ns move by one microsecond, not two.
  struct {
    int year, month, day, hours, sign;
    Interval interval;
    int to_year, to_month, to_day;
    int64_t time;
  } cases[] = {
      {2023, 1, 31, 0, 1, {1, 0, 0}, 2023, 3, 3, 0},
      {2024, 1, 31, 10, 1, {1, 0, 0}, 2024, 3, 2, 10 * hour},
      {2023, 5, 31, 0, -1, {13, 0, 0}, 2022, 5, 1, 0},
      {2000, 12, 1, 0, -1, {12, 0, 0}, 1999, 12, 1, 0},
      {2001, 1, 31, 10, 1, {1, 1, 1000 * hour}, 2001, 3, 4, 11 * hour},
      {2023, 3, 15, 0, -1, {0, 1, 1500}, 2023, 3, 13, 24 * hour - 1},
      {1995, 3, 15, 1, 1, {0, 0, -1999}, 1995, 3, 15, hour - 1},
      {1995, 3, 15, 1, 1, {0, 0, 0}, 1995, 3, 15, hour},
  };
  for (auto& c : cases) {
    int day = day_number(c.year, c.month, c.day);
    int64_t expected = day_number(c.to_year, c.to_month, c.to_day) * microseconds_per_day + c.time;
    int64_t moment = day * microseconds_per_day + c.hours * hour;
    EXPECT_EQ(add_interval(Timestamp{moment}, c.interval, c.sign).v, expected) << c.year << "-" << c.month;
    EXPECT_EQ(add_interval(TimestampTz{moment}, c.interval, c.sign).v, expected) << c.year << "-" << c.month;
    if (c.hours == 0) {
      EXPECT_EQ(add_interval(Date{day}, c.interval, c.sign).v, expected) << c.year << "-" << c.month;
    }
  }
}

TEST(Interval, InfinityStaysAndPrehistoryFaults) {
  // The ends of int32_t are the infinite dates, and they must widen to the infinite timestamps.
  Date past{std::numeric_limits<int32_t>::min()}, future{std::numeric_limits<int32_t>::max()};
  for (int sign : {1, -1}) {
    EXPECT_EQ(add_interval(past, {1, 2, 3000}, sign).v, -forever - 1);
    EXPECT_EQ(add_interval(future, {1, 2, 3000}, sign).v, forever);
    for (int64_t infinite : {-forever - 1, forever})
      EXPECT_EQ(add_interval(Timestamp{infinite}, {1, 2, 3000}, sign).v, infinite);
    // Both are finite but lie before the first timestamp, so they fault even with an empty
    // interval. The first timestamp itself passes.
    for (int64_t early : {-forever, first_timestamp - 1}) {
      EXPECT_THROW(add_interval(Timestamp{early}, {}, sign), Fault);
      EXPECT_THROW(add_interval(TimestampTz{early}, {}, sign), Fault);
    }
    EXPECT_EQ(add_interval(Timestamp{first_timestamp}, {}, sign).v, first_timestamp);
    // The largest counts wrap; the sanitizers watch that nothing else happens.
    Interval largest{std::numeric_limits<int32_t>::min(), std::numeric_limits<int32_t>::min(), -forever - 1};
    add_interval(Timestamp{forever - 1}, largest, sign);
    add_interval(Date{future.v - 1}, largest, sign);
    add_interval(Date{past.v + 1}, largest, sign);
  }
}

namespace {

using Words = std::vector<int>;

std::string bytes(const Decimal& x) { return std::string(x.bytes()); }

/// Sign, weight and digits.
Words words(const Decimal& x) {
  Words words{x.sign(), x.weight()};
  for (int i = 0; i < x.digit_count(); i++) words.push_back(x.digit(i));
  return words;
}

}  // namespace

TEST(Wire, DatesAreBareNumbers) {
  EXPECT_EQ(wire::write(std::pair(Date{-3}, Interval{1, 2, 3000})), R"([-3,{"month":1,"day":2,"ns":3000}])");
  EXPECT_EQ(wire::read<Timestamp>("8000"), Timestamp{8000});
  EXPECT_EQ(wire::read<TimestampTz>("-8000"), TimestampTz{-8000});
  EXPECT_EQ(wire::read<Time>("0"), Time{0});
}

TEST(Decimal, TextAndBack) {
  struct {
    std::string text;
    Words words;
    std::string back;
  } cases[] = {
      {"012.50", {1, 0, 12, 5000}, "12.5"},
      {"12345678", {1, 1, 1234, 5678}, "12345678"},
      {"-0.00123", {-1, -1, 12, 3000}, "-0.00123"},
      {"+.00005", {1, -2, 5000}, "0.00005"},
      {"10000", {1, 1, 1}, "10000"},
      {"1234567890000.", {1, 3, 1, 2345, 6789}, "1234567890000"},
      {"0.000000001", {1, -3, 1000}, "0.000000001"},
      {"-0.000", {0, 0}, "0"},
      {"12abc.5.5", {1, 0, 12}, "12"},
      {"1.2x3", {1, 0, 1, 2000}, "1.2"},
      {"-", {0, 0}, "0"},
      {" 5", {0, 0}, "0"},
      {"nAN", {2, 0}, "NaN"},
      {"+nan", {0, 0}, "0"},
      {"nan ", {0, 0}, "0"},
  };
  Scope scope;
  for (auto& c : cases) {
    Decimal x = Decimal::from_str(c.text, scope);
    EXPECT_EQ(words(x), c.words) << c.text;
    EXPECT_EQ(x.to_char_vec(), c.back) << c.text;
  }
  // Sign, weight and digits are 16-bit little-endian numbers: 88 13 is 0x1388, or 5000. The s
  // suffix keeps the zero bytes, at which a plain literal would end.
  EXPECT_EQ(bytes(Decimal::from_str("12.5", scope)), "\1\0\0\0\x0C\0\x88\x13"s);
  EXPECT_EQ(bytes(Decimal::nan()), "\2\0\0\0"s);
  EXPECT_EQ(failure([&] { Decimal::from_str("1.2.3", scope); }), "invalid input syntax for type decimal: 1.2.3");

  // 131072 digits are 32768 groups, so the weight is 32767, the greatest that a signed 16-bit
  // number holds.
  std::string longest = std::string(131'072, '9') + "." + std::string(16'383, '9');
  EXPECT_EQ(Decimal::from_str(longest, scope).to_char_vec(), longest);
}

// Equal numbers must have equal bytes whatever type they come from. Floats turn into the shortest
// decimal that reads back as the same float, so 0.1f gives 0.1.
TEST(Decimal, NumbersOfAllTypesHaveOneForm) {
  Scope scope;
  auto text = [&](const char* text) { return bytes(Decimal::from_str(text, scope)); };
  for (int64_t value : {int64_t(0), int64_t(10000), int64_t(-20'000'000), int64_t(INT32_MIN), INT64_MIN, INT64_MAX})
    EXPECT_EQ(bytes(Decimal::from_int(value, scope)), text(std::to_string(value).c_str()));
  __int128 smallest = __int128(1) << 127;
  EXPECT_EQ(bytes(Decimal::from_int(smallest, scope)), text("-170141183460469231731687303715884105728"));

  EXPECT_EQ(bytes(Decimal::from_f32(0.1f, scope)), text("0.1"));
  EXPECT_EQ(bytes(Decimal::from_f32(-3.4028235e38f, scope)), text("-340282350000000000000000000000000000000"));
  EXPECT_EQ(bytes(Decimal::from_f64(0.1 + 0.2, scope)), text("0.30000000000000004"));
  EXPECT_EQ(bytes(Decimal::from_f64(1.5e-7, scope)), text("0.00000015"));
  EXPECT_EQ(bytes(Decimal::from_f64(1e20, scope)), text("100000000000000000000"));
  EXPECT_EQ(bytes(Decimal::from_f64(5e-324, scope)), text(("0." + std::string(323, '0') + "5").c_str()));
  EXPECT_EQ(bytes(Decimal::from_f64(-0.0, scope)), text("0"));
  EXPECT_EQ(bytes(Decimal::from_f64(std::nan(""), scope)), text("nan"));
  EXPECT_EQ(failure([&] { Decimal::from_f64(-INFINITY, scope); }), "cannot convert infinity to numeric");
}

// The forms are empty, a sign without a weight, and a sign and weight followed by half a digit.
TEST(Decimal, RefusesBrokenForms) {
  for (std::string form : {""s, "\1\0"s, "\1\0\0\0\5"s})
    EXPECT_EQ(failure([&] { Decimal::from_bytes(form); }),
              "fault: assertion failed: s.len().is_even() && s.len() >= 2");
  std::string nan = "\2\0\0\0"s;
  EXPECT_EQ(failure([&] { Decimal::from_binary(nan); }), "fault: assertion failed: sign != NUMERIC_NAN");
  EXPECT_EQ(Decimal::from_bytes(nan), Decimal::nan());
}

// The number of places depends on the operands: 1 / 3 gets 20, and 1 / 300000 gets 24 because its
// first digit lies a group lower. NaN wins over a zero divisor.
TEST(Decimal, Divides) {
  // One unit in the thousandth place. Divided by 1.9 it is 0.526 units and rounds up to one;
  // divided by 2 it is exactly half and becomes 0.
  std::string tiny = "0." + std::string(999, '0') + "1";
  struct {
    std::string x, y, quotient;
  } cases[] = {
      {"1", "3", "0.33333333333333333333"},
      {"2", "3", "0.66666666666666666667"},
      {"10", "4", "2.5"},
      {"1", "300000", "0.000003333333333333333333"},
      {"-0.00010001", "2", "-0.000050005"},
      {"1.0000000000000000000000005", "1", "1.0000000000000000000000005"},
      {"0", "-5", "0"},
      {"nan", "0", "NaN"},
      // A thousand places at most; a half is rounded down.
      {tiny, "1.9", tiny},
      {tiny, "2", "0"},
      {tiny, "100000000", "0"},
  };
  Scope scope;
  for (auto& c : cases) {
    Decimal x = Decimal::from_str(c.x, scope), y = Decimal::from_str(c.y, scope);
    EXPECT_EQ(Decimal::div(x, y, scope).to_char_vec(), c.quotient) << c.x << " / " << c.y;
  }
  EXPECT_EQ(failure([&] { Decimal::div(Decimal::from_int(1, scope), Decimal(), scope); }), "division by zero");
}

namespace {

using boost::multiprecision::cpp_int;

/// digits * 10000^exponent, worked out with other means.
struct Exact {
  cpp_int digits;
  int exponent;

  // The exponent is that of the last digit: 12.5 has the digits 12 and 5000 and weight 0, so it is
  // 125000 * 10000^-1. Zero has no digits and gets exponent 1.
  explicit Exact(const Decimal& x) : exponent(x.weight() - x.digit_count() + 1) {
    for (int i = 0; i < x.digit_count(); i++) digits = digits * 10000 + x.digit(i);
    digits *= x.sign();
  }
  // The exponent asked for must not exceed the number's own, or the power would be negative.
  cpp_int at(int exponent) const { return digits * pow(cpp_int(10000), this->exponent - exponent); }
};

/// Lengths and positions that meet every road: numbers that fit into registers, longer ones, wide gaps between them.
class RandomDecimal {
 public:
  Decimal operator()(Scope& scope) {
    int longest = choose({2, 4, 7, 12, 40}), length = 1 + random_() % longest;
    std::string text = random_() % 2 ? "-" : "";
    int point = random_() % (length + 1);
    for (int i = 0; i < length; i++) {
      // One point in eight is followed by up to 49 zeros, which push the later groups out of line
      // with the stored ones. A point at `length` is never reached and leaves a whole number.
      if (i == point) text += '.' + std::string(random_() % 8 ? 0 : random_() % 50, '0');
      char group[8];
      // Digits at the ends of their range make carries, borrows and bad estimates.
      int digit = random_() % 3 ? random_() % 10000 : choose({0, 1, 4999, 5000, 9998, 9999});
      text.append(group, snprintf(group, sizeof group, "%04d", digit));
    }
    return Decimal::from_str(text, scope);
  }

 private:
  int choose(std::initializer_list<int> values) { return values.begin()[random_() % values.size()]; }

  std::mt19937 random_{7};
};

/// The quotient as a multiple of 10000^-groups: one more group decides on rounding.
cpp_int divide(const Decimal& x, const Decimal& y, int groups) {
  // Neither operand may be zero. For 2 / 3 with five groups the shift is 6, so 2 * 10^24 / 3 gives
  // 24 sixes; the last group, 6666, is above 5000 and rounds the other twenty up to end in 7.
  Exact a(x), b(y);
  int shift = a.exponent - b.exponent + groups + 1;
  cpp_int up = pow(cpp_int(10000), std::max(shift, 0)), down = pow(cpp_int(10000), std::max(-shift, 0));
  cpp_int quotient = abs(a.digits) * up / (abs(b.digits) * down);
  quotient = quotient / 10000 + (quotient % 10000 > 5000 ? 1 : 0);
  return x.sign() == y.sign() ? quotient : cpp_int(-quotient);
}

}  // namespace

TEST(Decimal, AgreesWithExactNumbers) {
  RandomDecimal random;
  Scope scope;
  // A failed ASSERT inside `check` leaves only the lambda, so the loop has to look for fatal
  // failures itself.
  for (int i = 0; i < 100'000 && !HasFatalFailure(); i++, scope.reset()) {
    Decimal x = random(scope), y = i % 20 ? random(scope) : x;
    Exact a(x), b(y);
    std::string message = x.to_char_vec() + " and " + y.to_char_vec();
    int exponent = std::min(a.exponent, b.exponent);
    cpp_int left = a.at(exponent), right = b.at(exponent);
    ASSERT_EQ(x <=> y, left.compare(right) <=> 0) << message;

    auto check = [&](const Decimal& result, const cpp_int& expected, int exponent) {
      Exact exact(result);
      // No digit may lie below the last place expected. A zero has no digits and so an exponent of
      // at least 1, whatever its operands were.
      ASSERT_GE(exact.exponent, result.sign() ? exponent : 1) << message;
      ASSERT_EQ(exact.at(std::min(exponent, exact.exponent)), expected) << message;
      // Reading the printed result again must give the same bytes, which shows up groups of zeros
      // that an operation left at either end.
      ASSERT_EQ(bytes(result), bytes(Decimal::from_str(result.to_char_vec(), scope))) << message;
    };
    check(Decimal::add(x, y, scope), left + right, exponent);
    check(Decimal::sub(x, y, scope), left - right, exponent);
    check(Decimal::mul(x, y, scope), a.digits * b.digits, a.exponent + b.exponent);
    if (x.sign() == 0 || y.sign() == 0) continue;
    // The group in which the quotient starts, guessed from the first digits. For 1 / 3 it is 0 - 0
    // - 1 = -1, which asks for 16 + 4 = 20 places, or five groups. The operands are too short to
    // reach the limit of a thousand places.
    int first_place = x.weight() - y.weight() - (x.digit(0) <= y.digit(0));
    int places = std::max({0, 16 - 4 * first_place, 8 - 4 * a.exponent, 8 - 4 * b.exponent});
    int groups = (places + 3) / 4;
    check(Decimal::div(x, y, scope), divide(x, y, groups), -groups);
  }
}

// NaN sorts above all numbers and, as every value also meets itself here, equals itself.
TEST(Decimal, Orders) {
  Scope scope;
  std::vector<Decimal> ascending;
  for (const char* text : {"-10000", "-1.50001", "-1.5", "-0.0001", "0", "0.0001", "1.5", "1.50001", "10000", "nan"})
    ascending.push_back(Decimal::from_str(text, scope));
  for (size_t i = 0; i < ascending.size(); i++)
    for (size_t k = 0; k < ascending.size(); k++)
      EXPECT_TRUE((ascending[i] <=> ascending[k]) == (i <=> k)) << i << ", " << k;
}

// Columns come from other processes. What their bytes mean may be nonsense, but nothing is read or written elsewhere.
TEST(Decimal, SurvivesForeignBytes) {
  std::mt19937 random(3);
  Scope scope;
  for (int i = 0; i < 2'000; i++, scope.reset()) {
    auto any = [&] {
      // Sign, weight and up to eleven digits, which may exceed 9999. The sign stays 1, and seven
      // weights in eight are small.
      std::string bytes(4 + 2 * (random() % 12), 0);
      for (char& byte : bytes) byte = random() % 4 ? random() : random() % 2 * 255;
      bytes[0] = 1, bytes[1] = 0;
      if (random() % 8) bytes[2] = random() % 6, bytes[3] = 0;
      return bytes;
    };
    std::string left = any(), right = any();
    Decimal x = Decimal::from_bytes(left), y = Decimal::from_bytes(right);
    (void)(x <=> y);
    // Printing the operands must not throw. Arithmetic may refuse them, so it runs inside
    // failure() and its outcome is ignored.
    x.to_char_vec();
    for (auto operation : {Decimal::add, Decimal::sub, Decimal::mul, Decimal::div})
      failure([&] { operation(x, y, scope).to_char_vec(); });
  }
}
