// What crosses the border between server and engine: failures, values and expressions.

#include "backend.hpp"
#include "column/data_block.hpp"
#include "engine/tests/fixtures/failure.hpp"
#include "src/delivery.hpp"
#include "src/sys/guard.hpp"
#include "src/transform/transform.hpp"
#include "src/types.hpp"
#include "typ/decimal.hpp"

extern "C" {
#include <executor/spi.h>
#include <parser/analyze.h>
#include <parser/parse_type.h>
#include <tcop/tcopprot.h>
}

namespace engine {
namespace {

using Crossing = Backend;

// ---- failures ----

struct Owner {
  // Counts constructions minus destructions. 0 after a failed call shows that the locals were
  // unwound and not jumped over.
  static inline int alive;
  std::string memory = std::string(100, 'x');
  Owner() { alive++; }
  ~Owner() { alive--; }
};

// `ereport` leaves by a long jump, which runs no destructors. That is why it's called through
// `host_call`, which makes a C++ exception of it.
void server_fails() { ereport(ERROR, (errcode(ERRCODE_NUMERIC_VALUE_OUT_OF_RANGE), errmsg("too big"))); }

/// Each ends an exported function that is in the midst of its work.
TEST_F(Crossing, Failures) {
  struct {
    void (*body)();
    std::string report;
  } cases[] = {
      {[] { host_call(server_fails); }, "22003 too big"},
      {[] { fault("broken"); }, "XX000 broken @pg-extension/tests/backend/crossing_test:"},
      {[] { throw Error::internal("no rows"); },
       "XX000 Internal error no rows  @pg-extension/tests/backend/crossing_test:"},
      {[] { std::string().at(1); }, "XX000 basic_string::at"},
      {[] { throw 1; }, "XX000 an unknown object was thrown @unknown:0:0"},
  };
  // The server keeps its pending errors on a small stack. If a caught error left its entry there,
  // the 500 failures of these loops would overflow it.
  constexpr int more_than_the_server_can_nest = 100;
  for (int i = 0; i < more_than_the_server_can_nest; i++) {
    for (const auto& test : cases) {
      // One owner stands before a call of the server that succeeds and one after it, so the
      // failure has to unwind both, past a `host_call` that has already ended.
      auto body = [&] {
        Owner one;
        host_call([] { palloc(1); });
        Owner another;
        test.body();
      };
      // Each failure crosses the border twice: `guarded` makes an ERROR of what the body throws,
      // and `error_of` catches that ERROR as an exception again to read its data.
      std::string report = error_of([&] { guarded([&] { body(); }); });
      // Only the beginning is compared, because the place in the source goes on with a number that
      // changes with every edit of this file.
      ASSERT_EQ(report.substr(0, test.report.size()), test.report) << report;
      ASSERT_EQ(Owner::alive, 0);
    }
  }
}

// ---- values ----

struct Type {
  Oid id;
  int32 typmod;

  // With `false` an unknown name raises an ERROR instead of leaving an id of 0. The typmod comes
  // from the parentheses: 7 for "varchar(3)", -1 for "text".
  explicit Type(const std::string& name) { parseTypeString(name.c_str(), &id, &typmod, false); }

  // Parses with the type's own input function and applies the typmod, so a short text for
  // bpchar(7) is padded as in a real column.
  Datum read(const char* text) const {
    Oid input, parameter;
    getTypeInputInfo(id, &input, &parameter);
    return OidInputFunctionCall(input, const_cast<char*>(text), parameter, typmod);
  }
};

std::string output(Oid type, Datum value) {
  Oid function;
  bool is_varlena;
  getTypeOutputInfo(type, &function, &is_varlena);
  return OidOutputFunctionCall(function, value);
}

/// Takes rows of one or two columns of a type, and keeps the first as a text.
struct Receiver {
  // There is room for two columns, so `take` must not be asked for more.
  FormData_pg_attribute columns[2] = {};
  Datum values[2] = {};
  bool nulls[2] = {};
  std::vector<std::string> rows;

  explicit Receiver(const std::string& type) {
    Type wanted(type);
    columns[0].atttypid = columns[1].atttypid = wanted.id;
    columns[0].atttypmod = columns[1].atttypmod = wanted.typmod;
  }

