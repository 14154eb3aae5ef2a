#pragma once
// What aggregate functions are written with: the loops from rows to states, and from states to a column.

#include "column/mutable_column.hpp"
#include "plan/aggregate/aggfun.hpp"

namespace engine {

/// The first argument of a call that must have one.
const Expr& first_argument(const ScalarAggref& call);

/// Fails unless there is one state for each row, or a single one.
void check_rows(const ScalarExecState& input, States states);

/// The values of the argument for the rows that the states belong to.
Column input_column(const Expr& argument, const ScalarExecState& input, States states);

/// The same for partial states, which only a column of the input can hold. `complaint` begins the error otherwise.
Column partial_column(const Expr& argument, const ScalarExecState& input, States states, std::string_view complaint);

/// Partial states come from other processes. This fails if one is null or too short.
void check_partial_states(const Column& partials, size_t size);

/// Calls `add(state, value)` for each row that isn't null, in the order of the rows.
template <class State, class T, class Add>
void for_each_input(const Column& column, States states, Add add) {
  const auto rows = column.typed_array<T>();
  if (states.size() != 1) {
    for_each_valid(column, [=](size_t i) { add(states.at<State>(i), rows[i]); });
  } else if constexpr (std::is_arithmetic_v<T>) {
    State state = states.at<State>(0);  // a copy can stay in registers
    for_each_valid(column, [&](size_t i) { add(state, rows[i]); });
    states.at<State>(0) = state;
  } else {
    for_each_valid(column, [&](size_t i) { add(states.at<State>(0), rows[i]); });
  }
}

/// Calls `add(state, partial)` for each row, where a partial state is the bytes of a `State`.
template <class State, class Add>
void for_each_partial(const Column& partials, States states, Add add) {
  check_partial_states(partials, sizeof(State));
  for_each_input<State, std::string_view>(partials, states, [=](State& state, std::string_view bytes) {
    State partial;
    std::memcpy(&partial, bytes.data(), sizeof partial);
    add(state, partial);
  });
}

/// Integers wrap around.
template <class T>
T wrapping_add(T a, std::type_identity_t<T> b) {
  if constexpr (std::is_floating_point_v<T>)
    return a + b;
  else
    return T(std::make_unsigned_t<T>(a) + std::make_unsigned_t<T>(b));
}

/// The type of the column that holds numbers of this C++ type.
template <class T>
inline constexpr ColumnType number_type = ColumnType(std::ranges::find(kinds, kind_for<T>) - kinds);

/// A column with a row for each state: `value(state)` gives an optional value of the type's rows.
template <class State, class Read>
Column read_states(ColumnType type, States states, Read value) {
  constexpr size_t fetched_ahead = 16;
  MutableColumn column(type, states.size());
  for (size_t i = 0; i < states.size(); i++) {
    if (i + fetched_ahead < states.size()) __builtin_prefetch(&states.at<State>(i + fetched_ahead));
    if (auto row = value(states.at<const State>(i)))
      column.push(*row);
    else
      column.push_null();
  }
  return column.task_as_column();
}

/// The column, which must be of the type unless all its rows are null.
Column expect_type(ColumnType type, Column column);

}  // namespace engine
