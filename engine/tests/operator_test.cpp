#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <sstream>

#include "column/mutable_column.hpp"
#include "fixtures/failure.hpp"
#include "scalar/boolexpr.hpp"
#include "scalar/coalesce.hpp"
#include "scalar/function_register.hpp"
#include "scalar/num_cast.hpp"
#include "scalar/scalar_state.hpp"
#include "scalar/variable.hpp"
#include "typ/decimal.hpp"

using namespace engine;

namespace {

using Row = std::optional<Value>;
constexpr std::nullopt_t null = std::nullopt;
constexpr double infinity = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();
constexpr int64_t day = microseconds_per_day;
constexpr int64_t first = std::numeric_limits<int64_t>::min(), last = std::numeric_limits<int64_t>::max();

Value i2(int16_t v) { return {ColumnType::INT2, v}; }
Value i4(int32_t v) { return {ColumnType::INT4, v}; }
Value i8(int64_t v) { return {ColumnType::INT8, v}; }
Value f4(float v) { return {ColumnType::FLOAT4, v}; }
Value f8(double v) { return {ColumnType::FLOAT8, v}; }
Value date(int32_t v) { return {ColumnType::DATE, v}; }
Value time(int64_t v) { return {ColumnType::TIME, v}; }
Value stamp(int64_t v) { return {ColumnType::TIMESTAMP, v}; }
Value stamptz(int64_t v) { return {ColumnType::TIMESTAMPTZ, v}; }
Value interval(int32_t months, int32_t days, int64_t ns) { return {ColumnType::INTERVAL, Interval{months, days, ns}}; }

/// The binary form lives as long as the program.
Value decimal(std::string_view text) {
  static Scope& scope = *new Scope;
  return {ColumnType::DECIMAL, Decimal::from_str(text, scope).bytes()};
}

Value text(std::string_view v) { return {ColumnType::BINARY, v}; }

std::string text_of(const Row& row) {
  if (!row) return "null";
  if (row->type == ColumnType::DECIMAL)
    return Decimal::from_bytes(std::get<std::string_view>(row->payload)).to_char_vec();
  // A NaN has a sign, but no meaning of it.
  if (auto* v = std::get_if<double>(&row->payload); v && std::isnan(*v)) return "NaN";
  return debug_text(*row);
}
std::string text_of(const std::optional<MatValue>& row) { return text_of(lend(row)); }

/// The first three rows of what the column is a slice of are not in it.
Column column_of(ColumnType type, std::vector<Row> rows) {
  rows.insert(rows.begin(), 3, null);
  MutableColumn builder(type);
  for (const auto& row : rows) fill_builder_with_value(builder, row);
  return builder.task_as_column().slice(3, rows.size() - 3);
}

Expr column(uint64_t number) { return std::make_shared<Variable>(ColumnType::INT4, VarKind::DirectVar, number); }
Expr constant(const Row& value, ColumnType type) { return std::make_shared<Constant>(value, type); }
Expr constant(const Value& value) { return constant(value, value.type); }

Expr operation(std::string_view signature, Expr left, Expr right) {
  const ScalarConstructor* constructor = lookup_scalar_func(signature);
  if (!constructor) throw std::invalid_argument(std::string(signature));
  return (*constructor)({std::move(left), std::move(right)}, ColumnType::BOOL, "utf8mb4_bin");
}

struct Case {
  Row left;
  std::string operation;
  Row right, expected;
};

std::string host_name(ColumnType type) {
  if (type == ColumnType::DECIMAL) return "numeric";
  if (type == ColumnType::BINARY) return "text";
  std::string name(name_of(type));
  for (char& c : name) c = char(std::tolower(c));
  return name;
}

/// Runs the cases of one operator by row, as two columns, and with a constant on either side. Every left value meets
/// every right one, and the row-wise result tells what the others must be.
void run_cases(const std::string& name, ColumnType left, ColumnType right, const std::vector<Case>& cases) {
  std::string signature = name + "(" + host_name(left) + "," + host_name(right) + ")";
  SCOPED_TRACE(signature);
  std::vector<std::vector<std::string>> expected(cases.size());
  for (size_t i = 0; i < cases.size(); i++) {
    for (const Case& c : cases)
      expected[i].push_back(
          text_of(operation(signature, constant(cases[i].left, left), constant(c.right, right))->eval({})));
    EXPECT_EQ(expected[i][i], text_of(cases[i].expected)) << text_of(cases[i].left) << text_of(cases[i].right);
  }

  for (size_t count : {0, 1, 7, 8, 63, 64, 65, 130}) {
    std::vector<Row> a, b;
    for (size_t i = 0; i < count; i++) {
      a.push_back(cases[i % cases.size()].left);
      b.push_back(cases[i % cases.size()].right);
    }
    DataBlock block = DataBlock::from_columns({column_of(left, a), column_of(right, b)});
    ScalarExecState state{.input_slot = SlotColumns{block}};
    auto check = [&](Expr x, Expr y, auto expected_of) {
      Column result = operation(signature, x, y)->vectorized_eval(state, {});
      ASSERT_EQ(result.len(), count);
      for (size_t i = 0; i < count; i++) EXPECT_EQ(text_of(result.row(i)), expected_of(i % cases.size())) << i;
    };
    check(column(1), column(2), [&](size_t i) { return expected[i][i]; });
    for (size_t k = 0; k < cases.size(); k++) {
      check(column(1), constant(cases[k].right, right), [&](size_t i) { return expected[i][k]; });
      check(constant(cases[k].left, left), column(2), [&](size_t i) { return expected[k][i]; });
      check(constant(cases[k].left, left), constant(cases[k].right, right), [&](size_t) { return expected[k][k]; });
    }
  }
}

void run_cases(const std::vector<Case>& cases) {
  std::map<std::tuple<std::string, ColumnType, ColumnType>, std::vector<Case>> groups;
  for (const Case& c : cases) groups[{c.operation, c.left->type, c.right->type}].push_back(c);
  for (auto& [key, group] : groups) {
    auto& [operation, left, right] = key;
    group.push_back({null, operation, group[0].right, null});
    group.push_back({group[0].left, operation, null, null});
    run_cases(operation, left, right, group);
  }
}

/// An operand that says its name when it is asked.
struct Failing final : ScalarType<Failing> {
  WIRE(Failing)
  ColumnType typ() const override { return ColumnType::INT4; }
  std::optional<MatValue> eval(const ScalarExecState&) const override { throw Error::internal("row"); }
  Column vectorized_eval(const ScalarExecState&, const Bitmap&) const override { throw Error::internal("batch"); }
};

TEST(Operator, HasTheNamesThatPeersAndTheHostKnow) {
  const char* names = R"(
LTi2i2<(int2,int2) LEi2i2<=(int2,int2) GTi2i2>(int2,int2) GEi2i2>=(int2,int2) EQi2i2=(int2,int2) NEi2i2<>(int2,int2)
LTi2i4<(int2,int4) LEi2i4<=(int2,int4) GTi2i4>(int2,int4) GEi2i4>=(int2,int4) EQi2i4=(int2,int4) NEi2i4<>(int2,int4)
LTi2i8<(int2,int8) LEi2i8<=(int2,int8) GTi2i8>(int2,int8) GEi2i8>=(int2,int8) EQi2i8=(int2,int8) NEi2i8<>(int2,int8)
LTi4i2<(int4,int2) LEi4i2<=(int4,int2) GTi4i2>(int4,int2) GEi4i2>=(int4,int2) EQi4i2=(int4,int2) NEi4i2<>(int4,int2)
LTi4i4<(int4,int4) LEi4i4<=(int4,int4) GTi4i4>(int4,int4) GEi4i4>=(int4,int4) EQi4i4=(int4,int4) NEi4i4<>(int4,int4)
LTi4i8<(int4,int8) LEi4i8<=(int4,int8) GTi4i8>(int4,int8) GEi4i8>=(int4,int8) EQi4i8=(int4,int8) NEi4i8<>(int4,int8)
LTi8i2<(int8,int2) LEi8i2<=(int8,int2) GTi8i2>(int8,int2) GEi8i2>=(int8,int2) EQi8i2=(int8,int2) NEi8i2<>(int8,int2)
LTi8i4<(int8,int4) LEi8i4<=(int8,int4) GTi8i4>(int8,int4) GEi8i4>=(int8,int4) EQi8i4=(int8,int4) NEi8i4<>(int8,int4)
LTi8i8<(int8,int8) LEi8i8<=(int8,int8) GTi8i8>(int8,int8) GEi8i8>=(int8,int8) EQi8i8=(int8,int8) NEi8i8<>(int8,int8)
LTf4f4<(float4,float4) LTf4f8<(float4,float8) LTf8f4<(float8,float4) LTf8f8<(float8,float8) LEf4f4<=(float4,float4)
LEf4f8<=(float4,float8) LEf8f4<=(float8,float4) LEf8f8<=(float8,float8) GTf4f4>(float4,float4) GTf4f8>(float4,float8)
GTf8f4>(float8,float4) GTf8f8>(float8,float8) GEf4f4>=(float4,float4) GEf4f8>=(float4,float8) GEf8f4>=(float8,float4)
GEf8f8>=(float8,float8) EQf4f4=(float4,float4) EQf4f8=(float4,float8) EQf8f4=(float8,float4) EQf8f8=(float8,float8)
NEf4f4<>(float4,float4) NEf4f8<>(float4,float8) NEf8f4<>(float8,float4) NEf8f8<>(float8,float8) Plusi2+(int2,int2)
Subi2-(int2,int2) Muli2*(int2,int2) Plusi2i4+(int2,int4) Subi2i4-(int2,int4) Muli2i4*(int2,int4) Plusi2i8+(int2,int8)
Subi2i8-(int2,int8) Muli2i8*(int2,int8) Plusi4i2+(int4,int2) Subi4i2-(int4,int2) Muli4i2*(int4,int2) Plusi4+(int4,int4)
Subi4-(int4,int4) Muli4*(int4,int4) Plusi4i8+(int4,int8) Subi4i8-(int4,int8) Muli4i8*(int4,int8) Plusi8i2+(int8,int2)
Subi8i2-(int8,int2) Muli8i2*(int8,int2) Plusi8i4+(int8,int4) Subi8i4-(int8,int4) Muli8i4*(int8,int4) Plusi8+(int8,int8)
Subi8-(int8,int8) Muli8*(int8,int8) DateLT<(date,date) DateLE<=(date,date) DateEQ=(date,date) DateGE>=(date,date)
DateGT>(date,date) DateNE<>(date,date) DateTimestampLT<(date,timestamp) DateTimestampLE<=(date,timestamp)
DateTimestampEQ=(date,timestamp) DateTimestampGE>=(date,timestamp) DateTimestampGT>(date,timestamp)
DateTimestampNE<>(date,timestamp) TimestampLT<(timestamp,timestamp) TimestampLE<=(timestamp,timestamp)
TimestampEQ=(timestamp,timestamp) TimestampGE>=(timestamp,timestamp) TimestampGT>(timestamp,timestamp)
TimestampNE<>(timestamp,timestamp) TimestampDateLT<(timestamp,date) TimestampDateLE<=(timestamp,date)
TimestampDateEQ=(timestamp,date) TimestampDateGE>=(timestamp,date) TimestampDateGT>(timestamp,date)
TimestampDateNE<>(timestamp,date) TimestampTzLT<(timestamptz,timestamptz) TimestampTzLE<=(timestamptz,timestamptz)
TimestampTzEQ=(timestamptz,timestamptz) TimestampTzGE>=(timestamptz,timestamptz)
TimestampTzGT>(timestamptz,timestamptz) TimestampTzNE<>(timestamptz,timestamptz) TimeLT<(time,time) TimeLE<=(time,time)
TimeEQ=(time,time) TimeGE>=(time,time) TimeGT>(time,time) TimeNE<>(time,time) Divi2/(int2,int2) Divi2i4/(int2,int4)
Divi2i8/(int2,int8) Divi4i2/(int4,int2) Divi4/(int4,int4) Divi4i8/(int4,int8) Divi8i2/(int8,int2) Divi8i4/(int8,int4)
Divi8/(int8,int8) Remi2%(int2,int2) Remi2i4%(int2,int4) Remi2i8%(int2,int8) Remi4i2%(int4,int2) Remi4%(int4,int4)
Remi4i8%(int4,int8) Remi8i2%(int8,int2) Remi8i4%(int8,int4) Remi8%(int8,int8) Plusf4+(float4,float4)
Plusf4f8+(float4,float8) Plusf8f4+(float8,float4) Plusf8+(float8,float8) Subf4-(float4,float4) Subf4f8-(float4,float8)
Subf8f4-(float8,float4) Subf8-(float8,float8) Mulf4*(float4,float4) Mulf4f8*(float4,float8) Mulf8f4*(float8,float4)
Mulf8*(float8,float8) Divf4/(float4,float4) Divf4f8/(float4,float8) Divf8f4/(float8,float4) Divf8/(float8,float8)
Remf4%(float4,float4) Remf4f8%(float4,float8) Remf8f4%(float8,float4) Remf8%(float8,float8)
PlusDateInterval+(date,interval) SubDateInterval-(date,interval) SubDate-(date,date) PlusDateDays+(date,int4)
SubDateDays-(date,int4) AddDateTime+(date,time) AddTimestampInterval+(timestamp,interval)
SubTimestampInterval-(timestamp,interval) SubTimestamp-(timestamp,timestamp)
AddTimestampTzInterval+(timestamptz,interval) SubTimestampTzInterval-(timestamptz,interval)
SubTimestampTz-(timestamptz,timestamptz) AddTimeDate+(time,date) SubTime-(time,time) AddTimeInterval+(time,interval)
SubTimeInterval-(time,interval) TextLT<(text,text) TextLE<=(text,text) TextGE>=(text,text) TextGT>(text,text)
TextEqr=(text,text) TextNEq<>(text,text) BpcharLT<(bpchar,bpchar) BpcharLE<=(bpchar,bpchar) BpcharGE>=(bpchar,bpchar)
BpcharGT>(bpchar,bpchar) BpcharEq=(bpchar,bpchar) BpcharNEq<>(bpchar,bpchar) VarcharLT<(varchar,varchar)
VarcharLE<=(varchar,varchar) VarcharGE>=(varchar,varchar) VarcharGT>(varchar,varchar) VarcharEqr=(varchar,varchar)
VarcharNEq<>(varchar,varchar) DecimalPlus+(numeric,numeric) DecimalSub-(numeric,numeric) DecimalMul*(numeric,numeric)
DecimalDiv/(numeric,numeric) DecimalLT<(numeric,numeric) DecimalLE<=(numeric,numeric) DecimalEQ=(numeric,numeric)
DecimalGE>=(numeric,numeric) DecimalGT>(numeric,numeric) DecimalNE<>(numeric,numeric))";
  std::istringstream words(names);
  size_t count = 0;
  for (std::string word; words >> word; count++) {
    auto signature = std::find_if_not(word.begin(), word.end(), [](char c) { return std::isalnum(c); });
    Expr node = operation(std::string(signature, word.end()), column(1), column(2));
    EXPECT_EQ(node->wire_view().type, std::string(word.begin(), signature));
    EXPECT_TRUE(wire::read<Expr>(wire::write(node)) == node);
  }
  EXPECT_EQ(count, 223);
  EXPECT_EQ(wire::write(operation("<(int2,int4)", column(1), column(2))).substr(0, 27),
            R"({"type":"LTi2i4","inputs":[)");
  EXPECT_FALSE(lookup_scalar_func("<(int2,text)"));
}