  void take(const DataBlock& block, uint64_t number = 0, size_t wanted = 1) {
    // The callback captures nothing and finds its receiver through `extra`. It has to turn the
    // datum into a text at once, since `values` is one buffer for all rows.
    BatchContext context = {columns, values, nulls, wanted, this, false, [](BatchContext* row) {
                              auto* receiver = static_cast<Receiver*>(row->extra);
                              receiver->rows.push_back(output(receiver->columns[0].atttypid, receiver->values[0]));
                              return true;
                            }};
    deliver({number, block}, &context);
  }
};

DataBlock block_of(const Value& value) { return DataBlock::from_columns({repeated(value.type, value, 1)}); }

// A value comes in brackets, so that an empty text, "[]", can't be confused with an error. Of an
// error the context is cut off, as it names a place in the source.
std::string delivered(const Value& value, const std::string& type) {
  Receiver receiver(type);
  DataBlock block = block_of(value);
  std::string error = error_of([&] { guarded([&] { receiver.take(block); }); });
  return error == "none" ? "[" + receiver.rows.at(0) + "]" : error.substr(0, error.find(" @"));
}

// The value only borrows the text, which must outlive it; `long_name` is a variable of the test
// for that reason.
Value binary(std::string_view text) { return {ColumnType::BINARY, text}; }
Value decimal(const char* text) {
  // Static, because the returned value refers to bytes that the scope may hold and is used after
  // this function has returned.
  static Scope scope;
  return {ColumnType::DECIMAL, Decimal::from_str(text, scope).bytes()};
}

/// Storage nodes may have other lengths than the catalogue.
TEST_F(Crossing, ValuesFitTheirReceivers) {
  // `tiny` has 16380 decimals: 16379 zeros and the 1. The three zeros in the expected text bring
  // it to the server's limit of 16383.
  std::string long_name(70, 'n'), tiny = "0." + std::string(16379, '0') + "1";
  struct {
    Value value;
    const char* type;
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
      {decimal(tiny.c_str()), "numeric", "[" + tiny + "000]"},  // the server shows no more than 16383 decimals
      {decimal("-1.515"), "numeric(10,2)", "[-1.52]"},
      {decimal("0"), "numeric(10,2)", "[0.00]"},
      {decimal("123456"), "numeric(4,2)", "22003 numeric field overflow"},
      {{ColumnType::INT8, int64_t(5)},
       "int4",
       "XX000 Internal error transform value INT8(5) into datum with typid: 23 "},
      {{ColumnType::INTERVAL, Interval{1, 2, 1'999}}, "interval", "[1 mon 2 days 00:00:00.000001]"},
  };
  for (const auto& test : cases) EXPECT_EQ(delivered(test.value, test.type), test.text) << test.type;
  // A NaN must end in an internal error and not arrive as a number. Only the state is compared,
  // the first five characters.
  EXPECT_EQ(delivered({ColumnType::DECIMAL, Decimal::nan().bytes()}, "numeric").substr(0, 5), "XX000");
}

/// Constants and parameters.
TEST_F(Crossing, ValuesReturnAsTheyWere) {
  // The round trip is compared as text, so each value is spelled as the server prints it. The
  // timestamptz with "+00" needs a session whose time zone has no offset from UTC at that moment.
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
      {"interval", {"-1 mons +2 days 02:00:00"}},
      {"name", {"orders"}},
      {"text", {"", "naïve"}},
      {"varchar(5)", {"naïve"}},
      {"bpchar(7)", {"naïve  "}},
  };
  for (const auto& [name, texts] : types) {
    Type type(name);
    for (const char* text : texts) {
      // The collation, the length of 0 and the by-value flag are fillers: `transform_constant`
      // reads only the value, the null flag and the type.
      Const* constant = makeConst(type.id, type.typmod, 0, 0, type.read(text), false, true);
      std::optional<Constant> value = transform_constant(constant);
      ASSERT_TRUE(value) << name;
      EXPECT_EQ(delivered(*value->value(), name), "[" + std::string(text) + "]") << name;
      // Parameters pass here for every outer row of a loop.
      Size before = MemoryContextMemAllocated(CurrentMemoryContext, true);
      // One transform has run before the measurement, so what is set up once doesn't count. The
      // server counts whole blocks, which is why it takes many rounds: even 8 bytes left by each
      // would add up to 80,000.
      for (int i = 0; i < 10'000; i++) transform_constant(constant);
      EXPECT_EQ(MemoryContextMemAllocated(CurrentMemoryContext, true), before) << name;
    }
    // A null of a known type is a constant without a value: the outer optional is filled and the
    // inner one empty. For an unknown type, as with bytea below, the outer one is empty.
    EXPECT_FALSE(transform_constant(makeNullConst(type.id, -1, 0))->value());
  }
  ::Interval ages = {.time = INT64_MAX / 999, .day = 0, .month = 0};
  // INT64_MAX / 999 microseconds fit the host's field, but times 1000 they exceed 64 bits, so
  // `from_interval` gives none.
  EXPECT_FALSE(transform_constant(makeConst(INTERVALOID, -1, 0, 16, IntervalPGetDatum(&ages), false, false)));
  EXPECT_FALSE(transform_constant(makeNullConst(BYTEAOID, -1, 0)));
}

/// A remote executor may send anything.
TEST_F(Crossing, NoRowArrivesOfABlockThatIsLaidOutOtherwise) {
  DataBlock block = block_of({ColumnType::INT4, 1});
  struct {
    const char* type;
    DataBlock block;
    uint64_t number;
    size_t columns;
    std::string error;
  } cases[] = {
      {"int4", block, 0, 2, "a block of 1 columns where the server expects 2"},
      {"int4", block, 7, 1, "a block with the number 7 has reached the server"},
      {"text", block, 0, 1, "transform value INT4(1) into datum with typid: 25"},
      {"int4", DataBlock::from_columns({}), 0, 1, "none"},
  };
  for (const auto& test : cases) {
    Receiver receiver(test.type);
    // There is no `guarded` here, so the failure is read before it becomes an ERROR, and the
    // expected texts have no state. The block without columns raises none, although one column is
    // wanted, but must not yield a row either.
    EXPECT_EQ(failure([&] { receiver.take(test.block, test.number, test.columns); }), test.error);
    EXPECT_TRUE(receiver.rows.empty());
  }
}

// ---- expressions ----

/// The value of a query without FROM or over one table, as the planner sees it.
::Node* expression_of(const std::string& query) {
  // Declares `$1` as int8. The case `id < $1` depends on it: it expects the comparison of an int4
  // with an int8.
  Oid parameter = INT8OID;
  RawStmt* statement = linitial_node(RawStmt, pg_parse_query(query.c_str()));
  ::Query* analysed = parse_analyze_fixedparams(statement, query.c_str(), &parameter, 1, nullptr);
  ::Expr* expression = linitial_node(TargetEntry, analysed->targetList)->expr;
  // Folds constant parts as the planner would: `'x'::bpchar(4)` becomes a single padded constant,
  // where the transform would otherwise meet a function call.
  return eval_const_expressions(nullptr, reinterpret_cast<::Node*>(expression));
}

TEST_F(Crossing, Expressions) {
  SPI_connect();
  // `false` means not read-only, so that each statement sees what those before it have created:
  // the table needs both collations.
  SPI_execute(
      "CREATE COLLATION utf8mb4_general_ci FROM \"C\"; CREATE COLLATION klingon FROM \"C\";"
      "CREATE TABLE goods (small int2, id int4, price numeric(10,2), word varchar(10) COLLATE utf8mb4_general_ci,"
      "                    other text COLLATE klingon, code char(4), raw bytea)",
      false, 0);
  SPI_finish();
  // Columns count from 1 in the order of CREATE TABLE: `small` is 1, `id` 2, `word` 4 and `code`
  // 6.
  auto var = [](const char* type, int number) {
    return "Variable { ty: " + std::string(type) + ", varno: DirectVar, attrno: " + std::to_string(number) + " }";
  };
  // One unsupported part takes the whole expression with it: `id = 1` alone would do, but not next
  // to `id IS NULL`. `other` differs from `word` in having a collation that the engine doesn't
  // know.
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
      {"id < $1", "LTi4i8 { inputs: [" + var("INT4", 2) + ", Parameter { external: true, paramid: 1, typ: INT8 }] }"},
      {"small::int4", "Casti2toi4 { input: [" + var("INT2", 1) + "], typ: INT4 }"},
      {"id::float8::float4", ""},
      {"coalesce(id, 7)",
       "ScalarCoalesce { input: [" + var("INT4", 2) + ", Constant { val: Some(INT4(7)), typ: INT4 }] }"},
  };
  for (const auto& test : cases) {
    Expr expr = ExprTransform().expr(expression_of("SELECT " + std::string(test.expression) + " FROM goods"));
    EXPECT_EQ(expr ? expr->debug_text() : "", test.expected) << test.expression;
  }
}

TEST_F(Crossing, TheLogNamesFunctionsThatTheEngineLacks) {
  SPI_connect();
  // Neither function nor operator is declared immutable, so the function counts as volatile and
  // `expression_of` can't fold the calls away, although their arguments are constants.
  SPI_execute(
      "CREATE FUNCTION public.int8(int4) RETURNS int8 LANGUAGE internal AS 'int48';"
      "CREATE OPERATOR public.@@@ (rightarg = int4, function = public.int8)",
      false, 0);
  SPI_finish();
  testing::internal::CaptureStderr();
  EXPECT_FALSE(ExprTransform().expr(expression_of("SELECT public.int8(1) = @@@ 2")));
  std::string log = testing::internal::GetCapturedStderr();
  // Both names must appear after a single transform, so a left operand that gives none may not
  // keep the right one from being looked at. The operator goes by its own name, not by that of its
  // function.
  for (const char* part : {" pg_extension::transform::transform_func ", "] Got unsupported function \"int8(int4)\" \n",
                           "] Got unsupported function \"@@@(int4)\" \n"})
    EXPECT_NE(log.find(part), log.npos) << part << log;
}

}  // namespace
}  // namespace engine
