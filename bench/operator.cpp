/*
 * Times scalar operators on blocks of 4096 rows beside plain loops over the same values. An
 * operator is looked up by its signature, made into an expression over column variables or a
 * constant, and evaluated on a block that it reaches through the input slot of a ScalarExecState.
 * The rival loops read their pointers or views from that same block, so it has to outlive both
 * sides. Fixed-width types share one template, in which a rule gives the expected arithmetic,
 * while decimals and texts have functions of their own. The answers of the two sides are not
 * compared here, only their times.
 */
#include <functional>

#include "bench.hpp"
#include "collation/ctype_lib.hpp"
#include "column/mutable_column.hpp"
#include "scalar/function_register.hpp"
#include "scalar/scalar_state.hpp"
#include "scalar/variable.hpp"
#include "typ/decimal.hpp"

using namespace engine;

namespace {

// This must stay a multiple of 64, since validity is handled in whole words: 4096 rows take 64 of
// them.
constexpr size_t rows = 4096;

template <class T>
Column numbers(ColumnType type, int step, bool nulls) {
  // Values run from 1 to 1009, so they fit an int2, their products fit an int4, and none is a zero
  // divisor. With step 7919, row 1 holds 7919 % 1009 + 1 = 857. Nulls fall on rows 3, 10, 17 and
  // so on, the same ones in every column.
  MutableColumn builder(type);
  for (size_t i = 0; i < rows; i++) {
    if (nulls && i % 7 == 3)
      builder.push_null();
    else
      builder.push(T(i * step % 1009 + 1));
  }
  return builder.task_as_column();
}

// Numbers begin at 1, so column(1) reads block.columns[0].
Expr column(uint64_t number) { return std::make_shared<Variable>(ColumnType::INT4, VarKind::DirectVar, number); }

/// Times an operator over two columns, and over a column and a constant, beside `rule` in a loop over the plain arrays.
template <class L, class R, class Rule>
void compare(Bench& bench, const std::string& signature, ColumnType left, ColumnType right, Rule rule) {
  // The lookup is dereferenced at once, so the signature must be a registered one.
  const ScalarConstructor& make = *lookup_scalar_func(signature);
  using Out = decltype(rule(L(), R()));
  // The element type follows from the rule: a byte for comparisons, an unsigned integer for the
  // wrapping sums and products.
  std::vector<Out> out(rows);
  for (bool nulls : {false, true}) {
    DataBlock block = DataBlock::from_columns({numbers<L>(left, 7919, nulls), numbers<R>(right, 104729, nulls)});
    ScalarExecState state{.input_slot = SlotColumns{block}};
    const L* a = static_cast<const L*>(block.columns[0].elements(left));
    const R* b = static_cast<const R*>(block.columns[1].elements(right));
    const Bitmap &a_valid = block.columns[0].validity(), &b_valid = block.columns[1].validity();
    uint64_t valid[rows / 64];
    R constant = 500;
    // The empty asm claims to read and write the constant, so the compiler can't assume that it is
    // still 500.
    asm volatile("" : "+m"(constant));  // or it would be divided by with a multiplication
    Expr two_columns = make({column(1), column(2)}, ColumnType::BOOL, "");
    Expr with_constant =
        make({column(1), std::make_shared<Constant>(Value{right, constant}, right)}, ColumnType::BOOL, "");
    std::string name = "operator/" + signature + (nulls ? " with nulls" : "");
    bench.compare(
        name + ", column", rows, [&] { keep(two_columns->vectorized_eval(state, {})); },
        [&] {
          // Values are computed for null rows too, without a branch, and validity is worked out
          // apart from them, 64 rows at a time. Without nulls that second loop does nothing.
          Out* o = out.data();
          for (size_t i = 0; i < rows; i++) o[i] = rule(a[i], b[i]);
          for (size_t i = 0; nulls && i < rows / 64; i++)
            valid[i] = a_valid.bits_from(i * 64) & b_valid.bits_from(i * 64);
          keep(*o);
          keep(valid);
        });
    bench.compare(
        name + ", constant", rows, [&] { keep(with_constant->vectorized_eval(state, {})); },
        [&] {
          Out* o = out.data();
          for (size_t i = 0; i < rows; i++) o[i] = rule(a[i], constant);
          keep(*o);
        });
  }
}

/// Decimal numbers of up to three digits of 10000.
Column decimals(int step) {
  MutableColumn builder(ColumnType::DECIMAL);
  Scope scope;
  for (size_t i = 0; i < rows; i++) {
    // The whole part stays below 100,003 and so takes at most two digits of 10000, and the
    // fraction .0, .25 or .50 adds at most one. With step 7919, row 1 gives "7919.25" and row 2
    // "15838.50".
    std::string text = std::to_string(i * step % 100'003) + "." + std::to_string(i % 3 * 25);
    // The decimal is made in the scope, so its bytes go to the builder before the reset.
    builder.push(Decimal::from_str(text, scope).bytes());
    scope.reset();
  }
  return builder.task_as_column();
}

void compare_decimals(Bench& bench) {
  DataBlock block = DataBlock::from_columns({decimals(7919), decimals(104729)});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  auto a = block.columns[0].typed_array<std::string_view>(), b = block.columns[1].typed_array<std::string_view>();
  std::vector<uint8_t> out(rows);
  for (std::string symbol : {"<", "="}) {
    Expr node = (*lookup_scalar_func(symbol + "(numeric,numeric)"))({column(1), column(2)}, ColumnType::BOOL, "");
    bench.compare(
        "operator/" + symbol + "(numeric,numeric) (rival: memcmp)", rows,
        [&] { keep(node->vectorized_eval(state, {})); },
        [&] {
          // The shorter length keeps memcmp inside both values. It ranks bytes and not numbers, so
          // it stands for the cost of touching the data, not for a right answer.
          for (size_t i = 0; i < rows; i++)
            out[i] = std::memcmp(a[i].data(), b[i].data(), std::min(a[i].size(), b[i].size())) < 0;
          keep(out[0]);
        });
  }
  Expr sum = (*lookup_scalar_func("+(numeric,numeric)"))({column(1), column(2)}, ColumnType::BOOL, "");
  bench.compare(
      "operator/+(numeric,numeric) (rival: without a result)", rows, [&] { keep(sum->vectorized_eval(state, {})); },
      [&] {
        // One scope serves all rows and is reset after each, so the sums don't pile up in it.
        Scope scope;
        for (size_t i = 0; i < rows; i++) {
          keep(Decimal::add(Decimal::from_bytes(a[i]), Decimal::from_bytes(b[i]), scope));
          scope.reset();
        }
      });
}

/// Names with a number, of which every fifth is the one that is looked for.
void compare_texts(Bench& bench) {
  MutableColumn builder(ColumnType::BINARY);
  // Row 5 gets the wanted text and row 1 "customer number 7919". All share a prefix of 16
  // characters, so a comparison has to get past it before it finds a difference. The temporary
  // string behind the view lives until push returns.
  for (size_t i = 0; i < rows; i++)
    builder.push(
        std::string_view(i % 5 ? "customer number " + std::to_string(i * 7919 % 100'003) : "customer number 1"));
  DataBlock block = DataBlock::from_columns({builder.task_as_column()});
  ScalarExecState state{.input_slot = SlotColumns{block}};
  auto texts = block.columns[0].typed_array<std::string_view>();
  std::vector<uint8_t> out(rows);
  std::string_view wanted = "customer number 1";
  Expr constant = std::make_shared<Constant>(Value{ColumnType::BINARY, wanted}, ColumnType::BINARY);
  // The same name picks the collation of the operator and that of the rival, which calls the
  // comparison once per row.
  for (const char* name : {"utf8mb4_bin", "utf8mb4_general_ci", "utf8mb4_0900_ai_ci"}) {
    const auto* collation = collation::get_collation_by_name(name);
    Expr node = (*lookup_scalar_func("<(text,text)"))({column(1), constant}, ColumnType::BOOL, name);
    bench.compare(
        "operator/<(text,text) " + std::string(name), rows, [&] { keep(node->vectorized_eval(state, {})); },
        [&] {
          for (size_t i = 0; i < rows; i++) out[i] = collation::my_strnncoll(collation, texts[i], wanted) < 0;
          keep(out[0]);
        });
  }
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  // The result is uint8_t because a vector of bool would pack its bits and have no data() for the
  // plain loop to write to.
  auto less = [](auto a, auto b) -> uint8_t { return a < b; };
  compare<int16_t, int16_t>(bench, "<(int2,int2)", ColumnType::INT2, ColumnType::INT2, less);
  compare<int32_t, int32_t>(bench, "<(int4,int4)", ColumnType::INT4, ColumnType::INT4, less);
  compare<int64_t, int64_t>(bench, "<(int8,int8)", ColumnType::INT8, ColumnType::INT8, less);
  compare<int64_t, int32_t>(bench, "<(int8,int4)", ColumnType::INT8, ColumnType::INT4, less);
  compare<float, float>(bench, "<(float4,float4)", ColumnType::FLOAT4, ColumnType::FLOAT4, less);
  compare<double, double>(bench, "<(float8,float8)", ColumnType::FLOAT8, ColumnType::FLOAT8, less);
  compare<int64_t, int32_t>(bench, "<(timestamp,date)", ColumnType::TIMESTAMP, ColumnType::DATE,
                            [](int64_t a, int32_t b) -> uint8_t { return a < date_to_timestamp({b}).v; });
  // Unsigned parameters make an overflow wrap, where signed arithmetic would be undefined. The
  // rules for int8 and for products do the same.
  compare<int32_t, int32_t>(bench, "+(int4,int4)", ColumnType::INT4, ColumnType::INT4,
                            [](uint32_t a, uint32_t b) { return a + b; });
  compare<int64_t, int64_t>(bench, "+(int8,int8)", ColumnType::INT8, ColumnType::INT8,
                            [](uint64_t a, uint64_t b) { return a + b; });
  compare<int32_t, int32_t>(bench, "*(int4,int4)", ColumnType::INT4, ColumnType::INT4,
                            [](uint32_t a, uint32_t b) { return a * b; });
  compare<int64_t, int64_t>(bench, "*(int8,int8)", ColumnType::INT8, ColumnType::INT8,
                            [](uint64_t a, uint64_t b) { return a * b; });
  compare<double, double>(bench, "*(float8,float8)", ColumnType::FLOAT8, ColumnType::FLOAT8, std::multiplies<>());
  // A zero divisor gives 0 instead of a trap. The non-null values begin at 1, but the loop also
  // divides in null rows.
  auto quotient = [](auto a, auto b) { return b == 0 ? b : a / b; };
  compare<int32_t, int32_t>(bench, "/(int4,int4)", ColumnType::INT4, ColumnType::INT4, quotient);
  compare<int64_t, int64_t>(bench, "/(int8,int8)", ColumnType::INT8, ColumnType::INT8, quotient);
  // An infinite date stays as it is, whatever is added; other dates add in unsigned arithmetic, so
  // that they wrap.
  compare<int32_t, int32_t>(bench, "+(date,int4)", ColumnType::DATE, ColumnType::INT4, [](int32_t date, int32_t days) {
    return Date{date}.infinite() ? date : int32_t(uint32_t(date) + uint32_t(days));
  });
  compare_decimals(bench);
  compare_texts(bench);
}