TEST(Operator, ComparesNumbersAndMoments) {
  struct {
    Value left;
    char order;  // ? where the two have none
    Value right;
  } pairs[] = {
      {i2(-1), '<', i2(1)},
      {i2(-32768), '<', i2(32767)},
      {i2(5), '=', i2(5)},
      {i2(-1), '<', i4(65535)},
      {i2(7), '=', i4(7)},
      {i2(0), '<', i4(65536)},
      {i2(-1), '<', i8(65535)},
      {i2(-32768), '=', i8(-32768)},
      {i2(-32768), '>', i8(first)},
      {i4(-1), '=', i2(-1)},
      {i4(65535), '>', i2(-1)},
      {i4(INT32_MIN), '<', i4(INT32_MAX)},
      {i4(3), '=', i4(3)},
      {i4(4), '>', i4(3)},
      {i4(-1), '<', i8(4294967295)},
      {i4(0), '<', i8(4294967296)},
      {i4(-1), '=', i8(-1)},
      {i8(65536), '>', i2(0)},
      {i8(-1), '=', i2(-1)},
      {i8(0), '>', i2(-1)},
      {i8(0), '<', i2(1)},
      {i8(4294967296), '>', i4(0)},
      {i8(-2147483649), '<', i4(INT32_MIN)},
      {i8(first), '<', i8(last)},
      {i8(9), '=', i8(9)},
      {f4(1), '<', f4(std::nextafter(1.0f, 2.0f))},
      {f4(-0.0f), '=', f4(0)},
      {f4(nan), '?', f4(nan)},
      {f4(0.1f), '>', f8(0.1)},
      {f4(0.5f), '=', f8(0.5)},
      {f4(3.4028235e38f), '<', f8(1e39)},
      {f4(nan), '?', f8(infinity)},
      {f8(0.1), '<', f4(0.1f)},
      {f8(1 + 0x1p-52), '>', f4(1)},
      {f8(infinity), '=', f4(infinity)},
      {f8(1), '?', f4(nan)},
      {f8(-infinity), '<', f8(-1e308)},
      {f8(0), '=', f8(-0.0)},
      {f8(nan), '?', f8(1)},
      {date(-1), '<', date(0)},
      {date(INT32_MIN), '<', date(INT32_MAX)},
      {date(1), '=', stamp(day)},
      {date(1), '>', stamp(day - 1)},
      {date(INT32_MIN), '=', stamp(first)},
      {date(INT32_MIN), '<', stamp(0)},
      {date(INT32_MAX), '=', stamp(last)},
      {date(106'751'991), '=', stamp(9'223'372'022'400'000'000)},
      {date(106'751'992), '>', stamp(0)},  // after all timestamps
      {date(106'751'992), '<', stamp(last)},
      {stamp(-day), '=', date(-1)},
      {stamp(0), '>', date(INT32_MIN)},
      {stamp(0), '<', date(INT32_MAX)},
      {stamp(0), '<', date(INT32_MAX - 1)},
      {stamp(-1), '<', stamp(1)},
      {stamptz(first), '<', stamptz(last)},
      {stamptz(5), '=', stamptz(5)},
      {time(day), '>', time(0)},  // 24:00
      {time(-1), '<', time(0)},
      {text(""), '=', text("")},
      {text("a"), '<', text("ab")},
      {text("a"), '=', text("a ")},
      {text("B"), '<', text("a")},
      {text("\u00e4"), '>', text("z")},
      {decimal("0"), '=', decimal("0")},
      {decimal("-2"), '<', decimal("-1")},
      {decimal("-10000"), '<', decimal("-1")},
      {decimal("10000"), '>', decimal("9999")},
      {decimal("1"), '<', decimal("1.0002")},
      {decimal("-1"), '>', decimal("-1.0002")},
      {decimal("0.5"), '=', decimal("0.50")},
      {decimal("nan"), '=', decimal("nan")},
      {decimal("nan"), '>', decimal("1e9")},
      {decimal("-3"), '<', decimal("nan")},
  };
  std::vector<Case> cases;
  for (auto& [left, order, right] : pairs) {
    std::pair<const char*, bool> expected[] = {{"<", order == '<'}, {"<=", order == '<' || order == '='},
                                               {">", order == '>'}, {">=", order == '>' || order == '='},
                                               {"=", order == '='}, {"<>", order != '='}};
    for (auto& [operation, truth] : expected) cases.push_back({left, operation, right, Value{ColumnType::BOOL, truth}});
  }
  run_cases(cases);
}

