/*
 * Does the work of both kinds of sort worker on top of `merge_partition`. `LocalSort` turns its
 * blocks into stored runs and merges them until one is left, which it puts in its part for the
 * node to collect. `GlobalSort` merges partitions of runs that the node has prepared, into a
 * result of its own.
 */
#include "plan/sort/workers.hpp"

#include "log.hpp"
#include "plan/evaluate.hpp"
#include "plan/sort/block_sort.hpp"
#include "stopwatch.hpp"

namespace engine {

static SBlocks sort_one(const Sort& sort, DataBlock block, BlockMgr& store) {
  KeyedBlock rows = with_entries(sort, std::move(block));
  std::vector<uint64_t> numbers = sort_common(sort, rows);
  SBlocks run;
  // Sorting yields only row numbers, so the rows themselves are moved once, on their way into the
  // store.
  for (std::span<const uint64_t> part : in_blocks(numbers)) run.append(store.add(reorder_data(sort, rows, part)));
  return run;
}

/// Makes a run of each block of the input.
static Async<Runs> sort_blocks(PlanExecuteContext& ctx, const Sort& sort, BlockMgr& store) {
  Runs runs;
  while (auto item = co_await next_output(ctx, ctx.input.value())) {
    for (DataBlock& part : in_parts(ctx, sort.adjusted_input, block_of(std::move(*item)).block)) {
      // The projection runs here, in the worker, as the blocks are dealt just as the child sent
      // them.
      SBlocks run = sort_one(sort, project(ctx, sort.adjusted_input, std::move(part)), store);
      if (run.total() > 0) runs.push_back(std::move(run));
    }
  }
  co_return runs;
}

static Async<void> merge_partition(PlanExecuteContext& ctx, const MergeState& state, const MergePartition& partition,
                                   MergeResult& result) {
  for (PartitionMerger merger(state, partition); !merger.done();) {
    merger.merge_next_block(result);
    co_await give_way(ctx);
  }
}

Async<void> LocalSort::execute(PlanExecuteContext& ctx) const {
  const Sort& sort = (*state)->sort;
  SortState::Part& part = (*state)->parts[part_id];

  Stopwatch sorting;
  Runs runs = co_await sort_blocks(ctx, sort, *part.current);
  log_line(Level::Info, "local sort: ", part_id, ", time elapsed: ", sorting.elapsed_text(), " ");

  for (size_t phase = 1; runs.size() > 1; phase++) {
    Stopwatch merging;
    MergeState merge(sort, std::move(runs));
    // Swaps the part's stores and clears the one to write to. The runs that `merge` reads stay
    // untouched in the other.
    std::shared_ptr<MergeResult> result = part.begin_phase();
    for (const MergePartition& pair : merge.get_partitions(MergeState::whole_pairs))
      co_await merge_partition(ctx, merge, pair, *result);
    runs = MergeResult::merge_and_finalize({&result, 1});
    log_line(Level::Info, "local merge ", part_id, " of phase ", phase, ", time elapsed: ", merging.elapsed_text(),
             " ");
  }
  if (!runs.empty()) part.result = std::move(runs[0]);
}

Async<void> GlobalSort::execute(PlanExecuteContext& ctx) const {
  const std::vector<MergePartition>& all = **partitions;
  // The atomic increment hands each partition to one worker. With 3 partitions, two workers share
  // 0, 1 and 2, then draw 3 and 4 and stop.
  for (size_t i = (**next)++; i < all.size(); i = (**next)++) co_await merge_partition(ctx, **state, all[i], **result);
}

}  // namespace engine
