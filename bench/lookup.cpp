// Scans and nested loops over tables in memory, beside bare loops that do the same over plain arrays.

#include <numeric>
#include <thread>

#include "bench.hpp"
#include "fixtures/rows.hpp"
#include "plan/indexscan/indexscan.hpp"
#include "plan/nestloop/nestloop.hpp"
#include "plan/seqscan.hpp"
#include "scalar/param.hpp"
#include "testing/tables/memory_table.hpp"

using namespace engine;
using enum ColumnType;

namespace {

constexpr size_t block_rows = 4096;
using Numbers = std::vector<int64_t>;

/// A table of two columns: k holds each number below the row count once, v random ones below 100.
struct Table {
  Numbers k, v;

  Table(size_t rows, uint64_t seed) : k(rows) {
    std::mt19937_64 random(seed);
    std::iota(k.begin(), k.end(), 0);
    std::ranges::shuffle(k, random);
    for (size_t i = 0; i < rows; i++) v.push_back(random() % 100);
  }

  std::vector<DataBlock> blocks() const {
    std::vector<DataBlock> blocks;
    MutableColumn builders[] = {MutableColumn(INT8), MutableColumn(INT8)};
    for (size_t i = 0; i < k.size(); i++) {
      builders[0].push(k[i]);
      builders[1].push(v[i]);
      if (builders[0].len() == block_rows || i + 1 == k.size()) blocks.push_back(DataBlock::from_builders(builders));
    }
    return blocks;
  }

  /// Makes it the table that every scan reads.
  void serve() const {
    SharedTable table = std::make_shared<MemoryTable>(std::vector<TableColumn>{{"k", INT8}, {"v", INT8}}, blocks(),
                                                      TableIndexes{{"PRIMARY", {"k"}}});
    serve_tables([table](std::string, std::string) -> Async<SharedTable> { co_return table; });
  }
};

const ReadFields fields = {{"k", INT8}, {"v", INT8}};

int64_t sum(std::span<const int64_t> numbers) { return std::accumulate(numbers.begin(), numbers.end(), int64_t(0)); }

/// The sum of all that a plan puts out.
double checksum(Task task) {
  int64_t total = 0;
  run_task(std::move(task), {}, [&](DataBlock block) {
    for (const Column& column : block.columns) total += sum(column.typed_array<int64_t>());
  });
  return total;
}

/// Where a bare loop puts its rows. They are added up a block at a time, like ours.
struct BareOutput {
  int64_t a[block_rows], b[block_rows];
  int64_t total = 0;
  void add_up(size_t rows) { total += sum({a, rows}) + sum({b, rows}); }
};

// SELECT k, v FROM t WHERE v < 50

Task filtered_scan() {
  SeqScan scan;
  scan.parallelism = 8;
  scan.read_fields = fields;
  scan.quals = call("<(int8,int8)", {var(2, INT8), literal(INT8, "50")});
  return task_of(scan, {INT8, INT8});
}

double bare_scan(const Table& table) {
  BareOutput out;
  for (size_t first = 0; first < table.k.size(); first += block_rows) {
    size_t rows = 0;
    for (size_t i = first; i < std::min(first + block_rows, table.k.size()); i++) {
      out.a[rows] = table.k[i];
      out.b[rows] = table.v[i];
      rows += table.v[i] < 50;
    }
    out.add_up(rows);
  }
  return out.total;
}

// SELECT outer.v, inner.v FROM outer JOIN inner USING (k)

/// Without inner tasks, in normal mode.
Task lookup_join(const std::vector<DataBlock>& outer, uint64_t inner_tasks, JoinType type = JoinType::Inner) {
  Expr key = std::make_shared<Parameter>(false, 0, INT8);
  IndexScan scan;
  scan.index = {"", "", "PRIMARY", {"k"}};
  scan.scankeys.emplace().scankeys = {{{1}, {INT8}, BTStrategy::BTEqual, {key}}};
  scan.scankeys->comparators.push_back(std::make_unique<IntegerComparator>());
  scan.read_fields = fields;
  scan.quals = call("=(int8,int8)", {var(1, INT8), key});
  scan.targetlist = {var(2, INT8)};

  Nestloop loop;
  loop.jointype = type;
  loop.nest_params = {{0, var(1, INT8, VarKind::OuterVar)}};
  loop.target_list = {var(2, INT8, VarKind::OuterVar), var(1, INT8, VarKind::InnerVar)};
  loop.batch_mode = inner_tasks > 0;
  loop.parallelism = inner_tasks;
  return task_of(loop, {INT8, INT8}, source({INT8, INT8}, outer), task_of(std::move(scan), {INT8}));
}

/// The same index as ours: the keys in order, and their row numbers.
struct BareIndex {
  Numbers keys;
  std::vector<uint64_t> rows;