TEST(Operator, CalculatesWithNumbers) {
  run_cases({
      {i2(32767), "+", i2(1), i2(-32768)},
      {i2(32767), "+", i4(1), i4(32768)},
      {i2(-1), "+", i8(0), i8(-1)},
      {i4(INT32_MAX), "+", i4(1), i4(INT32_MIN)},
      {i8(last), "+", i8(last), i8(-2)},
      {i2(-32768), "-", i2(1), i2(32767)},
      {i4(10), "-", i4(3), i4(7)},
      {i4(3), "-", i2(5), i4(-2)},
      {i2(0), "-", i8(first), i8(first)},
      {i8(first), "-", i2(1), i8(last)},
      {i2(200), "*", i2(200), i2(-25536)},
      {i2(32767), "*", i2(32767), i2(1)},
      {i4(65536), "*", i4(65536), i4(0)},
      {i4(INT32_MIN), "*", i8(INT32_MIN), i8(int64_t(1) << 62)},
      {i8(first), "*", i4(-1), i8(first)},
      {i2(-7), "/", i2(2), i2(-3)},
      {i2(-32768), "/", i4(-1), i4(32768)},
      {i4(INT32_MIN), "/", i2(-32768), i4(65536)},
      {i4(INT32_MAX), "/", i4(-2), i4(-1073741823)},
      {i4(INT32_MIN), "/", i4(1), i4(INT32_MIN)},
      {i4(INT32_MIN), "/", i8(-1), i8(2147483648)},
      {i8(first), "/", i2(-32768), i8(281474976710656)},
      {i8(last), "/", i8(3), i8(last / 3)},
      {i2(-7), "%", i2(2), i2(-1)},
      {i2(-32768), "%", i8(-1), i8(0)},
      {i4(7), "%", i4(-2), i4(1)},
      {i4(-5), "%", i4(-1), i4(0)},
      {i8(last), "%", i4(10), i8(7)},
      {f4(16777216), "+", f4(1), f4(16777216)},
      {f4(16777216), "+", f8(1), f8(16777217)},
      {f8(infinity), "+", f8(-infinity), f8(nan)},
      {f8(0.1), "-", f4(0.1f), f8(-1.4901161138336505e-9)},
      {f4(-0.0f), "-", f4(0), f4(-0.0f)},
      {f4(3e38f), "*", f4(10), f4(infinity)},
      {f4(3e38f), "*", f8(10), f8(3.000000005497756e39)},
      {f8(-0.0), "*", f8(5), f8(-0.0)},
      {f4(1), "/", f4(3), f4(1.0f / 3)},
      {f8(1), "/", f8(-0.0), f8(-infinity)},
      {f8(0), "/", f8(0), f8(nan)},
      {f8(-5.5), "%", f8(2), f8(-1.5)},
      {f8(3), "%", f8(infinity), f8(3)},
      {f8(1), "%", f8(0), f8(nan)},
      {f4(0.1f), "%", f8(0.1), f8(1.4901161138336505e-9)},
      {f4(5.5f), "%", f4(-2), f4(1.5f)},
      {decimal("0.1"), "+", decimal("0.2"), decimal("0.3")},
      {decimal("9999"), "+", decimal("1"), decimal("10000")},
      {decimal("5"), "-", decimal("7.25"), decimal("-2.25")},
      {decimal("nan"), "-", decimal("1"), decimal("nan")},
      {decimal("1.5"), "*", decimal("-20000"), decimal("-30000")},
      {decimal("0"), "/", decimal("3"), decimal("0")},
      {decimal("1"), "/", decimal("8"), decimal("0.125")},
  });
}

