// What crosses the border between host and engine: failures, values and expressions.

#include "column/mutable_column.hpp"
#include "engine/tests/fixtures/failure.hpp"
#include "exports.h"
#include "host/base/protect.hpp"
#include "host/catalog/entries.hpp"
#include "host/sql/analyse.hpp"
#include "host/types/values.hpp"
#include "scalar/aggref.hpp"
#include "src/delivery.hpp"
#include "src/sys/guard.hpp"
#include "src/sys/setjump.hpp"
#include "src/transform/transform.hpp"
#include "src/types.hpp"
#include "tests/fixtures/host_memory.hpp"
#include "typ/decimal.hpp"

namespace engine {
namespace {

using Crossing = HostMemory;

/// Runs the body as an exported function, for a host that reports what it raises: "22003 numeric field overflow".
template <class Body>
std::string report_of(Body body) {
  // Two layers carry a failure here: guarded turns what the body throws into an error of the host,
  // and host::protect turns that into the host::Error caught below. An empty result means that the
  // body came through. The context stands last, behind " @", so that a caller can cut it off.
  try {
    host::protect([&] { guarded(body); });
  } catch (const host::Error& error) {
    std::string text = error.sqlstate + " " + error.message;
    return error.context.empty() ? text : text + " @" + error.context;
  }
  return "";
}

// ---- failures ----

struct Owner {
  // Counts the owners that live. An error of the host leaves by a long jump, which runs no
  // destructors, so a jump across a frame of C++ would leave this above 0.
  static inline int alive;
  std::string memory = std::string(100, 'x');
  Owner() { alive++; }
  ~Owner() { alive--; }
};

// ereport(ERROR) doesn't return but jumps to the host's innermost handler. Engine code therefore
// reaches this through host_call and not directly. The code given here is the SQLSTATE 22003 of
// the report.
void host_fails() { ereport(ERROR, (errcode(ERRCODE_NUMERIC_VALUE_OUT_OF_RANGE), errmsg("too big"))); }

TEST_F(Crossing, Failures) {
  struct {
    void (*body)();
    // A prefix of what is reported. It may stop behind "crossing_test:", so that the line numbers
    // that follow can change without breaking the test.
    std::string report;
  } cases[] = {
      {[] { host_call(host_fails); }, "22003 too big"},
      {[] { fault("broken"); }, "XX000 broken @pg-extension/tests/crossing_test:"},
      {[] { throw Error::internal("no rows"); }, "XX000 Internal error no rows  @pg-extension/tests/crossing_test:"},
      {[] { std::string().at(1); }, "XX000 basic_string::at"},
      {[] { throw 1; }, "XX000 an unknown object was thrown @unknown:0:0"},
  };
  Size reported = 0;
  // Each failure is repeated because a leak of a few bytes, or an error state that isn't popped,
  // shows only after many rounds.
  for (int i = 0; i < 10'000; i++) {
    for (const auto& test : cases) {
      // One owner is older than a host call that succeeds and one is younger. Both have to be
      // destroyed when the body fails after it.
      std::string report = report_of([&] {
        Owner one;
        host_call([] { palloc(1); });
        Owner another;
        test.body();
      });
      ASSERT_EQ(report.substr(0, test.report.size()), test.report) << report;
      ASSERT_EQ(Owner::alive, 0);
    }
    // The first round may let ErrorContext grow to the size it needs. After all the cases have
    // failed once, the later 9,999 rounds must add nothing to it.
    if (i == 0) reported = MemoryContextMemAllocated(ErrorContext);
  }
  EXPECT_EQ(MemoryContextMemAllocated(ErrorContext), reported);
}

// ---- values ----

/// A row as its receiver sees it: the texts of its values, one behind the other.
struct Receiver {
  // Just the type and its modifier are filled in; the other fields stay zero. Values start as 7,
  // which no delivery should leave in place. The flags are an array because a vector of bool has
  // no bool* to hand out.
  std::vector<FormData_pg_attribute> attrs;
  std::vector<Datum> values;
  std::unique_ptr<bool[]> nulls;
  std::vector<std::string> rows;