  explicit BareIndex(const Table& table) : rows(table.k.size()) {
    std::iota(rows.begin(), rows.end(), 0);
    std::ranges::sort(rows, {}, [&](uint64_t row) { return table.k[row]; });
    for (uint64_t row : rows) keys.push_back(table.k[row]);
  }
};

double bare_join(const Table& outer, const Table& inner, const BareIndex& index) {
  BareOutput out;
  size_t rows = 0;
  for (size_t i = 0; i < outer.k.size(); i++) {
    size_t at = std::ranges::lower_bound(index.keys, outer.k[i]) - index.keys.begin();
    for (; at < index.keys.size() && index.keys[at] == outer.k[i]; at++) {
      out.a[rows] = outer.v[i];
      out.b[rows] = inner.v[index.rows[at]];
      if (++rows == block_rows) out.add_up(std::exchange(rows, 0));
    }
  }
  out.add_up(rows);
  return out.total;
}

/// The same loop through our cursor: what no node can be faster than.
double cursor_join(const Table& outer) {
  auto cursor = block_on(INDEX_CURSOR_OPEN(nullptr, "", "", "PRIMARY", false, 0));
  cursor->set_read_fields(fields);
  MutableColumn builders[] = {MutableColumn(INT8), MutableColumn(INT8)};
  int64_t total = 0;
  auto add_up = [&] { total += sum(DataBlock::from_builders(builders).column(1).typed_array<int64_t>()); };
  for (size_t i = 0; i < outer.k.size(); i++) {
    const std::optional<Value> key[] = {Value{INT8, outer.k[i]}};
    cursor->reset_range();
    cursor->set_lower_bound(key, true);
    cursor->set_upper_bound(key, true);
    while (size_t rows = cursor->fetch(builders, block_rows)) total += rows * outer.v[i];
    if (builders[0].len() >= block_rows) add_up();
  }
  add_up();
  return total;
}

// A reader leaves while lookups go through a cursor that isn't in memory.

using Clock = std::chrono::steady_clock;
constexpr std::chrono::microseconds seek_time(200);
std::atomic<size_t> slow_seeks;

/// Takes its time over each seek, and finds nothing: no rows pile up that the node would have to send.
struct SlowCursor final : IndexCursor {
  size_t key_count() const override { return 1; }
  std::vector<std::string> key_columns() const override { return {"k"}; }
  void set_read_fields(const ReadFields&) override {}
  void set_lower_bound(Key, bool) override {}
  void set_upper_bound(Key, bool) override {}
  size_t fetch(std::span<MutableColumn>, size_t) override { return 0; }
  Async<void> scan(uint64_t, Sender<TaskOutput>) override { co_return; }
  void reset_range() override {
    slow_seeks++;
    for (auto end = Clock::now() + seek_time; Clock::now() < end;) continue;
  }
};

/// From the reader's leaving to the end of all the loop's tasks. The session isn't canceled, as after a LIMIT.
double milliseconds_to_end(JoinType type) {
  INDEX_CURSOR_OPEN = [](auto...) -> Async<std::unique_ptr<IndexCursor>> { co_return std::make_unique<SlowCursor>(); };
  TaskCommands loop = Task::launch(std::make_shared<Task>(lookup_join(Table(block_rows, 1).blocks(), 1, type)),
                                   std::make_shared<PlanConfig>(), SessionManger::get_instance().create_session());
  Channel<TaskOutput> output(1);
  slow_seeks = 0;
  block_on(Task::exec(loop, TaskArg(std::move(output.sender), {})));
  while (slow_seeks == 0) std::this_thread::yield();
  auto left = Clock::now();
  output.receiver = {};
  block_on(Task::async_stop(loop));
  return std::chrono::duration<double, std::milli>(Clock::now() - left).count();
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  for (auto [name, type] : {std::pair("cancel/inner lookups, 0.2 ms a seek", JoinType::Inner),
                            {"cancel/semi lookups, 0.2 ms a seek", JoinType::Semi}})
    if (bench.wants(name)) Bench::print(name, milliseconds_to_end(type), cancel_aim_ms, "ms");

  if (const char* name = "lookup/scan 10 M rows, half of them pass"; bench.wants(name)) {
    Table table(10'000'000, 1);
    table.serve();
    bench.compare_answers(
        name, [] { return checksum(filtered_scan()); }, [&] { return bare_scan(table); });
  }

  constexpr std::string_view one_task = "lookup/batched 1 M rows into 1 M, 1 inner task",
                             eight_tasks = "lookup/batched 1 M rows into 1 M, 8 inner tasks",
                             cursor = "lookup/batched, 1 inner task / the cursor alone",
                             normal = "lookup/normal 1000 rows into 1 M";
  if (!bench.wants_any({one_task, eight_tasks, cursor, normal})) return 0;
  Table inner(1'000'000, 2);
  inner.serve();
  BareIndex index(inner);
  Table outer(inner.k.size(), 3);
  std::vector<DataBlock> blocks = outer.blocks();
  auto ours = [&](uint64_t inner_tasks) {
    return [&, inner_tasks] { return checksum(lookup_join(blocks, inner_tasks)); };
  };
  auto bare = [&] { return bare_join(outer, inner, index); };
  bench.compare_answers(one_task, ours(1), bare);
  bench.compare_answers(eight_tasks, ours(8), bare);
  bench.compare_answers(cursor, ours(1), [&] { return cursor_join(outer); });

  outer.k.resize(1000);  // so that the milliseconds are microseconds per outer row
  blocks = outer.blocks();
  bench.compare_answers(normal, ours(0), bare);
}
