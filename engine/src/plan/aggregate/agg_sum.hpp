/*
 * Sums integers and floats in a fixed State that goes to peers as it lies in memory. transfn adds
 * the values of each block, combinefn adds up the sums of partial states, and finalfn gives null
 * for a group that has seen no value.
 */
#pragma once

#include "plan/aggregate/state_loops.hpp"
#include "typ/decimal.hpp"

namespace engine {

/// Adds numbers of type `T` in a `Sum`. Integers wrap around, floats are added in the order of their rows.
template <class T, class Sum>
struct AggregateSum : AggregateFunction {
  ColumnType ty = ColumnType::BOOL;
  Expr input;
  Sum initval = 0;
  wire::Marker _mark{name_of(number_type<T>)};
  WIRE(AggregateSum, ty, input, initval, _mark)

  static constexpr size_t word = std::min(sizeof(Sum), sizeof(uint64_t));
  /// Peers read these bytes, so the padding is spelt out and stays zero.
  struct [[gnu::packed]] alignas(word) State {
    Sum sum;
    uint8_t is_null;
    // Fills the state up to a multiple of the word: 8 + 1 + 7 = 16 bytes for int64_t, 16 + 1 + 7 =
    // 24 for __int128, 4 + 1 + 3 = 8 for float.
    uint8_t padding[word - 1];
  };

  AggregateSum() = default;
  explicit AggregateSum(const ScalarAggref& call) : ty(call.typ_), input(first_argument(call)) {}

  StateLayout state_layout() const override { return StateLayout::of<State>(); }
  // Zeroed bytes would say that the group has a sum of 0, so is_null must be set here.
  void init_state(std::byte* state) const override { new (state) State{initval, true, {}}; }

  void transfn(const ScalarExecState& rows, States states) const override {
    for_each_input<State, T>(input_column(input, rows, states), states, [](State& state, T value) {
      state.sum = wrapping_add(state.sum, value);
      state.is_null = false;
    });
  }

  void combinefn(const ScalarExecState& rows, States states) const override {
    Column partials =
        partial_column(input, rows, states, "The final Sum aggregation's input expected to be a Var, but got ");
    for_each_partial<State>(partials, states, [](State& state, const State& partial) {
      state.sum = wrapping_add(state.sum, partial.sum);
      // Null only if both sides are: one partial state with a value is enough.
      state.is_null = state.is_null && partial.is_null;
    });
  }

  Column finalfn(States states) const override {
    if constexpr (std::is_same_v<Sum, __int128>) {
      Scope scope;
      return read_states<State>(ColumnType::DECIMAL, states, [&](const State& state) {
        // The bytes of a number last only until the next group's reset.
        scope.reset();
        return state.is_null ? std::nullopt : std::optional(Decimal::from_int(state.sum, scope).bytes());
      });
    } else {
      auto sum = [](const State& state) { return state.is_null ? std::nullopt : std::optional(Sum(state.sum)); };
      return expect_type(ty, read_states<State>(number_type<Sum>, states, sum));
    }
  }
};

}  // namespace engine
