/*
 * Any-value for texts and decimals, whose values vary in length. The first row of a group settles
 * its state, and partial states go the same way as plain input. Their bytes are kept with the help
 * of the memory that comes with the states.
 */
#include "plan/aggregate/agg_any.hpp"

#include "plan/aggregate/state_bytes.hpp"

namespace engine {

using Text = StateBytes<16>;
using AnyTextState = AnyState<Text>;

AggregateDynAny::AggregateDynAny(const ScalarAggref& call) : ty(call.typ_) {
  // Only a column will do, as the state stores its number and no expression.
  auto* column = dynamic_cast<const Variable*>(first_argument(call).get());
  if (!column) fault("the argument of " + call.signature + " is no column");
  in_slot = column->attrno;
}

StateLayout AggregateDynAny::state_layout() const { return StateLayout::of<AnyTextState>(); }

void AggregateDynAny::transfn(const ScalarExecState& rows, States states) const {
  // A function, so that the column is only fetched, or the nulls made, if some group still lacks
  // its first row.
  auto argument = [&] {
    const Column& column = rows.column(in_slot - 1);
    // Values of another type count as nulls.
    return column.atttype == serialize_type() ? column : repeated(serialize_type(), std::nullopt, column.len());
  };
  keep_first<Text, std::string_view>(rows, states, argument,
                                     [&](Text& kept, std::string_view value) { kept.assign(value, states.memory); });
}

Column AggregateDynAny::serializefn(States states) const {
  return read_states<AnyTextState>(serialize_type(), states, [](const AnyTextState& state) {
    // A group whose first row brought a null gives a null, whatever came later.
    return state.has_value ? std::optional(state.value.view()) : std::nullopt;
  });
}

size_t AggregateDynAny::text_bytes(States states) const {
  size_t bytes = 0;
  for (size_t i = 0; i < states.size(); i++) bytes += states.at<AnyTextState>(i).value.view().size();
  return bytes;
}

}  // namespace engine
