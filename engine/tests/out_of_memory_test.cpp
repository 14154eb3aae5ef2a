// Memory may run out at any place. A query then fails; what it has sent never passes for the whole answer.

#include <gtest/gtest.h>

#include "fixtures/aggregation_plans.hpp"
#include "plan/append.hpp"
#include "plan/motion.hpp"
#include "plan/remotescan.hpp"
#include "storage/connection.hpp"
#include "testing/comes_true.hpp"
#include "testing/remote_executor.hpp"
#include "testing/scarce_memory.hpp"

using namespace engine;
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
  for (auto plan : {scans, groups, calls, connects}) {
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