TEST(Operator, CalculatesWithDatesAndTimes) {
  constexpr int64_t hour = 3'600'000'000, hour_ns = hour * 1000;
  run_cases({
      {date(INT32_MAX), "+", i4(5), date(INT32_MAX)},
      {date(INT32_MIN), "+", i4(5), date(INT32_MIN)},
      {date(INT32_MAX - 7), "+", i4(100), date(INT32_MIN + 92)},
      {date(10), "-", i4(3), date(7)},
      {date(10), "-", i4(INT32_MIN), date(INT32_MIN + 10)},
      {date(INT32_MIN), "-", i4(5), date(INT32_MIN)},
      {date(31), "-", date(0), i4(31)},
      {date(1), "+", time(hour), stamp(day + hour)},
      {date(INT32_MIN), "+", time(hour), stamp(first)},
      {time(hour), "+", date(INT32_MAX), stamp(last)},
      {time(hour), "+", date(-1), stamp(hour - day)},
      {date(396), "+", interval(1, 0, 0), stamp(427 * day)},  // 2001-01-31 to 2001-03-03
      {date(396), "+", interval(1, 1, hour_ns), stamp(428 * day + hour)},
      {date(0), "+", interval(0, 0, -1500), stamp(-1)},
      {date(INT32_MIN), "+", interval(1, 1, 1), stamp(first)},
      {date(335), "-", interval(12, 0, 0), stamp(-31 * day)},  // 2000-12-01 to 1999-12-01
      {date(0), "-", interval(0, 0, 1999), stamp(-1)},
      {stamp(396 * day + 10 * hour), "+", interval(1, 1, hour_ns), stamp(428 * day + 11 * hour)},
      {stamp(-1), "+", interval(0, 1, 0), stamp(day - 1)},
      {stamp(first_timestamp), "+", interval(0, 1, 0), stamp(first_timestamp + day)},
      {stamp(last), "+", interval(1, 1, 1), stamp(last)},
      {stamp(first), "+", interval(1, 1, 1), stamp(first)},
      {stamptz(first), "-", interval(0, 0, hour_ns), stamptz(first)},
      {stamp(90 * day), "-", interval(1, 0, 0), stamp(61 * day)},  // 2000-03-31 to 2000-03-02
      {stamptz(-1), "+", interval(0, 0, 1999), stamptz(0)},
      {stamptz(-1), "-", interval(0, 0, 1999), stamptz(-2)},
      {stamp(0), "-", stamp(day * 3 / 2), interval(0, -1, -12 * hour_ns)},
      {stamptz(day + 1), "-", stamptz(0), interval(0, 1, 1000)},
      {time(hour), "-", time(23 * hour), interval(0, 0, -22 * hour_ns)},
      {time(23 * hour), "+", interval(0, 0, 2 * hour_ns), time(hour)},
      {time(0), "+", interval(1, 1, -999), time(0)},
      {time(hour), "-", interval(0, 0, 2 * hour_ns), time(23 * hour)},
  });
}

