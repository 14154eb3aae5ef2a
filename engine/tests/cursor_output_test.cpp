// A scan whose filter runs in jobs looks like one that filters by itself.

#include <gtest/gtest.h>

#include "fixtures/failure.hpp"
#include "fixtures/parallel_filter.hpp"

using namespace engine;
using enum ColumnType;

namespace {

/// 1000 / n < 500 drops 1 and 2, and fails on 0.
const Expr quals =
    call("<(int4,int4)", {call("/(int4,int4)", {literal(INT4, "1000"), var(1, INT4)}, INT4), literal(INT4, "500")});

TEST(ParallelFilter, KeepsTheOrderOfRowsAndFailures) {
  // The value never lies one past the last block, so a case that uses it replaces no block, and
  // the range of expected numbers runs on to 99.
  constexpr int32_t count = 99, never = count + 1;
  const struct {
    int32_t zero_at, cursor_fails_at;
    std::string ending;
  } cases[] = {{never, never, "none"},
               {43, never, "attempt to divide by zero"},
               {43, 46, "attempt to divide by zero"},
               {46, 43, "disk gone"}};
  for (const auto& [zero_at, cursor_fails_at, ending] : cases)
    for (uint64_t parallelism : {1, 2, 8}) {
      std::vector<TaskOutput> items = counting_blocks(count);
      // Block n - 1 holds the number n, so the 0 takes the place of the number zero_at.
      if (zero_at != never) items[zero_at - 1] = DATABLOCK(0, int4_block({0}));
      if (cursor_fails_at != never) items[cursor_fails_at - 1] = ERR(Error::internal("disk gone"));
      std::vector<DataBlock> sent;
      std::string failed = failure(
          [&] { run_task(scan_of(items, quals, parallelism), {}, [&](DataBlock block) { sent.push_back(block); }); });

      std::vector<int32_t> expected;
      // Rows end at the earlier of the two failures. With a zero at 43 and a lost disk at 46, 3 to
      // 42 arrive and then the division fails. With the two swapped the disk error must win, even
      // if a job has already met the zero.
      for (int32_t n = 3; n < std::min(zero_at, cursor_fails_at); n++) expected.push_back(n);
      EXPECT_EQ(numbers(sent), expected);
      // One block for each number: the emptied blocks of 1 and 2 are not sent.
      EXPECT_EQ(sent.size(), expected.size());
      EXPECT_NE(failed.find(ending), failed.npos) << failed;
    }
}

TEST(ParallelFilter, HoldsNothingBackAndEndsWithItsReader) {
  EngineRT& runtime = EngineRT::get_instance();
  // The first pair reads every number there is. The second stops after one row and ends the task
  // with nearly a thousand blocks unread.
  for (auto [count, read_up_to] : {std::pair(7, 7), std::pair(999, 3)}) {
    uint64_t id = spawn_task(scan_of(counting_blocks(count), quals, 8, Then::Waits));
    for (int32_t n = 3; n <= read_up_to; n++)
      EXPECT_EQ(numbers({block_of(*runtime.task_next(id, 0)).block}), std::vector{n});
    runtime.task_end(id);
  }
}

}  // namespace
