// How long a plan goes on after its reader has left, at the worst of many moments. In the rival's place stands the aim.

#include "bench.hpp"
#include "fixtures/aggregation_plans.hpp"
#include "plan/sort/merge_sort.hpp"
#include "tables.hpp"

using namespace engine;
using enum ColumnType;

namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr int moments = 20;
enum { k, s, v, n };

struct Run {
  Clock::time_point start, last_block, left, end;
};

/// Reads the plan's blocks until they end or the time is up. The run has ended when all its tasks have.
Run read_for(Clock::duration time, Task plan, std::optional<uint64_t> row_limit) {
  Run run;
  Task reader = task([&](PlanExecuteContext& ctx) -> Async<void> {
    run.start = Clock::now();
    Input input = co_await start_child(ctx, {.row_limit = row_limit});
    while (Clock::now() < run.start + time) {
      bool ready = co_await input.ready_within(std::chrono::milliseconds(1));
      if (!ready) continue;
      std::optional<DataBlock> block = co_await next_block(ctx, input);
      if (!block) break;
      run.last_block = Clock::now();
    }
    run.left = Clock::now();
  });
  reader.add(std::move(plan));
  run_task(std::move(reader), {.sort_concurrency = 8});
  run.end = Clock::now();
  return run;
}

/// The second line is the time from the last block of a whole run until the system has its memory again.
void measure(const Bench& bench, const std::string& what, const std::function<Task()>& plan,
             std::optional<uint64_t> row_limit = {}) {
  std::string name = "cancel/" + what;
  if (!bench.wants(name)) return;
  Task first = plan();
  purge_allocator();
  Run whole = read_for(std::chrono::hours(1), std::move(first), row_limit);
  purge_allocator();
  Milliseconds giving_back = Clock::now() - whole.last_block;

  Milliseconds worst{};
  for (int moment = 1; moment <= moments; moment++) {
    Run run = read_for((whole.last_block - whole.start) * moment / (moments + 1), plan(), row_limit);
    worst = std::max<Milliseconds>(worst, run.end - run.left);
  }
  Bench::print(name, worst.count(), cancel_aim_ms, "ms");
  Bench::print("  giving its memory back", giving_back.count(), cancel_aim_ms, "ms");
}

/// The first rows of u, in blocks of the given size.
BenchTable part_of_u(size_t rows, size_t block_rows) {
  BenchTable part{table_u().types, {}};
  std::vector<MutableColumn> builders(part.types.begin(), part.types.end());
  for (size_t taken = 0; const DataBlock& block : table_u().blocks) {
    for (size_t j = 0; j < builders.size(); j++) builders[j].extend_column(block.column(j));
    taken += block.num_rows();
    if (builders[0].len() >= block_rows || taken >= rows) part.blocks.push_back(DataBlock::from_builders(builders));
    if (taken >= rows) break;
  }
  return part;
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);

  // No number of groups is expected, so the table grows all the way.
  auto grouping = [&](const std::string& what, GroupBy query, Shape shape, std::vector<size_t> columns) {
    measure(bench, "10M groups, " + what, [&] { return query.plan(shape, table_u().scan(columns)); });
  };
  ScalarAggref count = aggregate("count()", INT8);
  GroupBy averages{{var(1, INT8)},
                   {aggregate("avg(int8)", DECIMAL, var(1, INT8)), aggregate("avg(int4)", DECIMAL, var(2, INT4))}};
  grouping("two averages", averages, Shape::Simple, {k, s});
  grouping("by a text", {{var(1, BINARY)}, {count}}, Shape::Simple, {n});
  grouping("in two phases", {{var(1, INT8)}, {count}}, Shape::PartialAndFinal, {k});
  GroupBy distinct{{var(1, INT8)}, {count, aggregate("count(int4)", INT8, var(2, INT4), /*distinct=*/true)}};
  grouping("DISTINCT, partitioned", distinct, Shape::Partitioned, {k, s});

  auto sorting = [&](const std::string& what, size_t column, size_t rows, size_t block_rows,
                     std::optional<uint64_t> row_limit) {
    constexpr uint64_t work_mem = 1 << 30;
    std::optional<BenchTable> input;
    auto plan = [&] {
      if (!input) input = part_of_u(rows, block_rows);
      ColumnType type = input->types[column];
      SortItem key = SortItem::of(0, type, SortDirection::SortbyAsc, false, "utf8mb4_0900_ai_ci");
      return task_of(MergeSort({key}, {}, {}, Sort::no_limit, work_mem), {type}, input->scan({column}));
    };
    measure(bench, what, plan, row_limit);
  };
  sorting("first 600,000 of 1M collated texts", n, 1'000'000, 4096, 600'000);
  sorting("first 3M of 5.9M numbers", k, 5'900'000, 4096, 3'000'000);
  sorting("sort of one block of 1M collated texts", n, 1'000'000, 1'000'000, {});

  measure(bench, "hash join of 10M rows with 10M", [] {
    return hash_join_of(table_u().scan({k, v}), table_u().scan({k, s}));
  });
}