/// A column of one value in which every row but the given ones is null, with the value still under it.
Column hidden(const Value& value, std::vector<size_t> valid) {
  std::vector<Row> rows(100, value);
  if (value.type == ColumnType::DECIMAL) {
    for (size_t i = 0; i < rows.size(); i++)
      if (std::count(valid.begin(), valid.end(), i) == 0) rows[i] = null;
    return column_of(value.type, rows);
  }
  Column column = column_of(value.type, rows);
  Buffer values;
  values.append(column.elements(value.type), rows.size() * width_of(value.type));
  BitmapBuilder validity;
  for (size_t i = 0; i < rows.size(); i++) validity.push(std::count(valid.begin(), valid.end(), i) > 0);
  return Column::of_values(value.type, std::move(values), validity.finish());
}

TEST(Operator, FailsForRowsThatSomebodySeesOnly) {
  struct {
    Value left;
    const char* signature;
    Value right;
    const char* fault;
  } cases[] = {
      {i4(5), "/(int4,int4)", i4(0), "fault: attempt to divide by zero"},
      {i2(-32768), "/(int2,int2)", i2(-1), "fault: attempt to divide with overflow"},
      {i8(first), "/(int8,int2)", i2(-1), "fault: attempt to divide with overflow"},
      {i8(first), "%(int8,int4)", i4(0), "fault: attempt to calculate the remainder with a divisor of zero"},
      {i4(INT32_MIN), "%(int4,int4)", i4(-1), "fault: attempt to calculate the remainder with overflow"},
      {date(INT32_MIN), "-(date,date)", date(0), "fault: cannot subtract infinite dates"},
      {date(0), "-(date,date)", date(INT32_MAX), "fault: cannot subtract infinite dates"},
      {stamp(last), "-(timestamp,timestamp)", stamp(0), "fault: cannot subtract infinite timestamps"},
      {stamptz(0), "-(timestamptz,timestamptz)", stamptz(first), "fault: cannot subtract infinite timestamps"},
      {stamp(first + 1), "+(timestamp,interval)", interval(0, 0, 0), "fault: Timestamp out of range."},
      {stamptz(first_timestamp - 1), "-(timestamptz,interval)", interval(0, 1, 0), "fault: Timestamp out of range."},
      {decimal("0"), "/(numeric,numeric)", decimal("0"), "division by zero"},
  };
  for (auto& [left, signature, right, text] : cases) {
    SCOPED_TRACE(signature);
    EXPECT_EQ(failure([&] { operation(signature, constant(left), constant(right))->eval({}); }), text);

    DataBlock block = DataBlock::from_columns({hidden(left, {70}), hidden(right, {70})});
    ScalarExecState state{.input_slot = SlotColumns{block}};
    Bitmap all_but_70 = make_bitmap(100, [](size_t i) { return i == 1 ? ~(uint64_t(1) << 6) : ~uint64_t(0); });
    for (Expr node : {operation(signature, column(1), column(2)), operation(signature, column(1), constant(right)),
                      operation(signature, constant(left), column(2))}) {
      EXPECT_EQ(failure([&] { node->vectorized_eval(state, {}); }), text);
      EXPECT_EQ(node->vectorized_eval(state, all_but_70).null_count(), 99);
    }
    DataBlock nulls = DataBlock::from_columns({hidden(left, {}), hidden(right, {70})});
    ScalarExecState null_left{.input_slot = SlotColumns{nulls}};
    EXPECT_EQ(operation(signature, column(1), column(2))->vectorized_eval(null_left, {}).null_count(), 100);
  }
}

