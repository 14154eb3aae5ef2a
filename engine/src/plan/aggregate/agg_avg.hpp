/*
 * Keeps a sum and a count for each group and divides only at the end. Rows enter through
 * transfn(), and the partial states of other phases through combinefn(). Both leave the same kind
 * of state for finalfn().
 */
#pragma once

#include "plan/aggregate/state_loops.hpp"
#include "typ/decimal.hpp"

namespace engine {

/// Averages numbers of type `T`, which it adds in a `Sum`. The average of integers is a decimal.
template <class T, class Sum>
struct AggregateAvg : AggregateFunction {
  Expr input;
  Sum initval = 0;
  wire::Marker _mark{name_of(number_type<T>)};
  WIRE(AggregateAvg, input, initval, _mark)

  /// Peers read these bytes: there is no gap, not even behind a sum of 128 bits.
  struct [[gnu::packed]] alignas(uint64_t) State {
    // With a sum of 128 bits, the count lies at byte 16 and the state takes 24 bytes; an alignment
    // of 16 would make it 32.
    Sum sum;
    uint64_t count;
  };

  AggregateAvg() = default;
  explicit AggregateAvg(const ScalarAggref& call) : input(first_argument(call)) {}

  StateLayout state_layout() const override { return StateLayout::of<State>(); }
  void init_state(std::byte* state) const override { new (state) State{initval, 0}; }

  void transfn(const ScalarExecState& rows, States states) const override {
    for_each_input<State, T>(input_column(input, rows, states), states, [](State& state, T value) {
      state.sum = wrapping_add(state.sum, value);
      state.count++;
    });
  }

  void combinefn(const ScalarExecState& rows, States states) const override {
    Column partials =
        partial_column(input, rows, states, "Final AVG aggregation's input expected to be a VAR,  but got ");
    for_each_partial<State>(partials, states, [](State& state, const State& partial) {
      // Sums and counts are added apart, since averages can't be averaged: 10 from one row and 6
      // from three give 16 / 4 = 4, not the 6 between the averages 10 and 2.
      state.sum = wrapping_add(state.sum, partial.sum);
      state.count += partial.count;
    });
  }

  Column finalfn(States states) const override {
    if constexpr (std::is_floating_point_v<Sum>) {
      return read_states<State>(ColumnType::FLOAT8, states, [](const State& state) {
        // A group that has counted nothing has a null for its average, which also avoids dividing
        // by zero.
        return state.count == 0 ? std::nullopt : std::optional(state.sum / double(state.count));
      });
    } else {
      Scope scope;
      return read_states<State>(
          ColumnType::DECIMAL, states, [&](const State& state) -> std::optional<std::string_view> {
            if (state.count == 0) return std::nullopt;
            // One scope serves all groups. It is emptied before a group's division, not after,
            // because the bytes returned are still to be read.
            scope.reset();
            // Divided as decimals to keep the fraction: 7 over 2 is 3.5, where integers would give
            // 3.
            return Decimal::div(Decimal::from_int(state.sum, scope), Decimal::from_int(state.count, scope), scope)
                .bytes();
          });
    }
  }
};

}  // namespace engine
