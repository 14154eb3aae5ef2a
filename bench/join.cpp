// The hash join with 8 workers, in a plan that expects its inner side to fit in memory.

#include "bench.hpp"
#include "tables.hpp"

using namespace engine;
using enum ColumnType;

/// Adds up v and w of the joined rows.
static double join(Task outer, Task inner) {
  double sum = 0;
  run_task(hash_join_of(std::move(outer), std::move(inner)), {},
           [&](DataBlock block) { sum += column_sum(block.column(0)) + column_sum(block.column(1)); });
  return sum;
}

static BenchTable with_scattered_keys(BenchTable table) {
  for (DataBlock& block : table.blocks) {
    MutableColumn keys(INT8, block.num_rows());
    for (int64_t key : block.column(0).typed_array<int64_t>()) keys.push(int64_t(scatter(key) >> 1));
    block.columns[0] = keys.task_as_column();
  }
  return table;
}

/// Sends d so many times, with new keys each time.
static Task copies_of_d(size_t copies) {
  Task result = task([copies](PlanExecuteContext& ctx) -> Async<void> {
    for (size_t copy = 0; copy < copies; copy++)
      for (DataBlock block : table_d().blocks) {
        MutableColumn keys(INT8, block.num_rows());
        for (int64_t key : block.column(0).typed_array<int64_t>()) keys.push(int64_t(key + copy * RowOfD::rows));
        block.columns[0] = keys.task_as_column();
        co_await send(ctx, std::move(block));
      }
  });
  result.resultattrs = std::make_shared<Types>(table_d().types);
  return result;
}

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  auto compare = [&](std::string_view name, const BenchTable& t, const BenchTable& d, const std::string& tables) {
    ask_rival("SELECT 0");  // it makes its tables now, not on the clock
    bench.compare_answers(
        name,
        [&] {
          return join(t.scan({0, 2}), d.scan({0, 1}));
        },
        [&] { return ask_rival("SELECT sum(v) + sum(w) FROM " + tables + " USING (k)"); });
  };

  if (const char* name = "join/scattered keys"; bench.wants(name)) {
    ask_rival(R"(CREATE TABLE ts AS SELECT (hash(k) >> 1)::INT8 AS k, v FROM t;
                 CREATE TABLE ds AS SELECT (hash(k) >> 1)::INT8 AS k, w FROM d)");
    compare(name, with_scattered_keys(table_t()), with_scattered_keys(table_d()), "ts JOIN ds");
  }
  if (const char* name = "join/dense keys"; bench.wants(name)) compare(name, table_t(), table_d(), "t JOIN d");

  // What the allocator keeps for a while counts too. That levels off only once all threads have had their turn.
  if (bench.wants("join/peak memory")) {
    auto peak = [&t = table_t()](size_t copies) {
      Task inner = copies_of_d(copies);
      return peak_memory([&] { join(t.scan({0, 2}), std::move(inner)); });
    };
    double small = peak(1), large = peak(20), larger = peak(60);
    Bench::print("join/peak memory, 20 M inner rows against 1 M", large, small, "MB");
    Bench::print("join/peak memory, 60 M inner rows against 20 M", larger, large, "MB");
  }
}