TEST(Operator, IsSparedRowsThatAreDecided) {
  DataBlock block = DataBlock::from_columns({column_of(ColumnType::INT4, {i4(6), i4(6), i4(6), null}),
                                             column_of(ColumnType::INT4, {i4(0), i4(3), i4(6), i4(0)}),
                                             column_of(ColumnType::DECIMAL, {decimal("1"), null, null, decimal("7")})});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  // b <> 0 AND a / b > 1
  Expr quotient = operation("/(int4,int4)", column(1), column(2));
  ScalarBool both(
      {operation("<>(int4,int4)", column(2), constant(i4(0))), operation(">(int4,int4)", quotient, constant(i4(1)))},
      BoolType::AND);
  Column result = both.vectorized_eval(state, {});
  EXPECT_EQ(result.debug_text(),
            "Column { atttype: BOOL, array: Some([BOOL(false), BOOL(true), BOOL(false), BOOL(false)]) }");
  // a < 5 OR b = 3, where a may be null
  ScalarBool either(
      {operation("<(int4,int4)", column(1), constant(i4(5))), operation("=(int4,int4)", column(2), constant(i4(3)))},
      BoolType::OR);
  result = either.vectorized_eval(state, {});
  EXPECT_EQ(result.debug_text(), "Column { atttype: BOOL, array: Some([BOOL(false), BOOL(true), BOOL(false), None]) }");
  // a < 5 OR c * c > 10: where a is null, the decimals still decide
  Expr square = operation("*(numeric,numeric)", column(3), column(3));
  ScalarBool decimals({operation("<(int4,int4)", column(1), constant(i4(5))),
                       operation(">(numeric,numeric)", square, constant(decimal("10")))},
                      BoolType::OR);
  result = decimals.vectorized_eval(state, {});
  EXPECT_EQ(result.debug_text(), "Column { atttype: BOOL, array: Some([BOOL(false), None, None, BOOL(true)]) }");
}

