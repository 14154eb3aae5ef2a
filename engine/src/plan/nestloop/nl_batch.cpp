/*
 * Evaluates the nest parameters for a whole outer block at once, then hands them out by row or as
 * columns. The constructor puts a null constant in each parameter's slot; `of_row` overwrites
 * these in place, while `of_rows` fills a copy.
 */
#include "plan/nestloop/nl_batch.hpp"

#include "plan/evaluate.hpp"

namespace engine {

TaskParams with_room_for_nest_params(const PlanExecuteContext& ctx, const Nestloop& join) {
  TaskParams params = ctx.params;
  // Ids index the list directly, so id 7 grows a list of 3 entries to 8.
  if (join.nest_params)
    for (const auto& [id, expression] : *join.nest_params)
      if (id >= params.exec_params.size()) params.exec_params.resize(size_t(id) + 1);
  return params;
}

NestValues::NestValues(const PlanExecuteContext& ctx, const Nestloop& join, const DataBlock& outer)
    : params_(with_room_for_nest_params(ctx, join)) {
  if (!join.nest_params) return;
  ScalarExecState state = scalar_state(ctx, SlotColumns{outer});
  for (const auto& [id, expression] : *join.nest_params) {
    Column values = expression->vectorized_eval(state, {});
    params_.exec_params[id] = Constant(std::nullopt, expression->typ());
    columns_.emplace_back(id, values.as_type(expression->typ()));
  }
}

const TaskParams& NestValues::of_row(size_t row) {
  // `std::get` relies on the constructor having put a Constant in each of these slots.
  for (const auto& [id, values] : columns_)
    std::get<Constant>(*params_.exec_params[id]).val = materialize(values.row(row));
  return params_;
}

TaskParams NestValues::of_rows(std::span<const uint64_t> rows) const {
  TaskParams params = params_;
  for (const auto& [id, values] : columns_) params.exec_params[id] = values.permute(rows);
  return params;
}

}  // namespace engine
