// The aggregate functions on their own: results, the bytes that peers see, and what they refuse.

#include <gtest/gtest.h>

#include "fixtures/aggregation_plans.hpp"
#include "fixtures/failure.hpp"
#include "typ/decimal.hpp"

using namespace engine;
using enum ColumnType;

namespace {

/// One function with the state of one group.
class Group {
 public:
  // The signature must be one that make_aggfn knows: for others it returns null, and the body
  // calls through the pointer. The state's memory and address are members, so they are ready
  // before the body runs.
  Group(std::string signature, ColumnType result, Expr argument)
      : function(make_aggfn(aggregate(std::move(signature), result, std::move(argument)))) {
    function->init_state(address_);
  }

  // The span covers the one address in this object, so the result mustn't outlive the Group.
  States states() const { return {{&address_, 1}, 0, outside_}; }
  // The values become column 1 of a block, which is why the tests pass var(1, ...) as the
  // argument. The same goes for the partial states in combine().
  void add(const Column& values) { function->transfn({SlotColumns{DataBlock::from_columns({values})}}, states()); }
  void combine(const Column& partials) {
    function->combinefn({SlotColumns{DataBlock::from_columns({partials})}}, states());
  }
  Column partial() const { return function->serializefn(states()); }
  std::string result() const { return cell_text(materialize(function->finalfn(states()).row(0))); }

  // Public because AllTravel puts a function that it has read from text in place of the first one.
  std::unique_ptr<AggregateFunction> function;

