/*
 * Chooses for each run of the node between a top-N in memory and a sort in files, by the row limit
 * in the run's context. In files, `do_local_sort` leaves at most one run per worker, and
 * `do_global_sort` is repeated until a single run is left for `SortOutput` to read. Both ways end
 * in `send_sorted`. The phases share a `SortState` without locks, so the node collects results
 * only after `finish`.
 */
#include "plan/sort/merge_sort.hpp"

#include "log.hpp"
#include "plan/evaluate.hpp"
#include "plan/sort/output.hpp"
#include "plan/sort/topn.hpp"
#include "plan/sort/workers.hpp"
#include "plan/workers.hpp"
#include "stopwatch.hpp"

namespace engine {

namespace {

/// Fewer rows are not worth a search for their bounds.
constexpr uint64_t least_partition_rows = 20480;

/// The types of the rows that are sorted.
ColumnTypes row_schema(const PlanExecuteContext& ctx, const Sort& sort) {
  if (ctx.task.children.empty()) fault("a sort without an input");
  if (!sort.adjusted_input) return ctx.task.children[0]->resultattrs;
  auto types = std::make_shared<std::vector<ColumnType>>();
  for (const Expr& column : *sort.adjusted_input) types->push_back(column->typ());
  return types;
}

// A guess, not a bound: a text counts as 64 bytes however long it is.
size_t estimated_width(ColumnType type) {
  constexpr size_t of_decimal = 16, of_text = 64;
  if (type == ColumnType::DECIMAL) return of_decimal;
  if (type == ColumnType::BINARY) return of_text;
  return type == ColumnType::BOOL ? 1 : width_of(type);
}

/// Whether this is a top-N. If not, the sort spills.
bool fits_in_memory(const Sort& sort, const ColumnTypes& types, uint64_t work_mem_bytes) {
  // A row costs its sort entry plus its columns. With 9 bytes of entry and 8 of columns, 1,700
  // bytes of memory hold 100 rows: a limit of 100 fits, 101 doesn't. Multiplying the limit by the
  // width instead could overflow. A width of 0 must not reach the division.
  size_t row_width = sort.entry_size;
  for (ColumnType type : *types) row_width += estimated_width(type);
  return sort.limit != Sort::no_limit && row_width > 0 && work_mem_bytes / row_width >= sort.limit;
}

Async<std::vector<DataBlock>> perform_inmem_topn(PlanExecuteContext& ctx, const Sort& sort, const ColumnTypes& types) {
  TopNSort top(ctx, sort, types);
  Input input = co_await start_child(ctx);
  while (auto block = co_await next_block(ctx, input)) {
    std::vector<DataBlock> parts = in_parts(ctx, sort.adjusted_input, std::move(*block));
    // Projected first, because the keys' `col_idx` and `types` refer to the adjusted columns, not
    // to those of the child.
    for (DataBlock& part : parts) co_await top.add(project(ctx, sort.adjusted_input, std::move(part)));
  }
  co_return co_await top.finalize();
}

/// A worker sorts a block in one go, without a look at its reader. So a large block is dealt in parts, which also gives
/// all workers a share. The last part takes the rest: a run of a few rows costs a merge like any other.
Async<void> deal_in_parts(Workers& workers, DataBlock block) {
  // 10,000 rows go out as 4,096 and 5,904: after the first part fewer than 8,192 are left, so they
  // stay together.
  size_t start = 0, rows = block.num_rows();
  for (; rows - start >= 2 * sorted_block_rows; start += sorted_block_rows)
    co_await workers.deal_in_turn(block.slice(start, sorted_block_rows));
  co_await workers.deal_in_turn(block.slice(start, rows - start));
}

/// One run from each worker that got any rows.
Async<Runs> do_local_sort(PlanExecuteContext& ctx, const std::shared_ptr<SortState>& state) {
  Input input = co_await start_child(ctx);
  Workers& workers = Workers::start(ctx, Workers::Silent, "Sort worker ", state->parts.size(), [&](size_t i) {
    auto worker = std::make_unique<LocalSort>();
    worker->part_id = i;
    *worker->state = state;
    return worker;
  });
  while (auto block = co_await next_block(ctx, input)) co_await deal_in_parts(workers, std::move(*block));
  // A part's result may be read only once its worker has ended.
  co_await workers.finish();

  Runs runs;
  for (SortState::Part& part : state->parts)
    if (part.result.total() > 0) runs.push_back(std::move(part.result));
  co_return runs;
}

/// Makes one run of every two, with all workers at once.
Async<Runs> do_global_sort(PlanExecuteContext& ctx, SortState& state, size_t phase, Runs runs) {
  Stopwatch partitioning;
  // The rows for one partition per worker, with the last run's length taken for all and an odd run
  // left out. Five runs, the last of 100,000 rows, and 8 workers give 4 * 100,000 / 8 = 50,000. It
  // is worked out before `runs` is moved away, and needs at least one run.
  uint64_t share = runs.size() / 2 * 2 * runs.back().total() / state.parts.size();
  auto merge = std::make_shared<const MergeState>(state.sort, std::move(runs));
  auto partitions =
      std::make_shared<const std::vector<MergePartition>>(merge->get_partitions(std::max(least_partition_rows, share)));
  log_line(Level::Info, "global partition of phase ", phase, ", time elapsed:", partitioning.elapsed_text());

  Stopwatch merging;
  auto next = std::make_shared<std::atomic<size_t>>(0);
  std::vector<std::shared_ptr<MergeResult>> results;
  // The workers draw partitions from one counter, but each writes to its own result, in the store
  // that `begin_phase` has just cleared. The runs being merged lie in the stores swapped out.
  Workers& workers = Workers::start(ctx, Workers::Silent, "Merge worker ", state.parts.size(), [&](size_t i) {
    auto worker = std::make_unique<GlobalSort>();
    worker->id = i;
    *worker->state = merge;
    *worker->partitions = partitions;
    *worker->next = next;
    *worker->result = results.emplace_back(state.parts[i].begin_phase());
    return worker;
  });
  co_await workers.finish();
  runs = MergeResult::merge_and_finalize(results);
  log_line(Level::Info, "global merge of phase ", phase, ", time elapsed:", merging.elapsed_text());
  co_return runs;
}

/// The whole input as one sorted run, in spill files.
Async<SBlocks> sort_in_files(PlanExecuteContext& ctx, const std::shared_ptr<SortState>& state) {
  Runs runs = co_await do_local_sort(ctx, state);
  // A single run needs no global phase, and an empty input has none.
  for (size_t phase = 0; runs.size() > 1; phase++) runs = co_await do_global_sort(ctx, *state, phase, std::move(runs));
  co_return runs.empty() ? SBlocks() : std::move(runs[0]);
}

Async<void> send_sorted(PlanExecuteContext& ctx, const std::optional<ExprList>& target_list, DataBlock block) {
  std::vector<DataBlock> parts = in_parts(ctx, target_list, std::move(block));
  for (DataBlock& part : parts) {
    DataBlock result = project(ctx, target_list, std::move(part));
    // A failed send becomes an internal error with the same message. Errors of the projection
    // above keep their kind.
    try {
      co_await send(ctx, std::move(result));
    } catch (const Error& error) {
      throw Error::internal(error.what());
    }
  }
}

}  // namespace

MergeSort::MergeSort(std::vector<SortItem> items, std::optional<ExprList> adjusted_input,
                     std::optional<ExprList> target_list, uint64_t limit, uint64_t work_mem_bytes)
    : sort(std::make_shared<Sort>(Sort::of(std::move(items), std::move(adjusted_input), limit))),
      work_mem_bytes(work_mem_bytes),
      target_list(std::move(target_list)) {}

Async<void> MergeSort::execute(PlanExecuteContext& ctx) const {
  // A copy, as the node's `sort` is shared and const while the limit belongs to this run. Without
  // a row limit the sort goes to files.
  Sort limited = *sort;
  limited.limit = ctx.row_limit.value_or(Sort::no_limit);
  ColumnTypes types = row_schema(ctx, limited);
  if (fits_in_memory(limited, types, work_mem_bytes)) {
    std::vector<DataBlock> blocks = co_await perform_inmem_topn(ctx, limited, types);
    for (DataBlock& block : blocks) co_await send_sorted(ctx, target_list, std::move(block));
  } else {
    auto state = std::make_shared<SortState>(limited, types, ctx.config->sort_concurrency);
    SortOutput& output = SortOutput::start(ctx, state);
    SBlocks run = co_await sort_in_files(ctx, state);
    output.read(std::move(run));
    while (auto block = co_await output.next()) co_await send_sorted(ctx, target_list, std::move(*block));
  }
}

}  // namespace engine