  explicit Receiver(const std::vector<std::string>& types)
      : attrs(types.size()), values(types.size(), 7), nulls(new bool[types.size()]()) {
    for (size_t i = 0; i < types.size(); i++) {
      host::Typed type = host::parse_type(types[i]);
      attrs[i].atttypid = type.type;
      attrs[i].atttypmod = type.typmod;
    }
  }

  void take(const DataBlock& block, uint64_t number = 0) {
    // The context points into this receiver's own arrays, which each row overwrites. A row must
    // therefore be turned into text within the callback. The lambda captures nothing, so that it
    // converts to a plain function pointer, and finds the receiver through extra.
    BatchContext context = {attrs.data(), values.data(), nulls.get(), attrs.size(), this, false, [](BatchContext* row) {
                              static_cast<Receiver*>(row->extra)->print();
                              return true;
                            }};
    deliver({number, block}, &context);
  }

  void print() {
    std::string& row = rows.emplace_back();
    // The brackets keep neighbouring values apart and make trailing spaces visible, as in "[ab
    // ]".
    for (size_t i = 0; i < attrs.size(); i++)
      row += "[" + (nulls[i] ? "null" : std::string(host::output_value(attrs[i].atttypid, values[i]))) + "]";
  }
};

// A row without a value becomes a null. The type is passed separately, since rows may be null or
// missing and couldn't tell it.
Column column_of(const std::vector<std::optional<Value>>& rows, ColumnType type) {
  MutableColumn column(type);
  for (const auto& row : rows) fill_builder_with_value(column, row);
  return column.task_as_column();
}

// Sends one value through a block to a receiver of the given type and returns the printed row, or
// the error without its place. The column has the value's own type, not the receiver's, so that a
// mismatch gets as far as the delivery.
std::string delivered(const Value& value, const std::string& type) {
  Receiver receiver({type});
  DataBlock block = DataBlock::from_columns({column_of({value}, value.type)});
  std::string report = report_of([&] { receiver.take(block); });
  return report.empty() ? receiver.rows.at(0) : report.substr(0, report.find(" @"));
}

Value binary(std::string_view text) { return {ColumnType::BINARY, text}; }
Value decimal(const char* text) {
  // Static, so that it outlives every value made with it.
  static Scope scope;
  return {ColumnType::DECIMAL, Decimal::from_str(text, scope).bytes()};
}

// Lengths count characters, not bytes: "äöü" has six bytes and fits varchar(3). Surplus spaces are
// cut, other surplus characters are an error. So "äöü" with three spaces, six characters, becomes
// three letters and one space in bpchar(4), while "abcde" fails.
TEST_F(Crossing, ValuesFitTheirReceivers) {
  // A name holds 63 bytes and a terminating zero, so the last seven of these 70 are cut.
  std::string long_name(70, 'n');
  struct {
    Value value;
    const char* type;
    // Numbers are rounded to the receiver's scale, half away from zero: -1.515 becomes -1.52. With
    // numeric(4,2) two digits remain before the point, too few for 123456. The interval's 1,999
    // nanoseconds are cut, not rounded, to one microsecond.
    std::string text;
  } cases[] = {
      {binary("ab   "), "varchar(3)", "[ab ]"},
      {binary("abcd"), "varchar(3)", "XX000 value too long for type character varying(3)"},
      {binary("äöü"), "varchar(3)", "[äöü]"},
      {binary("ab"), "bpchar(4)", "[ab  ]"},
      {binary("abcde"), "bpchar(4)", "22001 value too long for type character(4)"},
      {binary("äöü   "), "bpchar(4)", "[äöü ]"},
      {binary(long_name), "name", "[" + long_name.substr(0, 63) + "]"},
      {decimal("1.5"), "numeric", "[1.500000000000]"},
      {decimal("-1.515"), "numeric(10,2)", "[-1.52]"},
      {decimal("0"), "numeric(10,2)", "[0.00]"},
      {decimal("123456"), "numeric(4,2)", "22003 numeric field overflow"},
      {{ColumnType::INT8, int64_t(5)},
       "int4",
       "XX000 Internal error transform value INT8(5) into datum with typid: 23 "},
      {{ColumnType::INTERVAL, Interval{1, 2, 1'999}}, "interval", "[1 mon 2 days 00:00:00.000001]"},
  };
  for (const auto& test : cases) EXPECT_EQ(delivered(test.value, test.type), test.text) << test.type;
  // Compares just the SQLSTATE, which leaves the wording of the message open.
  EXPECT_EQ(delivered({ColumnType::DECIMAL, Decimal::nan().bytes()}, "numeric").substr(0, 5), "XX000");
}

// Each text goes through the host's input function, a constant, the engine's value, a block and
// the host's output function. It must therefore be written exactly as the host prints it, with the
// zeros of its scale, the padding of bpchar and the time zone of the session.
TEST_F(Crossing, ValuesReturnAsTheyWere) {
  std::pair<const char*, std::vector<const char*>> types[] = {
      {"bool", {"t", "f"}},
      {"int2", {"-32768", "32767"}},
      {"int4", {"-2147483648", "2147483647"}},
      {"int8", {"-9223372036854775808", "9223372036854775807"}},
      {"float4", {"1.5", "-0.1", "NaN", "-Infinity"}},
      {"float8", {"1e+300", "-0.1", "NaN"}},
      {"numeric(40,8)", {"0.00000000", "-12345678901234567890.00010001", "10000.00000000"}},
      {"date", {"1969-12-31", "2024-02-29"}},
      {"time", {"23:59:59.999999"}},
      {"timestamp", {"1999-12-31 23:59:59", "2024-02-29 00:00:00.000001"}},
      {"timestamptz", {"1999-12-31 23:59:59+00"}},
      {"interval", {"-1 mons 2 days 02:00:00"}},
      {"name", {"orders"}},
      {"text", {"", "naïve"}},
      {"varchar(5)", {"naïve"}},
      {"bpchar(7)", {"naïve  "}},
  };
  for (const auto& [name, texts] : types) {
    host::Typed type = host::parse_type(name);
    for (const char* text : texts) {
      // Length 0 and "by value" are given for all types, even for text, so the transform has to go
      // by the type's OID and the datum.
      Const* constant =
          makeConst(type.type, type.typmod, 0, 0, host::input_value(type.type, type.typmod, text), false, true);
      Size before = MemoryContextMemAllocated(CurrentMemoryContext);
      auto value = transform_constant(constant);
      ASSERT_TRUE(value) << name;
      EXPECT_EQ(MemoryContextMemAllocated(CurrentMemoryContext), before);  // parameters pass here for every outer row
      EXPECT_EQ(delivered(*value->value(), name), "[" + std::string(text) + "]") << name;
    }
    // The result has two levels: it is empty if the type isn't supported, and holds an empty value
    // for a null of a supported type.
    EXPECT_FALSE(transform_constant(makeNullConst(type.type, -1, 0))->value());
  }
  ::Interval ages = {.time = INT64_MAX / 999, .day = 0, .month = 0};
  // The host counts microseconds and the engine nanoseconds. INT64_MAX / 999 times 1000 is just
  // beyond the range of int64, so this interval has to be refused rather than wrap around.
  EXPECT_FALSE(transform_constant(makeConst(INTERVALOID, -1, 0, 16, IntervalPGetDatum(&ages), false, false)));
  // A type that isn't supported is refused even if the constant is null.
  EXPECT_FALSE(transform_constant(makeNullConst(BYTEAOID, -1, 0)));
}

TEST_F(Crossing, RowsArriveInOrder) {
  Value one{ColumnType::INT4, 1}, two{ColumnType::INT4, 2};
  DataBlock block = DataBlock::from_columns({column_of({one, std::nullopt, two}, ColumnType::INT4),
                                             column_of({binary("a"), binary("b"), std::nullopt}, ColumnType::BINARY),
                                             column_of({two, two, two}, ColumnType::INT4)});
  Receiver receiver({"int4", "text"});  // takes two columns of three
  receiver.take(block);
  EXPECT_EQ(receiver.rows, std::vector<std::string>({"[1][a]", "[null][b]", "[2][null]"}));
  // The array still holds the datum of the last row, whose first column is 2, in place of the
  // initial 7.
  EXPECT_EQ(receiver.values[0], 2u);
}

// The layout is checked before the first row is handed over, so a refused block leaves the
// receiver empty. A block without columns is no error, whatever the receiver expects, and brings
// no rows.
TEST_F(Crossing, NoRowArrivesOfABlockThatIsLaidOutOtherwise) {
  DataBlock block = DataBlock::from_columns({column_of({Value{ColumnType::INT4, 1}}, ColumnType::INT4)});
  struct {
    std::vector<std::string> types;
    DataBlock block;
    uint64_t number;
    std::string error;
  } cases[] = {
      {{"int4", "int4"}, block, 0, "a block of 1 columns where the server expects 2"},
      {{"int4"}, block, 7, "a block with the number 7 has reached the server"},
      {{"text"}, block, 0, "transform value INT4(1) into datum with typid: 25"},
      {{"int4"}, DataBlock::from_columns({}), 0, "none"},
  };
  for (const auto& test : cases) {
    Receiver receiver(test.types);
    // Here the engine's exception is caught before it crosses to the host, so the text has no
    // SQLSTATE.
    EXPECT_EQ(failure([&] { receiver.take(test.block, test.number); }), test.error);
    EXPECT_TRUE(receiver.rows.empty());
  }
}

// ---- expressions ----

TEST_F(Crossing, Expressions) {
  // The order of the columns matters: the expected texts name them by their attribute numbers,
  // which count from 1, so "id" is 2 and "code" is 6.
  server.create_table({.name = "shop.goods",
                       .columns = {{"small", "int2"},
                                   {"id", "int4"},
                                   {"price", "numeric(10,2)"},
                                   {"word", "varchar(10)", "utf8mb4_general_ci"},
                                   {"other", "text", "klingon"},
                                   {"code", "bpchar(4)"},
                                   {"raw", "bytea"}}});
  auto var = [](const char* type, int number) {
    return "Variable { ty: " + std::string(type) + ", varno: DirectVar, attrno: " + std::to_string(number) + " }";
  };
  struct {
    const char* expression;
    std::string expected;  // empty: not supported
  } cases[] = {
      {"id", var("INT4", 2)},
      {"raw", ""},
      // The types of the actual arguments count. A column of another text type is relabelled, which leaves no trace.
      {"id < int8 '7'", "LTi4i8 { inputs: [" + var("INT4", 2) + ", Constant { val: Some(INT8(7)), typ: INT8 }] }"},
      {"word = 'x'", "TextEqr { input: [" + var("BINARY", 4) +
                         ", Constant { val: Some(BINARY([120])), typ: BINARY }], typ: BOOL, "
                         "collation: \"utf8mb4_general_ci\" }"},
      {"other = 'x'", ""},
      // The padding is gone that storage nodes don't send either.
      {"code = 'x'::bpchar(4)",
       "BpcharEq { input: [" + var("BINARY", 6) +
           ", Constant { val: Some(BINARY([120])), typ: BINARY }], typ: BOOL, collation: \"utf8mb4_0900_bin\" }"},
      {"id IS NULL AND id = 1", ""},
      {"id = id", "EQi4i4 { inputs: [" + var("INT4", 2) + ", " + var("INT4", 2) + "] }"},
      {"NOT id = id",
       "ScalarBool { input: [EQi4i4 { inputs: [" + var("INT4", 2) + ", " + var("INT4", 2) + "] }], ty: NOT }"},
      {"$3", "Parameter { external: true, paramid: 3, typ: INT8 }"},
      {"small::int4", "Casti2toi4 { input: [" + var("INT2", 1) + "], typ: INT4 }"},
      {"id::float8::float4", ""},
      {"coalesce(id, 7)",
       "ScalarCoalesce { input: [" + var("INT4", 2) + ", Constant { val: Some(INT4(7)), typ: INT4 }] }"},
  };
  for (const auto& test : cases) {
    ::Query* query = host::analyse("SELECT " + std::string(test.expression) + " FROM goods", {3, {"int8", "0"}});
    // The transform gets the whole target entry and looks through it to the expression. A null
    // result means that the expression isn't supported, and is compared as an empty text.
    Expr expr = ExprTransform().expr(static_cast<::Node*>(linitial(query->targetList)));
    EXPECT_EQ(expr ? expr->debug_text() : "", test.expected);
  }
  // An AND of one clause, which no query's text has, is that clause.
  auto clause = linitial_node(TargetEntry, host::analyse("SELECT id = id FROM goods")->targetList)->expr;
  EXPECT_EQ(
      ExprTransform().expr(reinterpret_cast<::Node*>(makeBoolExpr(AND_EXPR, list_make1(clause), -1)))->debug_text(),
      ExprTransform().expr(reinterpret_cast<::Node*>(clause))->debug_text());
}

// Builds the call by hand, as a planner would split it. An argument of 0 stands for none, as in
// count(*). The result type is INT8 for every function, so a test can't expect another type to
// come from there.
Aggref* aggregate(const char* name, Oid argument, AggSplit split) {
  Aggref* result = makeNode(Aggref);
  result->aggfnoid = host::function_id(name, argument);
  result->aggtype = INT8OID;
  result->aggsplit = split;
  result->location = 11;
  if (!argument) return result;
  result->aggargtypes = lappend_oid(NIL, argument);
  ::Expr* column = reinterpret_cast<::Expr*>(makeVar(1, 2, argument, -1, InvalidOid, 0));
  result->args = list_make1(makeTargetEntry(column, 1, nullptr, false));
  return result;
}

TEST_F(Crossing, Aggregates) {
  Aggref* filtered = aggregate("count", INT4OID, AGGSPLIT_SIMPLE);
  // The filter lets every row pass, yet its mere presence makes the call unsupported.
  filtered->aggfilter = reinterpret_cast<::Expr*>(makeBoolConst(true, false));
  struct {
    Aggref* call;
    // Number, signature, split, own type and, behind "<-", the types of the arguments. The initial
    // half of sum turns INT4 into a BINARY state; the final half takes that BINARY, although its
    // argument is declared as int4.
    std::string expected;
  } cases[] = {
      {aggregate("count", 0, AGGSPLIT_SIMPLE), "#0 count() Simple INT8"},
      {aggregate("sum", INT4OID, AGGSPLIT_INITIAL_SERIAL), "#1 sum(int4) Initial BINARY <- INT4"},
      {filtered, ""},
      {aggregate("sum", INT4OID, AGGSPLIT_FINAL_DESERIAL), "#2 sum(int4) Final INT8 <- BINARY"},
  };
  // Shared by all the cases, whose order therefore counts. The refused call uses up no number: the
  // one behind it is #2.
  ExprTransform one_node;  // numbers its aggregates
  for (const auto& test : cases) {
    Expr expr = one_node.expr(reinterpret_cast<::Node*>(test.call));
    std::string text;
    // The cast of a null pointer gives null, so a refused call leaves the text empty.
    if (auto* call = dynamic_cast<const ScalarAggref*>(expr.get())) {
      text = "#" + std::to_string(call->aggno) + " " + call->signature + " " + wire::debug(call->split) + " " +
             wire::debug(call->typ_);
      for (const Expr& argument : call->children_) text += " <- " + wire::debug(argument->typ());
    }
    EXPECT_EQ(text, test.expected);
  }
}

TEST_F(Crossing, SupportedAggregates) {
  // Asks twice, because the place for the type may be null and the answer must not depend on it. A
  // type is set exactly when the aggregate is supported.
  auto partial_type = [](void* expression) {
    Oid type = InvalidOid;
    bool supported = custom_support_agg(static_cast<::Node*>(expression), &type);
    EXPECT_EQ(supported, custom_support_agg(static_cast<::Node*>(expression), nullptr));
    EXPECT_EQ(supported, type != InvalidOid);
    return type;
  };
  EXPECT_EQ(partial_type(aggregate("count", 0, AGGSPLIT_SIMPLE)), INTERNALOID);
  EXPECT_EQ(partial_type(aggregate("avg", NUMERICOID, AGGSPLIT_SIMPLE)), INTERNALOID);
  // The partial type follows from the function and its argument, not from the call's result type,
  // which is INT8 here too.
  EXPECT_EQ(partial_type(aggregate("sum", NUMERICOID, AGGSPLIT_SIMPLE)), NUMERICOID);
  EXPECT_EQ(partial_type(aggregate("count", TEXTOID, AGGSPLIT_SIMPLE)), InvalidOid);
  // A node that is no aggregate gets a plain no instead of an error.
  EXPECT_EQ(partial_type(makeBoolConst(true, false)), InvalidOid);
}

}  // namespace
}  // namespace engine