 private:
  // Mutable so that states(), which is const, can lend it to functions that allocate.
  mutable StatAllocator outside_;
  // Room for one state of up to 64 bytes, aligned for 8-byte values. address_ points into this
  // very object, so a copied or moved Group would still work on the old one's memory.
  uint64_t memory_[8] = {};
  StateAddress address_ = reinterpret_cast<StateAddress>(memory_);
};

// An empty list is handled apart, so that the first block is taken only when there are rows to
// fill it.
Column column_of(ColumnType type, const Texts& values) {
  return values.empty() ? Column(type) : blocks_of({type}, rows_from({type}, values))[0].column(0);
}

TEST(AggregateFunction, ResultsAndPartialStates) {
  const std::string largest = "9223372036854775807", zero = "0000000000000000";
  // Partial states are given in hex, numbers with the low byte first. A sum of integers or floats
  // is followed by a flag, 01 while no value has come, and zeros up to the state's full size. An
  // average carries its count: after the sum for integers and floats, before it for numeric. For
  // example, avg(int2) of -1, null and -2 sends -3 and then 2, as nulls aren't counted.
  struct {
    const char* signature;
    ColumnType input, output;
    Texts values;
    std::string result, partial;
  } cases[] = {
      {"count(int4)", INT4, INT8, {"1", "null", "3"}, "2", "0200000000000000"},
      {"count(binary)", BINARY, INT8, {"null"}, "0", zero},
      {"sum(int2)", INT2, INT8, {"-3", "null", "1"}, "-2", "feffffffffffffff 00 00000000000000"},
      {"sum(int4)", INT4, INT8, {"2147483647", "2147483647"}, "4294967294", "feffffff00000000 00 00000000000000"},
      {"sum(int4)", INT4, INT8, {"null"}, "null", zero + "01 00000000000000"},
      {"sum(int8)",
       INT8,
       DECIMAL,
       {largest, largest, "3"},
       "18446744073709551617",
       "0100000000000000 0100000000000000 00 00000000000000"},
      {"sum(int8)", INT8, DECIMAL, {}, "null", zero + zero + "01 00000000000000"},
      {"sum(float4)", FLOAT4, FLOAT4, {"16777216", "1", "1"}, "16777216", "0000804b 00 000000"},
      {"sum(float8)", FLOAT8, FLOAT8, {"1e16", "1", "-1e16", "1.5"}, "1.5", "000000000000f83f 00 00000000000000"},
      {"sum(numeric)", DECIMAL, DECIMAL, {"10000.5", "null", "-9999"}, "1.5", "0100 0000 0100 8813"},
      {"sum(numeric)", DECIMAL, DECIMAL, {"1.5", "-1.5"}, "0", "0000 0000"},
      {"sum(numeric)", DECIMAL, DECIMAL, {"1", "nan", "2"}, "NaN", "0200 0000"},
      {"sum(numeric)", DECIMAL, DECIMAL, {"null"}, "null", ""},
      {"avg(int2)", INT2, DECIMAL, {"-1", "null", "-2"}, "-1.5", "fdffffffffffffff 0200000000000000"},
      {"avg(int4)", INT4, DECIMAL, {"null"}, "null", zero + zero},
      {"avg(int8)", INT8, DECIMAL, {largest, largest}, largest, "feffffffffffffff" + zero + "0200000000000000"},
      {"avg(float4)", FLOAT4, FLOAT8, {"16777216", "1"}, "8388608.5", "0000001000007041 0200000000000000"},
      {"avg(float8)", FLOAT8, FLOAT8, {"1", "null", "2"}, "1.5", "0000000000000840 0200000000000000"},
      {"avg(numeric)",
       DECIMAL,
       DECIMAL,
       {"1", "2", "null", "2"},
       "1.6666666666666667",
       "0300000000000000 0100 0000 0500"},
      {"avg(numeric)", DECIMAL, DECIMAL, {"nan", "1"}, "NaN", "0200000000000000 0200 0000"},
      {"avg(numeric)", DECIMAL, DECIMAL, {}, "null", zero},
      {"any(binary)", BINARY, BINARY, {"", "b"}, "", ""},
      {"any(binary)", BINARY, BINARY, {"null", "b"}, "null", "null"},
      {"any(decimal)", DECIMAL, DECIMAL, {"-7", "1"}, "-7", "ffff 0000 0700"},
  };
  // Each case goes three ways: the result straight from the values, the partial state against the
  // expected bytes, and the result of a second function that combines those bytes.
  for (const auto& test : cases) {
    SCOPED_TRACE(test.signature + (" = " + test.result));
    // The second function stands for the final phase, whose input is a column of serialized states
    // and hence BINARY, whatever the type of the values.
    Group group(test.signature, test.output, var(1, test.input)), final(test.signature, test.output, var(1, BINARY));
    group.add(column_of(test.input, test.values));
    EXPECT_EQ(group.result(), test.result);
    // result() compares only text, in which an INT8 and a DECIMAL of 2 could look alike, so the
    // type is checked on its own.
    EXPECT_EQ(group.function->finalfn(group.states()).atttype, test.output);
    Column partial = from_hex(group.function->serialize_type(), {test.partial});
    EXPECT_EQ(group.partial().debug_text(), partial.debug_text());
    // Combining the expected bytes instead of group.partial() keeps the reading side from agreeing
    // with a mistake of the writing side.
    final.combine(partial);
    EXPECT_EQ(final.result(), test.result);
  }
}

// The first row wins even if it is null, so null, 5 and then 7 give null. If the first batch has
// no rows, the first row of the combined one counts; with no rows at all the result is null.
TEST(AggregateFunction, AnyValueKeepsTheFirstRow) {
  const std::string long_text(100, 'x');
  struct {
    ColumnType type;
    Texts first, second;
    std::string result;
  } cases[] = {
      {INT4, {"null", "5"}, {"7"}, "null"},      {BOOL, {"f", "t"}, {"null"}, "f"},
      {FLOAT8, {}, {"-0", "1"}, "-0"},           {DATE, {}, {}, "null"},
      {BINARY, {}, {long_text, "b"}, long_text}, {BINARY, {}, {}, "null"},
  };
  for (const auto& test : cases) {
    Expr column = var(1, test.type);
    // The signature comes from any_value_call, the same helper that the plans use for their keys.
    Group group(any_value_call(column, 0, AggSplitKind::Simple).signature, test.type, column);
    group.add(column_of(test.type, test.first));
    // The partial state of this function is the plain value, so the column has the type of the
    // values and not BINARY.
    group.combine(column_of(test.type, test.second));
    EXPECT_EQ(group.result(), test.result);
  }

  // The first row gives 6 / 2 = 3. The second would divide by zero, so the test fails if the
  // argument is still evaluated once a value is held.
  Group quotient("any(int4)", INT4, call("/(int4,int4)", {literal(INT4, "6"), var(1, INT4)}, INT4));
  quotient.add(column_of(INT4, {"2"}));
  quotient.add(column_of(INT4, {"0"}));  // isn't evaluated any more
  EXPECT_EQ(quotient.result(), "3");
}

TEST(AggregateFunction, DecimalSumsOutgrowTheirState) {
  // These are 1e80 and 1e-80. Their sum with 1 needs 161 digits, far more than the 64 bytes of a
  // Group's state can hold.
  const std::string huge = "1" + std::string(80, '0'), tiny = "0." + std::string(79, '0') + "1";
  for (const char* signature : {"sum(numeric)", "avg(numeric)"}) {
    Group group(signature, DECIMAL, var(1, DECIMAL)), final(signature, DECIMAL, var(1, BINARY));
    group.add(column_of(DECIMAL, {"1", huge, tiny}));
    final.combine(group.partial());
    EXPECT_EQ(final.result(), group.result());
    final.add(column_of(DECIMAL, {"-" + huge, "-" + tiny}));
    // Once the huge and tiny parts cancel, 1 is left. The average divides it by all five rows,
    // three from the partial state and two added here, which gives 0.2.
    EXPECT_EQ(final.result(), signature[0] == 's' ? "1" : "0.2");
  }
}

TEST(AggregateFunction, DecimalSumsAreExactForShortAndLongNumbers) {
  // The seed is fixed, so a failure can be repeated.
  std::mt19937_64 random(1);
  // Declared before the sum, so it outlives the decimals that are made with it.
  Scope scope;
  Decimal expected;
  Group mixed("sum(numeric)", DECIMAL, var(1, DECIMAL));
  for (int i = 0; i < 2000; i++) {
    // Up to 19 leading zeros, a number of at most 64 bits and up to 11 trailing zeros. The random
    // shift spreads the lengths; without it nearly all numbers would have 19 or 20 digits.
    std::string digits =
        std::string(random() % 20, '0') + std::to_string(random() >> random() % 64) + std::string(random() % 12, '0');
    // The point may come first but never last. The text has at least one digit, so the remainder
    // is never taken by zero.
    std::string text = (random() % 2 ? "-" : "") + digits.insert(random() % digits.size(), ".");
    // The expected sum is built by single additions of Decimal, apart from the state of the
    // aggregate that is under test.
    expected = Decimal::add(expected, Decimal::from_str(text, scope), scope);
    mixed.add(column_of(DECIMAL, {text}));
  }
  EXPECT_EQ(mixed.result(), expected.to_char_vec());

  Group large("sum(numeric)", DECIMAL, var(1, DECIMAL));  // short numbers that overflow 128 bits
  // Two million rows in one column: 99999999999999990000 times 2,000,000 is the sum below.
  large.add(repeated(DECIMAL, lend(cell(DECIMAL, "99999999999999990000")), 2'000'000));
  EXPECT_EQ(large.result(), "199999999999999980000000000");
}

TEST(AggregateFunction, DecimalsAddByValueHoweverPeersWriteThem) {
  // The zeros stand behind the value in one case and in front of it in another, and neither may
  // change the sum.
  const std::string zeros(40, '0');  // too many digits for a register
  std::pair<Texts, std::string> cases[] = {
      {{"0100 0100 0100 0000", "ffff 0100 0100"}, "0"},
      {{"ffff 0100 0100", "0100 0100 0100" + zeros}, "0"},
      {{"0100 0a00" + zeros + "0100", "ffff 0000 0300"}, "-2"},
  };
  for (const auto& [partials, sum] : cases) {
    Group group("sum(numeric)", DECIMAL, var(1, BINARY));
    // The column is made as DECIMAL because sum(numeric) refuses partial states of type BINARY, as
    // a test below shows.
    group.combine(from_hex(DECIMAL, partials));
    EXPECT_EQ(group.result(), sum);
  }
}

TEST(AggregateFunction, ABadPartialStateChangesNothing) {
  // The number 1 in eight bytes. It serves as a count, as a float's bits or as half of a 16-byte
  // sum, where only the length matters.
  const std::string one = "0100000000000000";
  struct {
    const char* signature;
    std::string good, bad, error;
  } cases[] = {
      {"count()", one, "null", "is NULL"},
      {"count()", one, "01000000000000", "has 7 bytes, but needs 8"},
      {"sum(int8)", one + one + "0000000000000000", one + one + "00", "has 17 bytes, but needs 24"},
      {"avg(float8)", one + one, one, "has 8 bytes, but needs 16"},
      {"avg(numeric)", one + "0100 0000 0100", "01", "has 1 bytes, but needs 8"},
      {"avg(numeric)", one + "0100 0000 0100", one, "holds no decimal"},
      {"avg(numeric)", one + "0100 0000 0100", one + "0100 0000 1027", "holds no decimal"},
      {"avg(numeric)", one + "0100 0000 0100", one + "0700 0000 0100", "holds no decimal"},
  };
  for (const auto& test : cases) {
    Group group(test.signature, DECIMAL, var(1, BINARY));
    // The state of a group that has seen nothing yet, to compare with after the failure.
    std::string before = group.partial().debug_text();
    EXPECT_EQ(failure([&] {
                // The good state comes first in the same call. It must leave no trace either, so a
                // function has to check all rows before it changes any state.
                group.combine(from_hex(BINARY, {test.good, test.bad}));
              }),
              "The input aggregation partial state " + test.error);
    EXPECT_EQ(group.partial().debug_text(), before);
  }
}

TEST(AggregateFunction, BytesThatNobodyHasCheckedAreNoDecimals) {
  Column bytes = from_hex(BINARY, {"0700 0000 0100"});
  const std::string refusal = "fault: Got unexpected value:BINARY([7, 0, 0, 0, 1, 0])";
  // The arguments are declared as DECIMAL while the column holds BINARY, so it is the value itself
  // that has to be checked. Combining is tried for the sum alone, since avg(numeric) takes its
  // partial states as BINARY.
  Group sum("sum(numeric)", DECIMAL, var(1, DECIMAL)), average("avg(numeric)", DECIMAL, var(1, DECIMAL));
  EXPECT_EQ(failure([&] { sum.add(bytes); }), refusal);
  EXPECT_EQ(failure([&] { sum.combine(bytes); }), refusal);
  EXPECT_EQ(failure([&] { average.add(bytes); }), refusal);
}

TEST(AggregateFunction, Misuse) {
  Expr constant = literal(INT4, "1");
  DataBlock block = DataBlock::from_columns({column_of(INT4, {"1", "2", "3"})});
  std::pair<const char*, std::string> complaints[] = {
      {"count(int4)", "The final count aggregation's input expected to be a Var, but got Some("},
      {"sum(int4)", "The final Sum aggregation's input expected to be a Var, but got Constant"},
      {"avg(int4)", "Final AVG aggregation's input expected to be a VAR,  but got Constant"},
      {"sum(numeric)", "The final Sum aggregation's input expected to be a Var, Constant"},
      {"avg(numeric)", "The final sum aggregation's input expected to be a Var, but got Constant"},
      {"any(int4)", "fault: "},
  };
  for (const auto& [signature, complaint] : complaints) {
    Group group(signature, INT8, constant);
    // Only the start is compared, as some messages go on with the text of the expression.
    EXPECT_EQ(failure([&] { group.combine(block.column(0)); }).substr(0, complaint.size()), complaint);
    // Three rows meet two addresses, both null: the counts must be compared before anything is
    // written through an address.
    StateAddress two[2] = {};
    EXPECT_EQ(failure([&] {
                group.function->transfn({SlotColumns{block}}, {two, 0, group.states().memory});
              }),
              "input tuples 3 != number of stateaddrs 2");
  }

  // Both calls declare a type that doesn't fit the constant they aggregate, and they fail at
  // different moments: the sum when its result is made, any when it takes the value.
  Group wrong_result("sum(int4)", TIMESTAMP, constant), wrong_input("any(date)", DATE, constant);
  // Without rows the result is null, and the wrong type doesn't show yet.
  EXPECT_EQ(wrong_result.result(), "null");
  wrong_result.add(block.column(0));
  // The sum is 3 because the constant 1 is added once per row; the column's own values would give
  // 6.
  EXPECT_EQ(failure([&] { wrong_result.result(); }), "fault: unexpected value type: INT8(3)");
  EXPECT_EQ(failure([&] { wrong_input.add(block.column(0)); }), "fault: unexpected value type: INT4(1)");
  // An unknown signature gives null and doesn't throw. For text the name is count(binary), though
  // its tag is CountText.
  EXPECT_FALSE(make_aggfn(aggregate("count(text)", INT8, constant)));
}

TEST(AggregateFunction, AllTravel) {
  using Function = std::unique_ptr<AggregateFunction>;
  const std::string column = R"({"type":"Variable","ty":"INT4","varno":"DirectVar","attrno":2})";
  // ty ends in a comma and mark begins with one, so the pieces join into the members of "inner"
  // without further separators.
  const std::string input = R"("input":)" + column, ty = R"("ty":"INT8",)", mark = R"(,"_mark":null)";
  // The tag is the family's plus the argument's, as in Count and Int4. Spellings differ between
  // families, such as CountTimeStamp and AnyTimestamp, and must match exactly. The starting value
  // is 0 for integers and 0.0 for floats, as the writer always gives floats a fraction.
  struct {
    std::string name, tag, inner;
    std::vector<std::pair<std::string, std::string>> arguments;  // in the signature and in the tag
  } families[] = {
      {"count",
       "Count",
       input,
       {{"", "Star"},
        {"int2", "Int2"},
        {"int4", "Int4"},
        {"int8", "Int8"},
        {"float4", "Float4"},
        {"float8", "Float8"},
        {"bool", "Bool"},
        {"date", "Date"},
        {"time", "Time"},
        {"timestamp", "TimeStamp"},
        {"timestamptz", "TimeStampTz"},
        {"interval", "Interval"},
        {"binary", "Text"},
        {"numeric", "Decimal"}}},
      {"sum", "Sum", ty + input + R"(,"initval":0)" + mark, {{"int2", "Int2"}, {"int4", "Int4"}, {"int8", "Int8"}}},
      {"sum", "Sum", ty + input + R"(,"initval":0.0)" + mark, {{"float4", "Float4"}, {"float8", "Float8"}}},
      {"sum", "Sum", input, {{"numeric", "Decimal"}}},
      {"avg", "Avg", input + R"(,"initval":0)" + mark, {{"int2", "Int2"}, {"int4", "Int4"}, {"int8", "Int8"}}},
      {"avg", "Avg", input + R"(,"initval":0.0)" + mark, {{"float4", "Float4"}, {"float8", "Float8"}}},
      {"avg", "Avg", input, {{"numeric", "Decimal"}}},
      {"any",
       "Any",
       ty + input + mark,
       {{"bool", "Bool"},
        {"int2", "Int2"},
        {"int4", "Int4"},
        {"int8", "Int8"},
        {"float4", "Float4"},
        {"float8", "Float8"},
        {"date", "Date"},
        {"time", "Time"},
        {"timestamp", "Timestamp"},
        {"timestamptz", "TimestampTz"},
        {"interval", "Interval"}}},
      {"any", "Any", ty + R"("in_slot":2)", {{"binary", "Text"}, {"decimal", "Decimal"}}},
  };
  for (const auto& family : families)
    for (const auto& [argument, tag] : family.arguments) {
      // All calls have the same result type and argument, whatever their signature says, so one
      // expected text fits a whole family.
      ScalarAggref call = aggregate(family.name + "(" + argument + ")", INT8, var(2, INT4));
      std::string text = R"({"type":")" + family.tag + tag + R"(","inner":{)" + family.inner + R"(},"aggref":)" +
                         wire::write(call) + "}";
      EXPECT_EQ(wire::write(make_aggfn(call)), text);
      // Writing what was read must give the same text, so no member may get lost on the way.
      EXPECT_EQ(wire::write(wire::read<Function>(text)), text);
    }

  // It is "inner" that a function works by, not the call.
  Group group("sum(int4)", INT8, var(1, INT4));
  std::string call = wire::write(group.function->aggref());
  // Here "inner" is an array, with its members in order: type, input, starting value and mark. It
  // also stands before "type", so the reader must pass over it and come back once it knows which
  // object to make.
  group.function = wire::read<Function>(R"({"inner":["INT8",)" + wire::write(literal(INT4, "4")) +
                                        R"(,100,null],"type":"SumInt4","aggref":)" + call + "}");
  // The state was set up by the function that has just been replaced, so the new one must start it
  // afresh.
  group.function->init_state(group.states().groups[0]);
  group.add(column_of(INT4, {"1", "1"}));
  // 100 to start with and the literal 4 for each of two rows; the ones in the column play no part.
  EXPECT_EQ(group.result(), "108");
  EXPECT_TRUE(failure([&] {
                // The mark is written as null, yet its key may not be left out.
                wire::read<Function>(R"({"type":"AnyInt4","inner":{)" + ty + input + "}}");
              }).starts_with("missing field `_mark`"));
}

}  // namespace