TEST(DecimalOperator, LeavesRowsOutThatNobodyWants) {
  Value three = decimal("3");
  DataBlock block = DataBlock::from_columns({column_of(ColumnType::DECIMAL, {three, null, three, null})});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  Bitmap mask = make_bitmap(4, [](size_t) { return 0b0011; });
  for (Expr other : {column(1), constant(three)}) {
    Column sum = operation("+(numeric,numeric)", column(1), other)->vectorized_eval(state, mask);
    Column equal = operation("=(numeric,numeric)", other, column(1))->vectorized_eval(state, mask);
    std::string sums, truths;
    for (size_t i = 0; i < 4; i++) sums += text_of(sum.row(i)) + " ", truths += text_of(equal.row(i)) + " ";
    EXPECT_EQ(sums, "6 null 0 null ");
    EXPECT_EQ(truths, "BOOL(true) null BOOL(false) null ");
  }
}

TEST(StringCmp, ComparesAsItsCollationDoes) {
  auto compare = [](const char* signature, Expr left, Expr right, const char* collation) {
    return (*lookup_scalar_func(signature))({left, right}, ColumnType::BOOL, collation);
  };
  Expr upper = constant(text("ABC")), nothing = constant(null, ColumnType::BINARY), number = constant(i4(1));
  DataBlock block = DataBlock::from_columns({column_of(ColumnType::BINARY, {text("abc"), text("abc "), null})});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  struct {
    const char *collation, *expected;
  } cases[] = {{"utf8mb4_bin", "BOOL(false) BOOL(false) null "},
               {"utf8mb4_general_ci", "BOOL(true) BOOL(true) null "},
               {"utf8mb4_0900_ai_ci", "BOOL(true) BOOL(false) null "}};
  for (auto& [collation, expected] : cases)
    for (const char* signature : {"=(text,text)", "=(bpchar,bpchar)", "=(varchar,varchar)"}) {
      Column equal = compare(signature, column(1), upper, collation)->vectorized_eval(state, {});
      std::string rows;
      for (size_t i = 0; i < 3; i++) rows += text_of(equal.row(i)) + " ";
      EXPECT_EQ(rows, expected) << collation << signature;
    }

  // A constant that is no text makes every row null, and the other side is not asked.
  Expr failing = std::make_shared<Failing>();
  for (Expr other : {nothing, number}) {
    EXPECT_EQ(compare("<(text,text)", other, failing, "utf8mb4_bin")->vectorized_eval(state, {}).null_count(), 3);
    EXPECT_EQ(compare("<(text,text)", failing, other, "utf8mb4_bin")->vectorized_eval(state, {}).null_count(), 3);
  }
  auto by_row = [&](Expr node) { return failure([&] { node->eval(state); }); };
  EXPECT_EQ(by_row(compare(">=(varchar,varchar)", upper, number, "utf8mb4_bin")),
            "VarcharGE's arguments should be SLICE.");
  EXPECT_EQ(by_row(compare("<(text,text)", upper, upper, "klingon")), "invalid  collation:  klingon");
  EXPECT_EQ(by_row(compare("<(text,text)", nothing, upper, "klingon")), "none");
  EXPECT_EQ(failure([&] { compare("<(text,text)", nothing, failing, "klingon")->vectorized_eval(state, {}); }),
            "Invalid collation klingon");
}

TEST(StringCmp, RepeatsNoTextThatCoalesceGivesToManyRows) {
  constexpr size_t rows = 4096;
  std::vector<Row> some, others;
  for (size_t i = 0; i < rows; i++) {
    some.push_back(i % 3 == 0 ? text("a") : Row());
    others.push_back(i % 3 == 1 ? text("c") : Row());
  }
  constexpr ColumnType type = ColumnType::BINARY;
  DataBlock block = DataBlock::from_columns({column_of(type, some), column_of(type, others)});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  auto coalesce = [](ExprList operands) { return Expr(std::make_shared<ScalarCoalesce>(std::move(operands))); };
  Expr a = std::make_shared<Variable>(type, VarKind::DirectVar, 1),
       c = std::make_shared<Variable>(type, VarKind::DirectVar, 2), b = constant(text("b")),
       nothing = constant(null, type), bbb = constant(text(std::string(600 << 10, 'b')));  // over 2 GiB in so many rows
  struct {
    Expr left, right;
    const char* expected;  // of each three rows
  } cases[] = {
      {coalesce({a, c}), b, "tfn"},
      {coalesce({a, bbb}), b, "tff"},
      {b, coalesce({nothing, bbb, a}), "ttt"},
      {coalesce({coalesce({a, nothing}), c, bbb}), bbb, "tff"},
      {a, coalesce({c, bbb}), "tnn"},
  };
  for (auto& [left, right, expected] : cases) {
    Column less = operation("<(text,text)", left, right)->vectorized_eval(state, {});
    std::string found;
    for (size_t i = 0; i < rows; i++) found += !less.row(i) ? 'n' : less.typed_array<bool>()[i] ? 't' : 'f';
    for (size_t i = 0; i < rows; i++) ASSERT_EQ(found[i], expected[i % 3]) << expected << i;
  }
}

