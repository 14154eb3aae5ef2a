// Arithmetic and comparisons of decimals.

#include "scalar/comparison.hpp"
#include "scalar/operator_binary.hpp"
#include "scalar/wanted_rows.hpp"

namespace engine {

/// Calls `use(number)`, where `number(i)` is the operand's decimal in row i.
template <class Use>
static Column with_decimals(const Operand& operand, Use use) {
  // A constant is decoded once, before the loop over the rows. The two forms of `number` have
  // different types, so `use` is compiled for each.
  if (auto* constant = std::get_if<MatValue>(&operand))
    return use([number = Decimal::from_bytes(std::get<std::string>(constant->payload))](size_t) { return number; });
  // A row is decoded anew at each call, so `use` does best to ask once. The views point into the
  // operand's column, which outlives the call.
  return use([rows = std::get<Column>(operand).typed_array<std::string_view>()](size_t i) {
    return Decimal::from_bytes(rows[i]);
  });
}

template <class Use>
static Column with_decimals(const BinaryInput& input, Use use) {
  // Nesting gives one loop for each of the four pairings of column and constant.
  return with_decimals(
      input.left, [&](auto left) { return with_decimals(input.right, [&](auto right) { return use(left, right); }); });
}

// With the calculation as a template argument, each instance is a plain function that fits
// `BinaryOp::run`.
template <Decimal (*calculate)(const Decimal&, const Decimal&, Scope&)>
static Column run_decimals(const BinaryInput& input) {
  return with_decimals(input, [&](auto left, auto right) {
    return make_decimals(input.rows, input.validity, input.mask,
                         [&](size_t i, Scope& scope) { return calculate(left(i), right(i), scope); });
  });
}

template <const Comparison& comparison>
static Column compare_decimals(const BinaryInput& input) {
  return with_decimals(input, [&](auto left, auto right) {
    // One three-way order of the two numbers serves all comparisons; the table entry turns it into
    // a truth value.
    return make_truths(input.rows, input.validity, input.mask,
                       [&](size_t i) { return comparison(left(i) <=> right(i)); });
  });
}

void add_decimal_operators(std::vector<BinaryOp>& ops) {
  constexpr ColumnType decimal = ColumnType::DECIMAL;
  auto calculate = [&](const char* name, const char* symbol, Column (*run)(const BinaryInput&)) {
    // Even sums are checked in the order of quotients here: with a constant on the right, the
    // column's kind is checked before the constant is evaluated.
    ops.push_back({name, signature_of(symbol, decimal, decimal), decimal, decimal, decimal, CheckOrder::Quotient, run});
  };
  calculate("DecimalPlus", "+", run_decimals<Decimal::add>);
  calculate("DecimalSub", "-", run_decimals<Decimal::sub>);
  calculate("DecimalMul", "*", run_decimals<Decimal::mul>);
  calculate("DecimalDiv", "/", run_decimals<Decimal::div>);

  // A template argument must be a constant expression, which the variable of an ordinary loop is
  // not. The index sequence makes each `i` one.
  auto compare = [&]<size_t... i>(std::index_sequence<i...>) {
    (ops.push_back({std::string("Decimal") + comparisons[i].name, signature_of(comparisons[i].symbol, decimal, decimal),
                    decimal, decimal, ColumnType::BOOL, CheckOrder::Comparison, compare_decimals<comparisons[i]>}),
     ...);
  };
  compare(std::make_index_sequence<std::size(comparisons)>());
}

}  // namespace engine
