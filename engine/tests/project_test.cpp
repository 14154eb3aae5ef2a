/*
 * Runs Projection between small tasks that feed it and tasks that read it, and checks how the rows
 * are spread over blocks as well as the rows themselves. A feeding task can record what reaches
 * the input, such as the row limit, and a reading task can cancel the run at a chosen moment.
 * Block sizes with long texts, rescans and the evaluation of clauses have tests of their own.
 * Variables that the task lambdas capture by reference belong to the test and must outlive the
 * run.
 */
#include "plan/project.hpp"

#include <gtest/gtest.h>

#include "column/block_text.hpp"
#include "fixtures/rows.hpp"
#include "scalar/boolexpr.hpp"
#include "scalar/coalesce.hpp"

using namespace engine;
using namespace std::chrono_literals;
using enum ColumnType;

TEST(Projection, FiltersAndProjectsItsInput) {
  auto compare = [](Expr left, Expr right) { return call("<(int4,int4)", {left, right}, BOOL); };
  auto number = [](int32_t value) { return literal(INT4, std::to_string(value)); };
  Expr input = var(1, INT4);
  // Blocks are expected one for one: a block that loses its rows to the filter still arrives,
  // empty.
  struct Case {
    std::optional<Expr> quals;
    std::optional<ExprList> targetlist;
    std::vector<std::vector<int32_t>> expected;
  };
  const Case cases[] = {
      {{}, {}, {{1, 2, 3}, {4, 5, 6}}},
      {compare(number(2), input), {}, {{3}, {4, 5, 6}}},
      {compare(number(6), input), {}, {{}, {}}},
      {compare(input, literal(INT4, "null")), {}, {{}, {}}},
      {{}, ExprList{number(7), input}, {{7, 7, 7}, {7, 7, 7}}},
      {compare(number(1), input), ExprList{call("-(int4,int4)", {input, number(1)}, INT4)}, {{1, 2}, {3, 4, 5}}},
  };
  const DataBlock source[] = {int4_block({1, 2, 3}), int4_block({4, 5, 6})};
  for (const Case& c : cases) {
    std::optional<uint64_t> limit;
    auto projection = std::make_unique<Projection>();
    projection->quals = c.quals;
    projection->targetlist = c.targetlist;
    Task middle = task(std::move(projection));
    middle.add(task([&](PlanExecuteContext& ctx) -> Async<void> {
      limit = ctx.row_limit;
      for (const DataBlock& block : source) co_await send(ctx, block);
    }));
    Task root = task([](PlanExecuteContext& ctx) -> Async<void> {
      ctx.row_limit = 100;
      co_await pass_on(ctx);
    });
    root.add(std::move(middle));
    std::vector<std::vector<int32_t>> seen;
    for (const DataBlock& block : run_task(std::move(root))) seen.push_back(numbers({block}));
    EXPECT_EQ(seen, c.expected);
    // A filter may drop rows, so 100 rows of input may give fewer than 100 of output. The limit
    // may go down to the input only when there are no quals.
    EXPECT_EQ(limit.has_value(), !c.quals);
  }
}

TEST(Projection, ALongTextForManyRowsMakesShortBlocks) {
  const Types types{INT4, BINARY};
  const std::string text(600 << 10, 'x'), short_text = "short";  // 4096 long ones would take over 2 GiB
  Rows input;
  // One text in 16 is null, so the coalesce below mixes 256 long texts with short ones in the same
  // column.
  for (int i = 0; i < 4096; i++)
    input.push_back({cell(INT4, std::to_string(i)), i % 16 > 0 ? cell(BINARY, short_text) : Cell()});
  Expr literal_text = literal(BINARY, text);
  for (Expr target : {literal_text, Expr(std::make_shared<ScalarCoalesce>(ExprList{var(2, BINARY), literal_text}))}) {
    Projection node;
    node.targetlist = {var(1, INT4), target};
    int rows = 0;
    run_task(task_of(node, types, source(types, blocks_of(types, input))), {}, [&](DataBlock block) {
      EXPECT_LE(text_bytes(block, 0, block.num_rows()), full_block_text);
      auto numbers = block.column(0).typed_array<int32_t>();
      auto texts = block.column(1).typed_array<std::string_view>();
      // rows runs on from block to block, so the comparison shows that no row is lost, repeated or
      // out of order.
      for (size_t i = 0; i < numbers.size(); i++, rows++) {
        EXPECT_EQ(numbers[i], rows);
        const std::string_view expected = target == literal_text || rows % 16 == 0 ? text : short_text;
        EXPECT_EQ(texts[i].size(), expected.size());
        EXPECT_EQ(texts[i].back(), expected.back());  // a sanitizer takes seconds to compare them all
      }
    });
    EXPECT_EQ(rows, 4096);
  }
}

TEST(Projection, DropsWhatArrivesAfterTheCancel) {
  const DataBlock block = int4_block({1});
  int received = 0;
  Task projection = task(std::make_unique<Projection>());
  projection.add(task([&](PlanExecuteContext& ctx) -> Async<void> {
    co_await send(ctx, block);
    while (!ctx.session->canceled()) co_await sleep_for(1ms);
    // Sent after the cancel: if the projection passed this block on, the reader would count 2.
    co_await send(ctx, block);
  }));
  Task root = task([&](PlanExecuteContext& ctx) -> Async<void> {
    Input input = co_await start_child(ctx);
    while (auto item = co_await input.next()) {
      EXPECT_EQ(block_of(std::move(*item)).block.num_rows(), 1u);
      received++;
      co_await sleep_for(10ms);  // the projection waits for the next block by now
      ctx.session->cancel();
    }
  });
  root.add(std::move(projection));
  run_task(std::move(root));
  EXPECT_EQ(received, 1);
}

TEST(Projection, ARescanDoesNotWaitForASilentSource) {
  EngineRT& runtime = EngineRT::get_instance();
  Task silent = source({INT4}, {int4_block({1})}, Then::Waits);
  // The source sends one block and then stays silent, so both projections have an input that
  // doesn't end when the rescan comes.
  uint64_t id = spawn_task(task_of(Projection(), {}, task_of(Projection(), {}, std::move(silent))));
  for (int run = 0; run < 3; run++) {
    // The block must come anew in each run. A task_exec that waited for the source to finish would
    // hang here.
    EXPECT_TRUE(runtime.task_next(id, 0));
    runtime.task_exec(id);
  }
  runtime.task_end(id);
}

TEST(Projection, AsksALaterClauseOnlyForRowsThatPassed) {
  Types types{INT4, INT4, INT4};
  Expr quotient = call("/(int4,int4)", {var(2, INT4), var(3, INT4)}, INT4);
  Projection node;
  node.quals = std::make_shared<ScalarBool>(ExprList{call(">(int4,int4)", {var(1, INT4), literal(INT4, "0")}),
                                                     call(">(int4,int4)", {quotient, literal(INT4, "1")})},
                                            BoolType::AND);
  // The two rows with divisor 0 fail the first clause, so they must not reach the division. Of the
  // others, 10 / 2 = 5 passes, 1 / 1 = 1 isn't above 1, and a null quotient drops its row.
  Task rows = source(types, blocks_of(types, rows_from(types, {"1|10|2", "null|10|0", "0|10|0", "1|1|1", "1|null|1"})));
  EXPECT_EQ(row_texts(rows_of(run_task(task_of(node, types, std::move(rows))))), Texts{"1|10|2"});
}
