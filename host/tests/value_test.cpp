// Values and settings: what a query without tables can compute.

#include <gtest/gtest.h>

#include <random>

#include "host/host.h"
#include "host/server.hpp"

namespace {

// The quotes keep a sign within the value: '-32768'::int2 is valid, while in -32768::int2 the cast
// comes before the minus and overflows. Nothing is escaped, so a value may not contain a quote.
std::string literal(const std::string& value, const std::string& type) { return "'" + value + "'::" + type; }

std::string op(const std::string& left, const char* name, const std::string& right) {
  return left + " " + name + " " + right;
}

/// The one value as text, or the SQLSTATE of its failure.
std::string evaluate(const std::string& expression) {
  // Each expression gets a server of its own, so a failure leaves nothing behind for the next. As
  // value and SQLSTATE come back the same way, the tables below can expect either.
  try {
    return host::Server().run("SELECT " + expression).lines().at(0);
  } catch (const host::Error& error) {
    return error.sqlstate;
  }
}

// The types of both sides decide the result: 32767 + 1 overflows as int2 + int2 (22003) but is
// 32768 with an int4. A month is added before days and time: 31 January 2024 12:00 plus "1 mon 1
// day 01:30" goes to 29 February, 1 March and then 13:30. A time wraps at midnight, so 23:00 plus
// 2 hours is 01:00, and the day is dropped.
TEST(Values, Operators) {
  struct {
    const char *left_type, *left, *op, *right_type, *right, *result;
  } cases[] = {
      {"int2", "32767", "+", "int2", "1", "22003"},
      {"int2", "32767", "+", "int4", "1", "32768"},
      {"int8", "-9223372036854775808", "/", "int4", "-1", "22003"},
      {"int4", "-7", "%", "int4", "3", "-1"},
      {"int4", "1", "/", "int4", "0", "22012"},
      {"int4", "1", "+", "numeric", "0.5", "1.5"},
      {"int4", "1", "<", "float4", "1.5", "t"},
      {"float8", "1e308", "*", "float8", "10", "22003"},
      {"float8", "NaN", ">", "float8", "1e308", "t"},
      {"numeric", "-1.10", "+", "numeric", "0.1", "-1.00"},
      {"numeric", "1.10", "=", "numeric", "1.1", "t"},
      {"numeric", "1", "/", "numeric", "3", "0.33333333333333333333"},
      {"numeric", "-200000", "/", "numeric", "0.3", "-666666.666666666667"},
      {"numeric", "0", "/", "numeric", "7", "0.00000000000000000000"},
      {"numeric", "1", "/", "numeric", "0.0", "22012"},
      {"numeric", "-7.5", "%", "numeric", "2", "-1.5"},
      {"time", "23:00", "+", "interval", "1 day 02:00", "01:00:00"},
      {"timestamp", "2000-01-03 01:00", "-", "timestamp", "2000-01-01", "2 days 01:00:00"},
      {"varchar(5)", "abc", "<", "text", "abd", "t"},
      {"bpchar(5)", "ab", "=", "bpchar", "ab", "t"},
      {"text", "a", "||", "text", "b", "ab"},
      {"date", "2024-02-29", "+", "int4", "1", "2024-03-01"},
      {"date", "2024-03-01", "-", "date", "2024-02-01", "29"},
      {"date", "2000-01-01", "<", "timestamp", "2000-01-01 00:00:00.000001", "t"},
      {"timestamp", "2024-01-31 12:00", "+", "interval", "1 mon 1 day 01:30", "2024-03-01 13:30:00"},
      {"timestamp", "1999-12-31 23:59:59.5", "-", "interval", "-00:00:01", "2000-01-01 00:00:00.5"},
      {"interval", "1 mon", "=", "interval", "30 days", "t"},
      {"text", "a", "+", "int4", "1", "42883"},
  };
  for (const auto& test : cases)
    EXPECT_EQ(evaluate(op(literal(test.left, test.left_type), test.op, literal(test.right, test.right_type))),
              test.result)
        << test.left << " " << test.op << " " << test.right;
}

TEST(Values, FitTheirColumns) {
  struct {
    const char *type, *value, *result;
  } cases[] = {
      {"numeric(10,2)", "0.005", "0.01"},
      {"numeric(10,2)", "-0.0049", "0.00"},
      {"numeric(5,0)", "9999.5", "10000"},
      {"numeric(4,2)", "99.995", "22003"},
      {"numeric(20,8)", "12345678.5e-7", "1.23456785"},
      {"numeric(3,3)", "0.9994999", "0.999"},
      {"numeric", "1e-5", "0.00001"},
      {"numeric", "1.2.3", "22P02"},
      {"varchar(2)", "äö ", "äö"},
      {"varchar(2)", "abc", "22001"},
      {"bpchar(3)", "ä", "ä  "},
      {"bpchar(1)", "ab", "22001"},
      {"int4", "2147483648", "22003"},
      {"date", "2023-02-29", "22P02"},
      {"interval", "1 year 2 mons -3 days", "1 year 2 mons -3 days"},
      {"time", "24:01", "22P02"},
  };
  for (const auto& test : cases)
    EXPECT_EQ(evaluate(literal(test.value, test.type)), test.result) << test.type << " " << test.value;
}

TEST(Values, CastsBetweenNumbers) {
  struct {
    const char *target, *type, *value, *result;
  } cases[] = {
      {"int2", "int8", "-32768", "-32768"},
      {"int2", "int4", "32768", "22003"},
      {"int2", "float8", "32767.4", "32767"},
      {"int2", "float8", "32767.5", "22003"},
      {"int4", "float4", "-2147483648", "-2147483648"},
      {"int8", "float8", "9223372036854775808", "22003"},
      {"int8", "float8", "NaN", "22003"},
      {"float4", "float8", "1e39", "22003"},
      {"int4", "numeric", "-2.5", "-3"},
      {"int2", "numeric", "32767.5", "22003"},
      {"numeric", "float8", "0.1", "0.1"},
  };
  for (const auto& test : cases)
    EXPECT_EQ(evaluate(literal(test.value, test.type) + "::" + test.target), test.result)
        << test.target << " of " << test.type << " " << test.value;
}

TEST(Values, NumericArithmeticIsExact) {
  // The fixed seed makes each run use the same numbers, so a failure can be repeated.
  std::mt19937_64 random(1);
  // Writes an integer as a decimal with that many places, last digit first, and reverses it at the
  // end. For -5 with scale 2 it collects "5", "0", ".", "0" and "-", which gives "-0.05". Going on
  // while i <= scale supplies the zero before the point.
  auto text = [](__int128 value, int scale) {
    std::string digits;
    bool negative = value < 0;
    for (int i = 0; value != 0 || i <= scale; i++, value /= 10) {
      if (i == scale && scale) digits += '.';
      // The remainder of a negative value is negative or 0 in C++, so each digit needs its
      // absolute value.
      digits += static_cast<char>('0' + std::abs(static_cast<int>(value % 10)));
    }
    if (negative) digits += '-';
    return std::string(digits.rbegin(), digits.rend());
  };
  for (int i = 0; i < 2000; i++) {
    int scale = i % 11;
    // The random shift by 0 to 63 bits gives numbers of all sizes, down to 0 and -1, so b can also
    // be 0.
    auto any = [&] { return static_cast<int64_t>(random()) >> random() % 64; };
    int64_t a = any(), b = any();
    auto left = literal(text(a, scale), "numeric"), right = literal(text(b, scale), "numeric");
    // The sum of two int64 values can need 65 bits and their product 127, so the expected results
    // are computed in __int128.
    EXPECT_EQ(evaluate(op(left, "+", right)), text(__int128{a} + b, scale));
    EXPECT_EQ(evaluate(op(left, "-", right)), text(__int128{a} - b, scale));
    EXPECT_EQ(evaluate(op(left, "*", right)), text(__int128{a} * b, 2 * scale));
    // Both sides have the same scale, so the remainder of the integers is that of the decimals,
    // and in both the sign follows the left side.
    EXPECT_EQ(evaluate(op(left, "%", right)), b ? text(__int128{a} % b, scale) : "22012");
    EXPECT_EQ(evaluate(op(left, "<", right)), a < b ? "t" : "f");
  }
}

TEST(Settings, AreGuarded) {
  // They are static so that the hook can assign without a capture, which it needs to be a plain
  // function pointer.
  static int size, assigned;
  static char* folder;
  host::Server server;
  // Comes before the variable is defined; the definition then has to take this value instead of
  // its default "/".
  server.configure("test.folder", "/configured");
  auto assign = [](int value, void*) {
    if (value == 13) elog(ERROR, "an unlucky number");
    assigned = value;
  };
  DefineCustomIntVariable("test.size", "", nullptr, &size, 10, 1, 32, PGC_SUSET, 0, nullptr, assign, nullptr);
  DefineCustomStringVariable("test.folder", "", nullptr, &folder, "/", PGC_POSTMASTER, 0, nullptr, nullptr, nullptr);
  // Defining the variable has already called the hook with the default.
  EXPECT_EQ(assigned, 10);
  EXPECT_EQ(server.show("test.folder"), "/configured");

  // The cases build on each other: the first sets 32, and each failure after it must leave that
  // value in place, even 13, which is in the range but rejected by the hook. The limits 1 and 32
  // are themselves allowed.
  struct {
    const char *name, *value;
    bool superuser;
    const char *sqlstate, *then;
  } cases[] = {{"test.size", "32", true, "", "32"},
               {"test.size", "33", true, "22023", "32"},
               {"test.size", "0", true, "22023", "32"},
               {"test.size", "many", true, "22023", "32"},
               {"test.size", "5", false, "42501", "32"},
               {"test.size", "13", true, "XX000", "32"},
               {"test.folder", "/x", true, "55P02", "/configured"},
               {"work_mem", "64", false, "", "64"}};
  for (const auto& test : cases) {
    // Stays empty if the value is accepted, which is what the cases with "" expect.
    std::string sqlstate;
    try {
      server.set(test.name, test.value, test.superuser);
    } catch (const host::Error& error) {
      sqlstate = error.sqlstate;
    }
    EXPECT_EQ(sqlstate, test.sqlstate) << test.name << " " << test.value;
    EXPECT_EQ(server.show(test.name), test.then);
  }
  // Looks at the C variable itself, which must not have changed either when the hook failed.
  EXPECT_EQ(size, 32);
}

}  // namespace
