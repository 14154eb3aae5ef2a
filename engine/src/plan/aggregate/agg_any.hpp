#pragma once
// Any-value: a group keeps what the first row brings that reaches it, a null too. The partial state is that value.

#include "plan/aggregate/state_loops.hpp"
#include "scalar/variable.hpp"

namespace engine {

/// `Kept` is the value, or what holds its bytes.
template <class Kept>
struct AnyState {
  Kept value;
  bool is_set, has_value;
};

/// Calls `keep(state.value, value)` for the first row of each group. `argument()` gives their column; it isn't asked
/// while all groups have had their first row.
template <class Kept, class T, class Argument, class Keep>
void keep_first(const ScalarExecState& rows, States states, Argument argument, Keep keep) {
  check_rows(rows, states);
  size_t i = 0, end = std::min(states.size(), rows.tuples());
  while (i < end && states.at<AnyState<Kept>>(i).is_set) i++;
  if (i == end) return;
  const Column column = argument();
  const auto values = column.typed_array<T>();
  for (; i < end; i++) {
    auto& state = states.at<AnyState<Kept>>(i);
    if (state.is_set) continue;
    state.is_set = true;
    state.has_value = set_or_absent(column.validity(), i);
    if (state.has_value) keep(state.value, values[i]);
  }
}

/// For values of fixed width; `T` is the C++ type of the rows of `type`.
template <class T, ColumnType type>
struct AggregateAny : AggregateFunction {
  ColumnType ty = type;
  Expr input;
  wire::Marker _mark{name_of(type)};
  WIRE(AggregateAny, ty, input, _mark)

  using State = AnyState<T>;

  AggregateAny() = default;
  /// The call of a partial phase says BINARY, whatever its states are.
  explicit AggregateAny(const ScalarAggref& call)
      : ty(call.split == AggSplitKind::Initial ? type : call.typ_), input(first_argument(call)) {}

  StateLayout state_layout() const override { return StateLayout::of<State>(); }

  void transfn(const ScalarExecState& rows, States states) const override {
    auto argument = [&] { return expect_type(type, input->vectorized_eval(rows, {})); };
    keep_first<T, T>(rows, states, argument, [](T& kept, T value) { kept = value; });
  }
  void combinefn(const ScalarExecState& rows, States states) const override {
    if (!dynamic_cast<const Variable*>(input.get())) fault("the partial states of an any-value are no column");
    transfn(rows, states);
  }

  Column serializefn(States states) const override { return finalfn(states); }
  Column finalfn(States states) const override {
    auto kept = [](const State& state) { return state.has_value ? std::optional(state.value) : std::nullopt; };
    return expect_type(ty, read_states<State>(type, states, kept));
  }
  ColumnType serialize_type() const override { return ty; }
};

/// For texts and decimals.
struct AggregateDynAny : AggregateFunction {
  ColumnType ty = ColumnType::BINARY;
  uint64_t in_slot = 0;  // the column of the input, counted from 1
  WIRE(AggregateDynAny, ty, in_slot)

  AggregateDynAny() = default;
  explicit AggregateDynAny(const ScalarAggref& call);

  StateLayout state_layout() const override;
  void transfn(const ScalarExecState& rows, States states) const override;
  void combinefn(const ScalarExecState& rows, States states) const override { transfn(rows, states); }
  Column serializefn(States states) const override;
  Column finalfn(States states) const override { return expect_type(ty, serializefn(states)); }
  ColumnType serialize_type() const override { return ty == ColumnType::DECIMAL ? ty : ColumnType::BINARY; }
  size_t text_bytes(States states) const override;
};

}  // namespace engine
