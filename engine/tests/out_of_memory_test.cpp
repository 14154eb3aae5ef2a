// Memory may run out at any place. A query then fails; what it has sent never passes for the whole answer.

#include <gtest/gtest.h>

#include "fixtures/aggregation_plans.hpp"
#include "fixtures/parallel_filter.hpp"
#include "plan/append.hpp"
#include "plan/motion.hpp"
#include "plan/remotescan.hpp"
#include "storage/connection.hpp"
#include "testing/comes_true.hpp"
#include "testing/remote_executor.hpp"
#include "testing/scarce_memory.hpp"

using namespace engine;
using namespace std::chrono_literals;
using std::chrono::steady_clock;
using enum ColumnType;

// The allocator's own wouldn't come by there. Inlined, they would look mismatched to the compiler.
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return fails() ? nullptr : std::malloc(size);
}
[[gnu::noinline]] void* operator new(size_t size) {
  void* memory = operator new(size, std::nothrow);
  if (!memory) throw std::bad_alloc();
  return memory;
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

static Task numbers_twice() { return source({INT4}, {int4_block({1, 2, 3}), int4_block({1, 2, 3})}); }

static Task scans() {
  Task append = task_of(Append(), {INT4});
  for (size_t i = 0; i <= most_scans_at_once; i++) append.add(numbers_twice());
  return append;
}

static Task groups() { return GroupBy{{var(1, INT4)}, {}}.plan(Shape::PartialAndFinal, numbers_twice()); }

/// An expression that takes its time. Those who evaluate it at once don't finish together.
struct Slow final : ScalarType<Slow> {
  std::shared_ptr<std::atomic<int>> at_work = std::make_shared<std::atomic<int>>();
  WIRE(Slow)

  ColumnType typ() const override { return BOOL; }
  std::optional<MatValue> eval(const ScalarExecState&) const override { return std::nullopt; }
  Column vectorized_eval(const ScalarExecState& state, const Bitmap&) const override {
    std::this_thread::sleep_for(++*at_work * 2ms);
    --*at_work;
    return repeated(BOOL, Value{BOOL, true}, state.tuples());
  }
};

/// How long there is no memory when a reader has left.
static std::chrono::milliseconds shortage(0);

/// Has a plan evaluate a slow expression, and leaves meanwhile. The plan's run must not end before its work does.
static Task left_at_work(Task (*plan)(Expr)) {
  auto slow = std::make_shared<Slow>();
  Task reader = task([at_work = slow->at_work](PlanExecuteContext& ctx) -> Async<void> {
    Channel<TaskOutput> output(1);
    TaskArg run(std::move(output.sender), ctx.params);
    run.held = {nullptr, [at_work](void*) { EXPECT_EQ(*at_work, 0); }};
    co_await Task::exec(ctx.children[0], std::move(run));
    for (bool answered = false; *at_work == 0 && !answered;) answered = co_await output.receiver.ready_within(1ms);
    if (shortage > 0ms) {
      output.receiver = {};
      for (auto end = steady_clock::now() + shortage; steady_clock::now() < end;) until_failure = 1;
      until_failure = INT64_MAX;
    }
  });
  reader.add(plan(slow));
  return reader;
}

static Task filter_jobs() {
  return left_at_work([](Expr slow) { return scan_of(counting_blocks(8), slow, 2); });
}

static Task workers() {
  return left_at_work([](Expr slow) {
    return GroupBy{{slow}, {}}.partial(source({INT4}, {int4_block({1}), int4_block({2})}, Then::Waits));
  });
}

static const StorageNode& node() {
  static const StorageNode node;
  return node;
}

static Task query(std::string sql, ColumnType type, std::string path = "") {
  RemoteScan scan;
  scan.database_url = node().url() + path;
  scan.query = sql;
  scan.result_type = {type};
  return task_of(scan, {type});
}

static Task calls() {
  static const RemoteExecutor executor(node());
  Motion motion;
  motion.target_url = executor.url();
  motion.task = std::make_shared<Task>(query("SELECT 1 UNION ALL SELECT 2", INT4));
  return task_of(motion, {INT4});
}

/// On the first connection to a node that seems to be new. Its settings are the answer.
static Task connects() {
  static int path = 0;
  return query("SELECT CONCAT_WS(' ', @@time_zone, @@character_set_client, @@autocommit, @@net_write_timeout)", BINARY,
               std::to_string(path++));
}

TEST(OutOfMemory, NoAllocationThatFailsMakesAShortAnswerOrAHang) {
  for (auto plan : {scans, groups, filter_jobs, workers, calls, connects}) {
    std::vector<std::string> expected = sorted_texts(rows_of(run_task(plan())));
    for (int64_t allocation = 1, left = 0; left <= 0; allocation++) {
      Task task = plan();
      std::optional<std::vector<DataBlock>> answer;
      until_failure = allocation;
      try {
        answer = run_task(std::move(task), {.aggregation_concurrency = 2});
      } catch (const std::exception&) {
      }
      left = until_failure.exchange(INT64_MAX);
      ASSERT_EQ(answer ? sorted_texts(rows_of(*answer)) : expected, expected) << "allocation " << allocation;
    }
  }
}

TEST(OutOfMemory, ARunWaitsForItsWorkHoweverLongMemoryIsShort) {
  shortage = 15ms;
  run_task(workers());
  shortage = 0ms;
}

TEST(OutOfMemory, ASessionThatCannotWaitUntilItIsIdleGivesItsConnectionsBack) {
  auto connection = [] { return sorted_texts(rows_of(run_task(query("SELECT CONNECTION_ID()", INT8)))); };
  auto first = connection();
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  connection();  // so it waits once more
  until_failure = 1;
  EXPECT_TRUE(comes_true([] { return until_failure < 1; }));
  until_failure = INT64_MAX;
  EXPECT_TRUE(comes_true([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    return connection() != first;
  }));
}
