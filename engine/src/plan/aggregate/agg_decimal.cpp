/*
 * Sums and averages decimals exactly. Numbers go into an AggregateDecimalSumState, which adds what
 * fits in an integer to one part and the rest to a decimal kept through the states' memory; the
 * two are put together only when a result or a partial state is read. The average keeps a count
 * beside such a sum and divides in finalfn. One scope holds the intermediate numbers of all groups
 * in turn, so each result must be read before the next is made.
 */
#include "plan/aggregate/agg_decimal.hpp"

#include "column/short_bytes.hpp"
#include "plan/aggregate/state_bytes.hpp"
#include "plan/aggregate/state_loops.hpp"
#include "typ/decimal.hpp"

namespace engine {

namespace {

/// An exact sum in two parts. Most numbers are short, and adding those is an addition of integers.
class AggregateDecimalSumState {
 public:
  void add(std::string_view bytes, Scope& scope, StatAllocator& memory) {
    Decimal value = Decimal::from_bytes(bytes);
    std::optional<__int128> units = value.to_fixed();
    has_value_ = true;
    // The sum goes to a variable of its own first, so that an overflow leaves short_values_ as it
    // was. Only this value then goes to the other part, and later short ones can still be added
    // here.
    if (__int128 sum; units && !__builtin_add_overflow(short_values_, *units, &sum)) {
      short_values_ = sum;
    } else {
      // The old number is read from the state, not from the scope, so the scope can be emptied
      // before each addition and doesn't grow with the rows.
      scope.reset();
      other_values_.assign(Decimal::add(other_values(), value, scope).bytes(), memory);
    }
  }

  /// None before the first value. The number lasts until the scope is used again.
  std::optional<Decimal> into_decimal(Scope& scope) const {
    if (!has_value_) return std::nullopt;
    scope.reset();
    return Decimal::add(Decimal::from_fixed(short_values_, scope), other_values(), scope);
  }
  std::string_view inner_bytes(Scope& scope) const { return has_value_ ? into_decimal(scope)->bytes() : ""; }

 private:
  Decimal other_values() const {
    return other_values_.view().empty() ? Decimal() : Decimal::from_bytes(other_values_.view());
  }

  // Groups start as zeroed bytes, since init_state isn't overridden, so all zeros must mean an
  // empty sum.
  [[gnu::packed]] __int128 short_values_;  // groups are aligned to a word only
  StateBytes<16> other_values_;
  // Tells a sum of zero from a group without numbers, which gives null.
  bool has_value_;
};
using SumState = AggregateDecimalSumState;

struct AvgState {
  SumState sum;
  uint64_t count;
};

struct PartialAvg {
  uint64_t count;
  std::string_view sum;

  // Reads eight bytes whatever the length, so shorter values must be turned away before. A group
  // of 3 numbers comes as the count 3 and the bytes of their sum, an empty group as the count 0
  // alone.
  explicit PartialAvg(std::string_view bytes)
      : count(load_word<uint64_t>(bytes.data())), sum(bytes.substr(sizeof count)) {}
};

/// Calls `add(state, value)` for each row that has a number. Of what a remote executor sends, only DECIMAL columns have
/// been checked, so no other bytes will do.
template <class State, class Add>
void for_each_decimal(const Column& values, States states, Add add) {
  Column decimals = expect_type(ColumnType::DECIMAL, values);
  for_each_input<State, std::string_view>(decimals, states, [&](State& state, std::string_view value) {
    // An empty value is the partial sum of a group without numbers; skipping it keeps has_value_
    // false.
    if (!value.empty()) add(state, value);
  });
}

void add_all(const Column& values, States states) {
  Scope scope;
  for_each_decimal<SumState>(values, states,
                             [&](SumState& sum, std::string_view value) { sum.add(value, scope, states.memory); });
}

}  // namespace

// ---- sum ----

AggregateDecimalSum::AggregateDecimalSum(const ScalarAggref& call) : input(first_argument(call)) {}

StateLayout AggregateDecimalSum::state_layout() const { return StateLayout::of<SumState>(); }

void AggregateDecimalSum::transfn(const ScalarExecState& rows, States states) const {
  add_all(input_column(input, rows, states), states);
}

void AggregateDecimalSum::combinefn(const ScalarExecState& rows, States states) const {
  add_all(partial_column(input, rows, states, "The final Sum aggregation's input expected to be a Var, "), states);
}

Column AggregateDecimalSum::serializefn(States states) const {
  Scope scope;
  return read_states<SumState>(ColumnType::DECIMAL, states,
                               [&](const SumState& sum) { return std::optional(sum.inner_bytes(scope)); });
}

Column AggregateDecimalSum::finalfn(States states) const {
  Scope scope;
  return read_states<SumState>(ColumnType::DECIMAL, states, [&](const SumState& sum) {
    std::string_view bytes = sum.inner_bytes(scope);
    return bytes.empty() ? std::nullopt : std::optional(bytes);
  });
}

// ---- average ----

AggregateDecimalAvg::AggregateDecimalAvg(const ScalarAggref& call) : input(first_argument(call)) {}

StateLayout AggregateDecimalAvg::state_layout() const { return StateLayout::of<AvgState>(); }

void AggregateDecimalAvg::transfn(const ScalarExecState& rows, States states) const {
  Scope scope;
  Column values = input_column(input, rows, states);
  for_each_decimal<AvgState>(values, states, [&](AvgState& state, std::string_view value) {
    state.sum.add(value, scope, states.memory);
    state.count++;
  });
}

void AggregateDecimalAvg::combinefn(const ScalarExecState& rows, States states) const {
  Column partials =
      partial_column(input, rows, states, "The final sum aggregation's input expected to be a Var, but got ");
  check_partial_states(partials, sizeof(PartialAvg::count));
  // These sums lie in a BINARY column, where the motion doesn't see them.
  for_each_valid(partials, [all = partials.typed_array<std::string_view>()](size_t i) {
    // All rows are checked before the first one changes a state. A count of 0 has no sum to check.
    if (PartialAvg partial(all[i]); partial.count != 0 && !Decimal::well_formed(partial.sum))
      throw Error::internal("The input aggregation partial state holds no decimal");
  });
  Scope scope;
  for_each_input<AvgState, std::string_view>(partials, states, [&](AvgState& state, std::string_view bytes) {
    PartialAvg partial(bytes);
    if (partial.count == 0) return;
    state.sum.add(partial.sum, scope, states.memory);
    state.count += partial.count;
  });
}

Column AggregateDecimalAvg::serializefn(States states) const {
  Scope scope;
  std::string bytes;
  return read_states<AvgState>(ColumnType::BINARY, states, [&](const AvgState& state) {
    // The one string serves all states in turn, so the view holds only until the next call.
    bytes.assign(reinterpret_cast<const char*>(&state.count), sizeof state.count).append(state.sum.inner_bytes(scope));
    return std::optional<std::string_view>(bytes);
  });
}

Column AggregateDecimalAvg::finalfn(States states) const {
  Scope scope;
  return read_states<AvgState>(ColumnType::DECIMAL, states, [&](const AvgState& state) {
    // This empties the scope, so it has to come before the divisor is made there. Without a sum
    // the count is 0, and the null avoids that division.
    std::optional<Decimal> sum = state.sum.into_decimal(scope);
    return sum ? std::optional(Decimal::div(*sum, Decimal::from_int(state.count, scope), scope).bytes()) : std::nullopt;
  });
}

}  // namespace engine
