/*
 * Checks scalar expressions in both ways they can be asked: eval for one value, and
 * vectorized_eval for a column with a value for each row of the input. A ScalarExecState carries
 * what an expression reads, namely the input slot with its blocks, the parameters and the
 * aggregate results. In a vectorized call the mask marks the rows that are still wanted, and no
 * mask wants them all. An operand that fails when asked, put behind operands that settle the rows,
 * shows whether that mask is kept. The last tests send expressions through their JSON text and
 * back and compare them by content.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include "column/mutable_column.hpp"
#include "fixtures/failure.hpp"
#include "scalar/aggref.hpp"
#include "scalar/boolexpr.hpp"
#include "scalar/coalesce.hpp"
#include "scalar/num_cast.hpp"
#include "scalar/param.hpp"
#include "scalar/scalar_state.hpp"
#include "scalar/variable.hpp"

using namespace engine;

// Numbers count from 1 here, while the blocks and ScalarExecState count from 0: column(1, ...)
// reads block.column(0).
static Expr column(uint64_t number, ColumnType type) {
  return std::make_shared<Variable>(type, VarKind::DirectVar, number);
}
// The payload has to be of the kind that the type stores, as the two are passed on side by side
// without a check: an int for INT4 and DATE, an int64_t for INT8.
static Expr constant(ColumnType type, Value::Payload payload) {
  return std::make_shared<Constant>(Value{type, payload}, type);
}

/// Fails on any row that is asked for.
struct Failing final : ScalarType<Failing> {
  WIRE(Failing)
  ColumnType typ() const override { return ColumnType::BOOL; }
  // With one row there is no mask, so being called at all is the failure.
  std::optional<MatValue> eval(const ScalarExecState&) const override { throw Error::internal("asked"); }
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override {
    // A set bit asks for a row. Of three rows with no bit set, unset() is 3 and nothing is thrown;
    // one set bit makes it 2 and fails. Without a mask every row is asked for.
    if (!mask || mask.unset() < mask.size()) throw Error::internal("asked");
    // The answer still needs the full length. Its nulls must not reach the result, where they
    // would show up as "n".
    return repeated(ColumnType::BOOL, std::nullopt, state.tuples());
  }
};

/// Truth values as BOOL columns; under each null lies a set bit.
static Column truths(std::string_view text) {
  // "tfn" becomes the bits 1, 0, 1 with the validity 1, 1, 0. The set bit under the null catches
  // code that reads a value without looking at its validity.
  BitmapBuilder bits, validity;
  for (char c : text) {
    bits.push(c != 'f');
    validity.push(c != 'n');
  }
  return Column::of_bits(bits.finish(), validity.finish());
}
static std::string text_of(const Column& column) {
  std::string text;
  for (size_t i = 0; i < column.len(); i++) {
    auto value = column.row(i);
    text += !value ? 'n' : std::get<bool>(value->payload) ? 't' : 'f';
  }
  return text;
}

TEST(ScalarBool, FollowsTheTruthTablesByRowAndByBatch) {
  // The nine rows pair each of t, f and n on the left with each on the right, so row 5 is f with
  // n: false under AND, null under OR.
  DataBlock block = DataBlock::from_columns({truths("tttfffnnn"), truths("tfntfntfn")});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  struct {
    BoolType type;
    const char* expected;
  } cases[] = {{BoolType::AND, "tfnfffnfn"}, {BoolType::OR, "ttttfntnn"}, {BoolType::NOT, "ffftttnnn"}};
  for (auto& [type, expected] : cases) {
    ExprList operands = {column(1, ColumnType::BOOL), column(2, ColumnType::BOOL)};
    // NOT takes a single operand; its expected text follows from the first column alone.
    if (type == BoolType::NOT) operands.pop_back();
    EXPECT_EQ(text_of(ScalarBool(operands, type).vectorized_eval(state, {})), expected);
    // The same rows once more through eval. Each operand is now a constant made from one cell, and
    // a null cell gives a null constant.
    for (size_t row = 0; row < 9; row++) {
      ExprList values;
      for (size_t i = 0; i < operands.size(); i++)
        values.push_back(std::make_shared<Constant>(block.column(i).row(row), ColumnType::BOOL));
      auto value = ScalarBool(values, type).eval(state);
      EXPECT_EQ(!value ? 'n' : std::get<bool>(value->payload) ? 't' : 'f', expected[row]);
    }
  }
}

TEST(ScalarBool, AsksLaterOperandsOnlyForOpenRows) {
  // Each column keeps a different set of rows open: t settles an OR, f settles an AND, and a null
  // settles neither.
  DataBlock block = DataBlock::from_columns({truths("ttt"), truths("fff"), truths("tnt")});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  Expr failing = std::make_shared<Failing>();
  EXPECT_EQ(text_of(ScalarBool({column(1, ColumnType::BOOL), failing}, BoolType::OR).vectorized_eval(state, {})),
            "ttt");
  EXPECT_EQ(text_of(ScalarBool({column(2, ColumnType::BOOL), failing}, BoolType::AND).vectorized_eval(state, {})),
            "fff");
  // Row 1 is null, and null OR true would be true, so the second operand has to be asked for it
  // and throws. The two rows with t do not prevent that.
  EXPECT_THROW(ScalarBool({column(3, ColumnType::BOOL), failing}, BoolType::OR).vectorized_eval(state, {}), Error);
  // A row that an outer expression has settled is settled for the operands of an inner one.
  Expr inner = std::make_shared<ScalarBool>(ExprList{column(1, ColumnType::BOOL), failing}, BoolType::AND);
  // Asked by itself, the inner AND would find t in each row, leave all of them open and reach the
  // failing operand. It stays quiet only because the OR hands down a mask with no bit set.
  EXPECT_EQ(text_of(ScalarBool({column(1, ColumnType::BOOL), inner}, BoolType::OR).vectorized_eval(state, {})), "ttt");
}

TEST(ScalarCoalesce, TakesTheFirstValueOfEachRow) {
  std::vector<std::optional<Value>> rows(100);
  // Only row 70 has a value in the first operand, so the constant has to fill the other 99 and the
  // third operand must be left with none. Row 70 also lies past the first 64 bits of a mask.
  rows[70] = Value{ColumnType::INT4, 7};
  MutableColumn builder(ColumnType::INT4);
  for (const auto& row : rows) fill_builder_with_value(builder, row);
  DataBlock block = DataBlock::from_columns({builder.task_as_column()});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  ScalarCoalesce coalesce({column(1, ColumnType::INT4), constant(ColumnType::INT4, 1), std::make_shared<Failing>()});
  Column result = coalesce.vectorized_eval(state, {});
  for (size_t i = 0; i < 100; i++) EXPECT_EQ(std::get<int32_t>(result.row(i)->payload), i == 70 ? 7 : 1);
}

TEST(ScalarCoalesce, AsksNoFurtherThanTheFirstValueOfOneRow) {
  // The position in this array is the aggno: result 0 is null and result 1 is 7. The coalesce has
  // to go past the first, stop at the second and leave the failing operand alone.
  std::optional<Value> results[] = {std::nullopt, Value{ColumnType::INT4, 7}};
  auto result_of = [](uint64_t aggno) {
    auto aggregate = std::make_shared<ScalarAggref>();
    aggregate->aggno = aggno;
    return aggregate;
  };
  ScalarExecState state{.aggref_slot = AggrefValues(results)};
  EXPECT_EQ(ScalarCoalesce({result_of(0), result_of(1), std::make_shared<Failing>()}).eval(state),
            (MatValue{ColumnType::INT4, 7}));
  // With nothing but nulls the answer is null, not an error.
  EXPECT_FALSE(ScalarCoalesce({result_of(0), result_of(0)}).eval(state));
}

// Integers are cut to their low bits: 70000 - 65536 = 4464, and 2^32 + 1 leaves 1. Floats drop
// their fraction towards zero, so -2.7 gives -2, and stop at the ends of the target's range, so
// 1e10 gives INT32_MAX. NaN gives 0. 16777217 is 2^24 + 1, which a FLOAT4 cannot hold, so it
// rounds to 16777216.
TEST(NumCast, CutsAndSaturates) {
  double inf = std::numeric_limits<double>::infinity();
  struct {
    Value from;
    ColumnType target;
    Value::Payload expected;
  } cases[] = {
      {{ColumnType::INT4, 70000}, ColumnType::INT2, int16_t(4464)},
      {{ColumnType::INT8, int64_t(4294967297)}, ColumnType::INT4, 1},
      {{ColumnType::INT4, 16777217}, ColumnType::FLOAT4, 16777216.0f},
      {{ColumnType::FLOAT8, -2.7}, ColumnType::INT4, -2},
      {{ColumnType::FLOAT8, 1e10}, ColumnType::INT4, INT32_MAX},
      {{ColumnType::FLOAT8, 9223372036854775807.0}, ColumnType::INT8, INT64_MAX},
      {{ColumnType::FLOAT8, -inf}, ColumnType::INT8, INT64_MIN},
      {{ColumnType::FLOAT8, std::nan("")}, ColumnType::INT4, 0},
      {{ColumnType::FLOAT4, 40000.5f}, ColumnType::INT2, int16_t(32767)},
  };
  // The column is not read by the casts; its one row tells vectorized_eval how long the answer has
  // to be.
  DataBlock block = DataBlock::from_columns({truths("t")});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  for (auto& [from, target, expected] : cases) {
    Expr cast = cast_expr(constant(from.type, from.payload), target);
    Value result{target, expected};
    EXPECT_EQ(lend(*cast->eval(state)), result) << cast->debug_text();
    EXPECT_EQ(*cast->vectorized_eval(state, {}).row(0), result) << cast->debug_text();
  }
}

// Two integers meet in the wider type, and an integer meets a FLOAT4 in FLOAT4, even an INT8.
TEST(NumCast, GivesTheSidesOfAJoinOneType) {
  struct {
    ColumnType left, right, both;
  } cases[] = {{ColumnType::INT8, ColumnType::INT2, ColumnType::INT8},
               {ColumnType::INT8, ColumnType::FLOAT4, ColumnType::FLOAT4},
               {ColumnType::BINARY, ColumnType::BINARY, ColumnType::BINARY}};
  for (auto [left_type, right_type, both] : cases) {
    auto [left, right] = cast_hashclause(column(1, left_type), column(2, right_type));
    EXPECT_EQ(left->typ(), both);
    EXPECT_EQ(right->typ(), both);
    // Expressions compare by content, so this holds just when the side came back without a cast
    // around it. For INT8 with INT2 the left side is unchanged and the right one is not.
    EXPECT_EQ(left == column(1, left_type), left_type == both);
    EXPECT_EQ(right == column(2, right_type), right_type == both);
  }
  // No common type exists for INT4 and DATE, and the error names both sides in their debug form.
  EXPECT_EQ(failure([] { cast_hashclause(constant(ColumnType::INT4, 1), constant(ColumnType::DATE, 2)); }),
            "Cannot cast hashclause 'Constant { val: Some(INT4(1)), typ: INT4 }' to 'Constant { val: Some(DATA(2)), "
            "typ: DATE }' to a same type ");
}

TEST(ScalarExecState, FindsTheColumnsOfEverySlot) {
  // The blocks are known by their length.
  auto make = [](size_t rows) { return DataBlock::from_columns({repeated(ColumnType::BOOL, std::nullopt, rows)}); };
  DataBlock one = make(1), outer = make(2), inner = make(3);
  // The second column of sparse_one is absent, which the check after the loop needs.
  SparseDataBlock sparse_one{{one.columns[0], std::nullopt}, 1}, sparse_outer{{outer.columns[0]}, 2},
      sparse_inner{{inner.columns[0]}, 3};
  // Only the first word of an error is compared, so these must stay the first words of the two
  // messages.
  const std::string no_slot = "unexpected", no_row = "The";  // how the errors begin
  // In a join the rows are counted by the outer block, hence 2. In a semi or anti join one outer
  // row, here row 1, stands against the whole inner block, hence 3. There the outer side is no
  // column but a single value read by outer_var, and "0" says that this value is null.
  struct {
    InputSlot slot;
    std::string column, inner_column, outer_column, outer_var, tuples;
  } cases[] = {{SlotColumns{one}, "1", "1", "1", no_row, "1"},
               {SlotJoinColumns{outer, inner}, no_slot, "3", "2", no_row, "2"},
               {SlotSemiAntiColumns{outer, 1, inner}, no_slot, "3", no_slot, "0", "3"},
               {SlotSparseColumns{sparse_one}, "1", "1", "1", no_row, "1"},
               {SlotJoinSparseColumns{sparse_outer, sparse_inner}, no_slot, "3", "2", no_row, "2"},
               {SlotDummy{}, no_slot, no_slot, no_slot, no_row, no_slot}};
  for (auto& c : cases) {
    ScalarExecState state{.input_slot = c.slot};
    // If f throws, answer stays empty and the error's first word is returned instead; otherwise
    // the number is returned as text.
    auto answer = [](auto f) {
      std::string answer;
      std::string error = failure([&] { answer = std::to_string(f()); });
      return answer.empty() ? error.substr(0, error.find(' ')) : answer;
    };
    SCOPED_TRACE(c.slot.index());
    EXPECT_EQ(answer([&] { return state.column(0).len(); }), c.column);
    EXPECT_EQ(answer([&] { return state.inner_column(0).len(); }), c.inner_column);
    EXPECT_EQ(answer([&] { return state.outer_column(0).len(); }), c.outer_column);
    EXPECT_EQ(answer([&] { return state.outer_var(0).has_value(); }), c.outer_var);
    EXPECT_EQ(answer([&] { return state.tuples(); }), c.tuples);
  }
  ScalarExecState sparse{.input_slot = SlotSparseColumns{sparse_one}};
  EXPECT_EQ(failure([&] { sparse.column(1); }), "missing column (1) in sparse datablock");
}

TEST(ScalarExecState, SaysWhichInputItLacks) {
  DataBlock block = DataBlock::from_columns({truths("t")});
  // The first state has no input at all. The second pairs outer row 0 with an inner block of one
  // row.
  ScalarExecState empty, outer_row{.input_slot = SlotSemiAntiColumns{block, 0, block}};
  EXPECT_EQ(failure([&] { empty.tuples(); }), "unexpected input slot type SlotDummy");
  EXPECT_EQ(failure([&] { empty.param(3); }), "missing param: 3");
  EXPECT_EQ(failure([&] { empty.aggref_column(0); }), "The aggref slot should be COLUMN, but got None");
  EXPECT_EQ(failure([&] { column(1, ColumnType::BOOL)->eval(empty); }),
            "The tuple interface has been deprecated, please use a vectorized interface.");
  // Asking for a single aggregate result without a slot gives null, whereas asking for a column of
  // them is an error.
  EXPECT_FALSE(empty.aggref(0));
  Variable variable(ColumnType::BOOL, VarKind::OuterVar, 1);
  // Under this slot an OuterVar has one value for the whole inner block, so it counts as constant;
  // vectorized_eval still returns it as a column.
  EXPECT_TRUE(variable.is_constant(outer_row));
  EXPECT_EQ(text_of(variable.vectorized_eval(outer_row, {})), "t");
}

TEST(Parameter, IsOneValueOrAColumn) {
  Column truth = truths("tfn");
  DataBlock block = DataBlock::from_columns({truth});
  // Three cases that must be told apart: no parameter, a parameter that is null, and a parameter
  // that is a column. Their positions are the paramids below.
  ParamList params = {std::nullopt, ParamVal(Constant(std::nullopt, ColumnType::INT4)), ParamVal(truth)};
  ScalarExecState state{.input_slot = SlotColumns{block}, .params = &params};
  Parameter missing(false, 0, ColumnType::INT4), null(false, 1, ColumnType::INT4), many(false, 2, ColumnType::BOOL);
  // A missing parameter is not a constant, and evaluating it is an error. The null one is a
  // constant, and it spreads to the three rows of the block.
  EXPECT_FALSE(missing.is_constant(state));
  EXPECT_EQ(failure([&] { missing.eval(state); }), "Param(0) is empty ");
  EXPECT_TRUE(null.is_constant(state));
  EXPECT_FALSE(null.eval(state));
  EXPECT_EQ(null.vectorized_eval(state, {}).null_count(), 3);
  EXPECT_FALSE(many.is_constant(state));
  EXPECT_EQ(failure([&] { many.eval(state); }), "Param (2) was expected to be a constant, but a column was obtained.");
  EXPECT_EQ(text_of(many.vectorized_eval(state, {})), "tfn");

  EXPECT_EQ(wire::write(params[1]), R"({"VALUE":{"val":null,"typ":"INT4"}})");
  // Only a single value can be written as text; a parameter that holds a column is refused.
  EXPECT_THROW(wire::write(params[2]), Fault);
}

TEST(ScalarNode, EveryTypeTravelsWithItsMembers) {
  // The first row that the type's name begins with tells its members.
  constexpr std::pair<std::string_view, std::string_view> rows[] = {
      {"Constant", R"("val":null,"typ":"INT4")"},
      {"Variable", R"("ty":"INT4","varno":"OuterVar","attrno":1)"},
      {"Parameter", R"("external":true,"paramid":1,"typ":"INT4")"},
      {"ScalarAggref", R"("signature":"sum","aggno":1,"split":"Final","typ":"INT8","location":-1,"distinct":true,)"
                       R"("distinct_rows":5,"input_collation":["utf8mb4_bin",null],"children":[])"},
      {"ScalarBool", R"("input":[],"ty":"OR")"},
      {"ScalarCoalesce", R"("input":[])"},
      {"Cast", R"("input":[],"typ":"INT4")"},
      {"DecimalFrom", R"("input":[],"typ":"DECIMAL")"},
      {"Decimal", R"("input":[])"},
      {"Text", R"("input":[],"typ":"BOOL","collation":"utf8mb4_bin")"},
      {"Bpchar", R"("input":[],"typ":"BOOL","collation":"utf8mb4_bin")"},
      {"Varchar", R"("input":[],"typ":"BOOL","collation":"utf8mb4_bin")"},
      {"", R"("inputs":[])"}};
  // Whoever asks for an unknown type is told all names.
  std::istringstream names(failure([] { wire::read<Expr>(R"({"type":""})"); }));
  // Skips the start of the message up to its first comma. From there on, each name is taken from
  // between a pair of backquotes.
  names.ignore(100, ',');
  size_t types = 0;
  for (std::string name; std::getline(names.ignore(100, '`'), name, '`'); types++) {
    // Order in the table matters: "DecimalFrom" has to come before "Decimal", or the shorter
    // prefix would take its names. The empty prefix fits any name, so it has to be last, and the
    // search cannot run off the end.
    auto row = std::find_if(std::begin(rows), std::end(rows), [&](auto& row) { return name.starts_with(row.first); });
    std::string text = R"({"type":")" + name + R"(",)" + std::string(row->second) + "}";
    Expr expr = wire::read<Expr>(text);
    // The text must come back unchanged, which fixes the order of the members as well as their
    // values.
    EXPECT_EQ(wire::write(expr), text);
    EXPECT_TRUE(expr == wire::read<Expr>(text)) << name;
  }
  // Without this count, a message that is worded differently or cut short would end the loop early
  // and the test would pass on too few types.
  EXPECT_EQ(types, 254);
}

TEST(ScalarNode, TravelsAsTextAndComparesByContent) {
  const char* text =
      R"({"type":"ScalarBool","input":[{"type":"Casti4toi8","input":[{"type":"Constant","val":{"DATA":5},"typ":"DATE"}],)"
      R"("typ":"INT8"},{"type":"Parameter","external":true,"paramid":1,"typ":"INT4"},)"
      R"({"type":"Variable","ty":"INT8","varno":"InnerVar","attrno":2},{"type":"ScalarCoalesce","input":[]}],"ty":"AND"})";
  Expr expr = wire::read<Expr>(text);
  EXPECT_EQ(wire::write(expr), text);
  EXPECT_TRUE(expr == wire::read<Expr>(text));
  // An empty Expr from the callback keeps the node and lets the walk go on to its children. Here
  // only the Parameter is replaced.
  Expr other = modify_scalar_tree(expr, [](const Expr& e) {
    return dynamic_cast<const Parameter*>(e.get()) ? constant(ColumnType::INT4, 1) : Expr();
  });
  EXPECT_FALSE(expr == other);
  EXPECT_EQ(other->children()[1]->debug_text(), "Constant { val: Some(INT4(1)), typ: INT4 }");
  // The change built a new tree: the first one still holds its Parameter.
  EXPECT_EQ(expr->children()[1]->debug_text(), "Parameter { external: true, paramid: 1, typ: INT4 }");
}