TEST(NumCast, MakesDecimalsThatEqualOthers) {
  std::pair<Value, const char*> cases[] = {
      {i2(-32768), "-32768"},
      {i4(10000), "10000"},
      {i8(first), "-9223372036854775808"},
      {f4(0.1f), "0.1"},
      {f4(3.4028235e38f), "340282350000000000000000000000000000000"},
      {f8(0.30000000000000004), "0.30000000000000004"},
      {f8(1e20), "100000000000000000000"},
      {f8(1.5e-7), "0.00000015"},
      {f8(-0.0), "0"},
      {f8(nan), "nan"},
  };
  for (auto& [number, expected] : cases) {
    DataBlock block = DataBlock::from_columns({column_of(number.type, {number, null, number})});
    ScalarExecState state{.input_slot = SlotColumns{block}};
    auto cast = [&, type = number.type](Expr operand) {
      return (*lookup_cast_func("numeric(" + host_name(type) + ")"))({operand}, ColumnType::DECIMAL, "");
    };
    EXPECT_EQ(lend(cast(constant(number))->eval(state)), Row(decimal(expected))) << expected;
    Column batch = cast(column(1))->vectorized_eval(state, {});
    EXPECT_EQ(batch.row(2), Row(decimal(expected))) << expected;
    EXPECT_FALSE(batch.row(1));
    Column equal =
        operation("=(numeric,numeric)", cast(column(1)), constant(decimal(expected)))->vectorized_eval(state, {});
    EXPECT_EQ(text_of(equal.row(0)), "BOOL(true)") << expected;
  }
  DataBlock block = DataBlock::from_columns({column_of(ColumnType::FLOAT8, {f8(1), f8(infinity)})});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  Expr cast = cast_expr(std::make_shared<Variable>(ColumnType::FLOAT8, VarKind::DirectVar, 1), ColumnType::DECIMAL);
  EXPECT_EQ(failure([&] { cast->vectorized_eval(state, {}); }), "cannot convert infinity to numeric");
  EXPECT_EQ(text_of(cast->vectorized_eval(state, make_bitmap(2, [](size_t) { return 1; })).row(0)), "1");
}

TEST(Operator, SaysWhatIsWrongInOrder) {
  DataBlock empty = DataBlock::from_columns({column_of(ColumnType::INT2, {}), column_of(ColumnType::INT8, {})});
  ScalarExecState state{.input_slot = SlotColumns{empty}};
  Expr failing = std::make_shared<Failing>(), i2_column = column(1), i8_column = column(2), seven = constant(i4(7));
  std::string seven_text = "fault: unexpected value type: INT4(7)";
  std::string kind_text = "fault: a column of type INT8 holds no 16-bit integers";
  struct {
    const char* operation;
    Expr left, right;
    std::string expected;
  } cases[] = {
      {"<", i2_column, seven, seven_text},
      {"<", seven, i2_column, seven_text},
      // Both the column and the constant are wrong.
      {"<", i8_column, seven, kind_text},
      {"+", i8_column, seven, seven_text},
      {"/", i8_column, seven, kind_text},
      {"<", seven, failing, "batch"},
      {"+", seven, failing, seven_text},
      {"/", seven, failing, seven_text},
      {"<", seven, i8_column, kind_text},
      {"+", failing, i8_column, "batch"},
      {"+", i8_column, failing, "batch"},
  };
  for (auto& [name, left, right, expected] : cases) {
    Expr node = operation(std::string(name) + "(int2,int2)", left, right);
    EXPECT_EQ(failure([&] { node->vectorized_eval(state, {}); }), expected) << node->debug_text();
  }
  // By row, null comes before every check, but behind the failure of an operand.
  Expr nothing = constant(null, ColumnType::INT2);
  EXPECT_FALSE(operation("<(int2,int2)", nothing, seven)->eval({}));
  EXPECT_EQ(failure([&] { operation("<(int2,int2)", nothing, failing)->eval({}); }), "row");
  EXPECT_EQ(failure([&] { operation("<(int2,int2)", constant(i2(1)), seven)->eval({}); }), seven_text);
  Expr single = (*lookup_scalar_func("<(int2,int2)"))({failing}, ColumnType::BOOL, "");
  EXPECT_EQ(failure([&] { single->vectorized_eval(state, {}); }),
            "fault: index out of bounds: the len is 1 but the index is 1");
}

}  // namespace
