/*
 * Runs the inner task anew for each outer row, with that row's nest parameters, and reads its
 * output to the end before the next row starts. One result tool gathers rows across all outer
 * blocks, so the last flush has to send what is still pending.
 */
#include "log.hpp"
#include "plan/nestloop/modes.hpp"
#include "plan/nestloop/nl_batch.hpp"
#include "plan/nestloop/result_tool.hpp"

namespace engine {

/// Joins one outer row with all that the inner side gives for its parameters.
static Async<void> join_row(const Nestloop& join, PlanExecuteContext& ctx, const DataBlock& outer, size_t row,
                            const TaskParams& params, NlJoinResultTool& results) {
  log_line(Level::Debug, "fetch data from inner, nest_params(", row, "): ", [&] { return wire::debug(params); });
  Input input = co_await start_side(ctx, inner_side, params);
  bool matched = false;
  while (auto item = co_await next_output(ctx, input)) {
    DataBlock inner = block_of(std::move(*item)).block;
    if (has_inner_columns(join.jointype)) {
      bool joined = co_await results.join_row(outer, row, std::move(inner));
      matched |= joined;
    } else {
      // Here the inner rows only decide whether there is a match, so none of them is kept.
      matched |= results.any_match(outer, row, inner);
    }
  }
  // Only after the last inner block is it certain that the outer row has no match.
  results.finish_inner_scan(outer, row, matched);
  if (results.full()) co_await results.flush();
}

Async<void> normal_exec(const Nestloop& join, PlanExecuteContext& ctx) {
  NlJoinResultTool results(ctx, join, *ctx.task.children[inner_side]->resultattrs);
  Input input = co_await start_side(ctx, outer_side, ctx.params);
  while (auto item = co_await next_output(ctx, input)) {
    DataBlock outer = block_of(std::move(*item)).block;
    log_line(Level::Debug, "fetch data from outer: ", [&] { return outer.debug_text(); });
    NestValues nest_values(ctx, join, outer);
    // `of_row` returns the same parameters each time with new values, so a row must be finished
    // before the next call.
    for (size_t row = 0; row < outer.num_rows(); row++)
      co_await join_row(join, ctx, outer, row, nest_values.of_row(row), results);
  }
  co_await results.flush();
}

}  // namespace engine
