#include "plan/aggregate/agg_decimal.hpp"

#include "plan/aggregate/state_bytes.hpp"
#include "plan/aggregate/state_loops.hpp"
#include "typ/decimal.hpp"

namespace engine {

namespace {

/// The binary form of a sum; no bytes before the first value. Up to 14 digits need no allocation.
struct AggregateDecimalSumState : StateBytes<32> {
  void add(std::string_view value, Scope& scope) {
    Decimal sum = Decimal::from_bytes(value);
    if (!view().empty()) sum = Decimal::add(Decimal::from_bytes(view()), sum, scope);
    assign(sum.bytes());
    scope.reset();
  }
};
using SumState = AggregateDecimalSumState;

struct AvgState {
  SumState sum;
  uint64_t count;
};

struct PartialAvg {
  uint64_t count;
  std::string_view sum;

  explicit PartialAvg(std::string_view bytes) : sum(bytes.substr(sizeof count)) {
    std::memcpy(&count, bytes.data(), sizeof count);
  }
};

void check_partial_sum(std::string_view bytes) {
  if (!Decimal::well_formed(bytes)) throw Error::internal("The input aggregation partial state holds no decimal");
}

void add_all(const Column& values, States states) {
  Scope scope;
  for_each_input<SumState, std::string_view>(values, states, [&](SumState& sum, std::string_view value) {
    if (!value.empty()) sum.add(value, scope);
  });
}

}  // namespace

// ---- sum ----

AggregateDecimalSum::AggregateDecimalSum(const ScalarAggref& call) : input(first_argument(call)) {}

StateLayout AggregateDecimalSum::state_layout() const { return StateLayout::of<SumState>(); }

void AggregateDecimalSum::deinit_state(States states) const {
  for (size_t i = 0; i < states.size(); i++) states.at<SumState>(i).release();
}

void AggregateDecimalSum::transfn(const ScalarExecState& rows, States states) const {
  add_all(input_column(input, rows, states), states);
}

void AggregateDecimalSum::combinefn(const ScalarExecState& rows, States states) const {
  Column partials = partial_column(input, rows, states, "The final Sum aggregation's input expected to be a Var, ");
  for_each_valid(partials, [sums = partials.typed_array<std::string_view>()](size_t i) {
    if (!sums[i].empty()) check_partial_sum(sums[i]);
  });
  add_all(partials, states);
}

Column AggregateDecimalSum::serializefn(States states) const {
  return read_states<SumState>(ColumnType::DECIMAL, states,
                               [](const SumState& sum) { return std::optional(sum.view()); });
}

Column AggregateDecimalSum::finalfn(States states) const {
  return read_states<SumState>(ColumnType::DECIMAL, states, [](const SumState& sum) {
    return sum.view().empty() ? std::nullopt : std::optional(sum.view());
  });
}

// ---- average ----

AggregateDecimalAvg::AggregateDecimalAvg(const ScalarAggref& call) : input(first_argument(call)) {}

StateLayout AggregateDecimalAvg::state_layout() const { return StateLayout::of<AvgState>(); }

void AggregateDecimalAvg::deinit_state(States states) const {
  for (size_t i = 0; i < states.size(); i++) states.at<AvgState>(i).sum.release();
}

void AggregateDecimalAvg::transfn(const ScalarExecState& rows, States states) const {
  Scope scope;
  Column values = input_column(input, rows, states);
  for_each_input<AvgState, std::string_view>(values, states, [&](AvgState& state, std::string_view value) {
    if (value.empty()) return;
    state.sum.add(value, scope);
    state.count++;
  });
}

void AggregateDecimalAvg::combinefn(const ScalarExecState& rows, States states) const {
  Column partials =
      partial_column(input, rows, states, "The final sum aggregation's input expected to be a Var, but got ");
  check_partial_states(partials, sizeof(PartialAvg::count));
  for_each_valid(partials, [all = partials.typed_array<std::string_view>()](size_t i) {
    if (PartialAvg partial(all[i]); partial.count != 0) check_partial_sum(partial.sum);
  });
  Scope scope;
  for_each_input<AvgState, std::string_view>(partials, states, [&](AvgState& state, std::string_view bytes) {
    PartialAvg partial(bytes);
    if (partial.count == 0) return;
    state.sum.add(partial.sum, scope);
    state.count += partial.count;
  });
}

Column AggregateDecimalAvg::serializefn(States states) const {
  std::string bytes;
  return read_states<AvgState>(ColumnType::BINARY, states, [&](const AvgState& state) {
    bytes.assign(reinterpret_cast<const char*>(&state.count), sizeof state.count).append(state.sum.view());
    return std::optional<std::string_view>(bytes);
  });
}

Column AggregateDecimalAvg::finalfn(States states) const {
  Scope scope;
  return read_states<AvgState>(
      ColumnType::DECIMAL, states, [&](const AvgState& state) -> std::optional<std::string_view> {
        if (state.count == 0) return std::nullopt;
        scope.reset();
        return Decimal::div(Decimal::from_bytes(state.sum.view()), Decimal::from_int(state.count, scope), scope)
            .bytes();
      });
}

}  // namespace engine
