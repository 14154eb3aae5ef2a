#include "plan/append.hpp"

#include "plan/evaluate.hpp"
#include "plan/nestloop/nl_batch.hpp"

namespace engine {

/// For each child, whether it can hold rows that match these parameters.
static std::vector<bool> chosen_children(const Append& append, size_t children, const ScalarExecState& state) {
  std::vector<bool> chosen(children, !append.prune_state);
  if (append.prune_state)
    for (uint64_t child : append.prune_state->find_matching_subplans(state))
      if (child < children) chosen[child] = true;
  return chosen;
}

static Async<Input> start_children(const Append& append, PlanExecuteContext& ctx) {
  constexpr size_t blocks_per_child = 2;
  Channel<TaskOutput> all(blocks_per_child * ctx.children.size());
  std::vector<bool> chosen = chosen_children(append, ctx.children.size(), scalar_state(ctx));
  for (size_t child = 0; child < chosen.size(); child++)
    if (chosen[child]) co_await Task::exec(ctx.children[child], TaskArg(all.sender, ctx.params));
  co_return std::move(all.receiver);
}

Async<void> Append::execute(PlanExecuteContext& ctx) const {
  if (ctx.children.empty()) co_return;
  Input input = co_await start_children(*this, ctx);
  while (auto item = co_await next_output(ctx, input)) {
    auto* data = std::get_if<DATABLOCK>(&*item);
    if (!data) {
      // A child has failed. Whether that ends the query is up to the reader.
      co_await ctx.output.send(std::move(*item));
    } else if (data->number != 0) {
      co_await send(ctx, std::move(data->block), data->number);  // has other columns than the target list reads
    } else {
      co_await send(ctx, project(ctx, tlist, std::move(data->block)));
    }
  }
}

bool Append::can_execute_batch(const Task& task) const {
  return std::ranges::all_of(task.children, [](const auto& child) { return child->plan->can_execute_batch(*child); });
}

/// For each child, the outer rows that can have a match in it. None for a child that has no such rows.
static std::vector<std::optional<DataBlock>> outer_rows_per_child(const Append& append, const NLJoinBatch& batch,
                                                                  const PlanExecuteContext& ctx) {
  std::vector<std::optional<DataBlock>> blocks(ctx.children.size(), batch.outer);
  if (!append.prune_state) return blocks;

  NestValues nest_values(ctx, *batch.join, batch.outer);
  std::vector<BitmapBuilder> masks(blocks.size());
  for (size_t row = 0; row < batch.outer.num_rows(); row++) {
    std::vector<bool> chosen = chosen_children(append, blocks.size(), nest_values.state_of_row(row));
    for (size_t child = 0; child < blocks.size(); child++) masks[child].push(chosen[child]);
  }
  for (size_t child = 0; child < blocks.size(); child++) {
    Bitmap mask = masks[child].finish();
    if (mask.unset() == mask.size())
      blocks[child].reset();
    else
      blocks[child]->shrink_unordered(Column::of_bits(std::move(mask), {}));
  }
  return blocks;
}

/// The children send their finished rows straight to the nested loop.
Async<void> Append::execute_batch(const NLJoinBatch& batch, PlanExecuteContext& ctx) const {
  std::vector<std::optional<DataBlock>> outer = outer_rows_per_child(*this, batch, ctx);
  for (size_t child = 0; child < outer.size(); child++) {
    if (!outer[child]) continue;
    auto part = std::make_shared<NLJoinBatch>(batch.join, std::move(*outer[child]));
    co_await Task::exec(ctx.children[child], TaskArg(ctx.output, ctx.params).with_nl_batch(std::move(part)));
  }
}

}  // namespace engine
