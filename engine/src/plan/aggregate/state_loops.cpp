/*
 * Turns the arguments of an aggregate call into columns and checks them before the header's loops
 * pair rows with states. An argument is evaluated only once the number of states is known to match
 * the rows. Partial states take the same way, but must be a plain variable, and their bytes are
 * checked in a separate step.
 */
#include "plan/aggregate/state_loops.hpp"

#include "scalar/variable.hpp"

namespace engine {

const Expr& first_argument(const ScalarAggref& call) {
  if (call.children_.empty()) fault("the aggregate " + call.signature + " has no argument");
  return call.children_[0];
}

// For 5 rows, 1 or 5 states pass and 4 fail.
void check_rows(const ScalarExecState& input, States states) {
  if (states.size() != 1 && states.size() != input.tuples())
    throw Error::internal("input tuples " + std::to_string(input.tuples()) + " != number of stateaddrs " +
                          std::to_string(states.size()));
}

Column input_column(const Expr& argument, const ScalarExecState& input, States states) {
  check_rows(input, states);
  return argument->vectorized_eval(input, {});
}

Column partial_column(const Expr& argument, const ScalarExecState& input, States states, std::string_view complaint) {
  if (!dynamic_cast<const Variable*>(argument.get()))
    throw Error::internal(std::string(complaint) + argument->debug_text());
  return input_column(argument, input, states);
}

void check_partial_states(const Column& partials, size_t size) {
  ByteRows rows = partials.typed_array<std::string_view>();
  if (partials.null_count() > 0) throw Error::internal("The input aggregation partial state is NULL");
  // A longer row passes, since for_each_partial copies only the first `size` bytes: with 16, a row
  // of 15 bytes fails and one of 24 is taken.
  for (size_t i = 0; i < rows.size(); i++)
    if (rows[i].size() < size)
      throw Error::internal("The input aggregation partial state has " + std::to_string(rows[i].size()) +
                            " bytes, but needs " + std::to_string(size));
}

Column expect_type(ColumnType type, Column column) {
  if (column.atttype == type) return column;
  // If all rows are null, this calls nothing, and as many nulls of the wanted type replace the
  // column.
  for_each_valid(column, [&](size_t i) { unexpected_value(*column.row(i), type); });
  return repeated(type, std::nullopt, column.len());
}

}  // namespace engine
