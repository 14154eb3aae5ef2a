/*
 * Runs a Limit node over eight rows in three blocks and compares its output as text that keeps the
 * block borders, so an extra empty block shows up as well. A task between the node and its source
 * records the row limit that the node hands down. Sources that repeat, wait or fail after their
 * last block show whether the node reads on once its range is complete.
 */
#include "plan/limit.hpp"

#include <gtest/gtest.h>

#include "fixtures/failure.hpp"
#include "fixtures/rows.hpp"

using namespace engine;
using enum ColumnType;
using namespace std::chrono_literals;

namespace {

Task limit_of(std::optional<Expr> offset, std::optional<Expr> limit, Task input) {
  Limit node;
  node.offset = std::move(offset);
  node.limit = std::move(limit);
  return task_of(node, {INT4}, std::move(input));
}

Task digits(Then then = Then::Ends) {
  return source({INT4}, {int4_block({0, 1, 2}), int4_block({3, 4, 5}), int4_block({6, 7})}, then);
}

/// "[12][3]" for two blocks.
std::string blocks_text(Task plan) {
  std::string text;
  for (const DataBlock& block : run_task(std::move(plan))) {
    text += '[';
    for (int32_t number : numbers({block})) text += std::to_string(number);
    text += ']';
  }
  return text;
}

}  // namespace

// First: with the end of a query, others begin to wait, and any that wakes up would lend this one its thread.
TEST(Limit, EndsALongSearchForFurtherRows) {
  bool found_in_time = false;
  Task search = task([&](PlanExecuteContext& ctx) -> Async<void> {
    co_await sleep_for(5ms);  // goes on on a thread of the pool
    const auto end = std::chrono::steady_clock::now() + 5s;
    DataBlock first = int4_block({7});
    co_await send(ctx, std::move(first));
    // True while the loop below runs. If nobody stops the search within five seconds, the flag
    // turns false again and the test fails.
    found_in_time = true;
    while (std::chrono::steady_clock::now() < end) co_await give_way(ctx);
    found_in_time = false;
  });
  EXPECT_EQ(blocks_text(limit_of({}, literal(INT8, "1"), std::move(search))), "[7]");
  EXPECT_TRUE(found_in_time);
}

TEST(Limit, PassesTheRowsOfItsRangeAndTellsItsChildWhereThatEnds) {
  constexpr uint64_t no_end = UINT64_MAX;
  struct Case {
    std::optional<Expr> offset, limit;
    std::string blocks;
    // Offset plus limit, counted in rows of the child: offset 1 and limit 6 give 7. Without a
    // usable limit it is no_end.
    uint64_t hint;
  };
  // A block cut down to nothing still arrives as "[]": offset 4 and limit 0 end inside the second
  // block. With offset 3 the range ends at a block border, so nothing arrives. Fractions are cut
  // off (2.7 gives 2), and 1e30 counts as no limit.
  for (const Case& c : std::vector<Case>{
           {{}, {}, "[012][345][67]", no_end},
           {literal(INT8, "null"), literal(INT8, "null"), "[012][345][67]", no_end},
           {literal(INT2, "1"), literal(INT4, "6"), "[12][345][6]", 7},
           {literal(INT8, "4"), literal(INT8, "1"), "[4]", 5},
           {literal(INT8, "3"), literal(INT8, "3"), "[345]", 6},
           {literal(INT8, "8"), {}, "", no_end},
           {literal(INT8, "4"), literal(INT8, "0"), "[]", 4},
           {literal(INT8, "3"), literal(INT8, "0"), "", 3},
           {literal(FLOAT4, "0.5"), literal(FLOAT8, "2.7"), "[01]", 2},
           {{}, literal(FLOAT8, "nan"), "[]", 0},
           {{}, literal(FLOAT4, "1e30"), "[012][345][67]", no_end},
       }) {
    // Stays empty if the child is not started, which then differs from any expected number.
    std::optional<uint64_t> hint;
    Task input = task([&](PlanExecuteContext& ctx) {
      hint = ctx.row_limit;
      return pass_on(ctx);
    });
    input.add(digits());
    EXPECT_EQ(blocks_text(limit_of(c.offset, c.limit, std::move(input))), c.blocks);
    EXPECT_EQ(hint, c.hint) << c.blocks;
  }
}

TEST(Limit, ReadsNoFurtherThanItsRange) {
  // Eight is the number of rows in the source, so the range is complete with its third block. A
  // limit of nine has to read on and meets the failure.
  for (Then then : {Then::Repeats, Then::Waits, Then::Fails})
    EXPECT_EQ(blocks_text(limit_of({}, literal(INT8, "8"), digits(then))), "[012][345][67]");
  EXPECT_EQ(failure([] { run_task(limit_of({}, literal(INT8, "9"), digits(Then::Fails))); }), "source failed");
}

TEST(Limit, ComputesItsTargetListOnlyForRowsThatPass) {
  Limit node;
  node.offset = literal(INT8, "1");
  node.limit = literal(INT8, "3");
  // Row 0 would divide by zero, but the offset skips it. Rows 1, 2 and 3 give 6, 3 and 2.
  node.targetlist = {call("/(int4,int4)", {literal(INT4, "6"), var(1, INT4)}, INT4)};
  EXPECT_EQ(blocks_text(task_of(node, {INT4}, digits())), "[63][2]");
}

TEST(Limit, TakesOnlyNumbers) {
  std::string error = failure([] { run_task(limit_of({}, literal(DATE, "3"), digits())); });
  EXPECT_NE(error.find("invalid limit/offset value: DATE("), error.npos) << error;
}
