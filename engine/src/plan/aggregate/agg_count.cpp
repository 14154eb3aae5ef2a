/*
 * Counts in one uint64_t for each group: transfn adds the rows or the values that aren't null,
 * combinefn adds up partial counts, and finalfn gives an INT8, which is zero and not null for a
 * group without any.
 */
#include "plan/aggregate/agg_count.hpp"

#include "plan/aggregate/state_loops.hpp"
#include "scalar/variable.hpp"

namespace engine {

AggregateCount::AggregateCount(const ScalarAggref& call) {
  if (!call.children_.empty()) input = call.children_[0];
}

void AggregateCount::transfn(const ScalarExecState& rows, States states) const {
  check_rows(rows, states);
  Bitmap counted = input ? (*input)->vectorized_eval(rows, {}).validity() : Bitmap();
  // A single state takes the whole block: of 5 rows with 2 nulls it gets 5 - 2 = 3. A block of one
  // row comes here too, with the same result.
  if (states.size() == 1)
    states.at<uint64_t>(0) += rows.tuples() - counted.unset();
  else if (counted)
    for_each_set(counted, [=](size_t i) { states.at<uint64_t>(i)++; });
  else
    for (size_t i = 0; i < states.size(); i++) states.at<uint64_t>(i)++;
}

void AggregateCount::combinefn(const ScalarExecState& rows, States states) const {
  if (!input || !dynamic_cast<const Variable*>(input->get()))
    throw Error::internal("The final count aggregation's input expected to be a Var, but got " + wire::debug(input));
  for_each_partial<uint64_t>(input_column(*input, rows, states), states,
                             [](uint64_t& count, uint64_t partial) { count += partial; });
}

Column AggregateCount::finalfn(States states) const {
  return read_states<uint64_t>(ColumnType::INT8, states, [](uint64_t count) { return std::optional(int64_t(count)); });
}

}  // namespace engine
