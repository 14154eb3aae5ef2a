// The aggregation nodes, the shuffle and the set of distinct rows.

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <map>
#include <set>

#include "column/block_text.hpp"
#include "column/murmur_hash.hpp"
#include "fixtures/aggregation_plans.hpp"
#include "fixtures/failure.hpp"
#include "plan/aggregate/hash_deduplication.hpp"
#include "plan/hashshuffle.hpp"
#include "scalar/param.hpp"
#include "typ/decimal.hpp"

using namespace engine;
using enum ColumnType;

namespace {

constexpr Shape shapes[] = {Shape::Simple, Shape::PartialAndFinal, Shape::Partitioned};
const std::string ignoring_case = "utf8mb4_general_ci";

// Two rows to a block by default, so that even a tiny table arrives in several.
Task table(const Types& types, const Texts& rows, size_t block_size = 2, Then then = Then::Ends) {
  return source(types, blocks_of(types, rows_from(types, rows), block_size), then);
}

// Sorted as texts, since the order of the groups depends on the shape and the workers.
Texts answer(Task plan, PlanConfig config = {}) { return sorted_texts(rows_of(run_task(std::move(plan), config))); }

Texts numbers_below(size_t end) {
  Texts numbers;
  for (size_t i = 0; i < end; i++) numbers.push_back(std::to_string(i));
  return numbers;
}

std::vector<size_t> sizes_of(const std::vector<DataBlock>& blocks) {
  std::vector<size_t> sizes;
  for (const DataBlock& block : blocks) sizes.push_back(block.num_rows());
  return sizes;
}

/// Everything that a plan sends, with the numbers of the blocks.
std::vector<DATABLOCK> items_of(Task plan, PlanConfig config) {
  std::vector<DATABLOCK> items;
  Task reader = task([&](PlanExecuteContext& ctx) -> Async<void> {
    Input input = co_await start_child(ctx);
    while (auto item = co_await next_output(ctx, input)) items.push_back(block_of(std::move(*item)));
  });
  reader.add(std::move(plan));
  run_task(std::move(reader), config);
  return items;
}

// ---- against plain maps ----

/// What an aggregate makes of the rows of one group. The tests' numbers are quarters, which doubles add exactly.
std::string plain_result(const ScalarAggref& call, const Rows& rows) {
  if (call.children_.empty()) return std::to_string(rows.size());
  // A plan numbers columns from 1, a row from 0. The cast throws if the argument isn't a plain
  // column.
  size_t column = dynamic_cast<const Variable&>(*call.children_[0]).attrno - 1;
  Texts values;
  for (const Row& row : rows)
    if (row[column]) values.push_back(cell_text(row[column]));
  if (std::set<std::string> different(values.begin(), values.end()); call.distinct)
    values.assign(different.begin(), different.end());
  // Must precede the check for no values: a count of nothing is 0, a sum or average of nothing is
  // null.
  if (call.signature.starts_with("count")) return std::to_string(values.size());
  if (values.empty()) return "null";

  // The divisor counts the values left after nulls and duplicates: the average of 1, null and 2 is
  // 3 / 2 = 1.5.
  double sum = 0, divisor = call.signature.starts_with("avg") ? values.size() : 1;
  for (const std::string& value : values) sum += std::stod(value);
  Scope scope;
  Decimal exact = Decimal::from_f64(sum, scope);
  if (call.typ_ == DECIMAL) return Decimal::div(exact, Decimal::from_f64(divisor, scope), scope).to_char_vec();
  // Apart from FLOAT8 only sums get here, whose divisor is 1.
  return call.typ_ == FLOAT8 ? cell_text(MatValue{FLOAT8, sum / divisor})
                             : cell_text(cell(call.typ_, exact.to_char_vec()));
}

/// The keys are the first columns of the rows.
Texts plain_answer(const GroupBy& query, const Rows& rows) {
  std::map<std::string, Rows> groups;
  // Without keys there is one group even if there are no rows.
  if (query.keys.empty()) groups[""];
  for (const Row& row : rows) groups[row_text(Row(row.begin(), row.begin() + query.keys.size()))].push_back(row);
  Texts texts;
  for (const auto& [key, members] : groups) {
    // Each part brings its bar and the first is cut off: "|a|3" becomes "a|3". A query needs a key
    // or a call, for substr(1) throws on an empty text.
    std::string text = query.keys.empty() ? "" : "|" + key;
    for (const ScalarAggref& call : query.calls) text += "|" + plain_result(call, members);
    texts.push_back(text.substr(1));
  }
  std::ranges::sort(texts);
  return texts;
}

// 156 is 3 * 4 * 13, so each combination of the share of DISTINCT calls, the number of keys and
// the first key's type comes up exactly once.
TEST(Aggregation, EveryShapeAgreesWithAMap) {
  const struct {
    std::string name;
    ColumnType type, sum, avg;
  } numbers[] = {{"int2", INT2, INT8, DECIMAL},      {"int4", INT4, INT8, DECIMAL},
                 {"int8", INT8, DECIMAL, DECIMAL},   {"float4", FLOAT4, FLOAT4, FLOAT8},
                 {"float8", FLOAT8, FLOAT8, FLOAT8}, {"numeric", DECIMAL, DECIMAL, DECIMAL}};
  // The fixed seed makes a failing round come back in the next run.
  std::mt19937_64 random(1);
  for (size_t round = 0; round < 156; round++) {
    // Every fifth guess is far above the at most 399 rows; the others are below 20 and often too
    // low, so that tables have to grow.
    GroupBy query{.keys = {}, .calls = {}, .expected_groups = round % 5 == 0 ? 100'000 : random() % 20};
    Types types;
    for (size_t key = 0; key < round % 4; key++) {
      types.push_back(ColumnType(key == 0 ? round % 13 : random() % 13));
      query.keys.push_back(var(types.size(), types.back()));
    }
    // None, about a quarter or all of the calls are DISTINCT; count() stays out of the last case,
    // as it is never DISTINCT here.
    uint64_t distinct_in_four = round % 3 == 0 ? 0 : round % 3 == 1 ? 1 : 4;
    if (distinct_in_four < 4) query.calls.push_back(aggregate("count()", INT8));
    for (const auto& number : numbers) {
      types.push_back(number.type);
      for (auto [name, result] : {std::pair("count(", INT8), {"sum(", number.sum}, {"avg(", number.avg}})
        query.calls.push_back(aggregate(name + number.name + ")", result, var(types.size(), number.type),
                                        random() % 4 < distinct_in_four));
    }
    Rows rows = random_rows(random, types, round % 7 == 6 ? 0 : random() % 400, 1 + random() % 60);
    Texts expected = plain_answer(query, rows);
    for (Shape shape : shapes) {
      if (shape == Shape::Partitioned && query.keys.empty()) continue;
      PlanConfig config{.aggregation_concurrency = 1 + random() % 8, .channel_size = 1 + random() % 3};
      Task plan = query.plan(shape, source(types, blocks_of(types, rows, 1 + random() % 100)));
      ASSERT_EQ(answer(std::move(plan), config), expected) << "round " << round << ", shape " << int(shape);
    }
  }
}

TEST(Aggregation, ManyGroups) {
  std::mt19937_64 random(2);
  for (ColumnType key : {INT8, BINARY}) {
    Types types{key, INT4};
    // At most 399 rows, as above, can't fill a block of 4096 groups; 60,000 can.
    Rows rows = random_rows(random, types, 60'000, 50'000);
    GroupBy query{{var(1, key)},
                  {aggregate("sum(int4)", INT8, var(2, INT4)), aggregate("count(int4)", INT8, var(2, INT4), true)}};
    Texts expected = plain_answer(query, rows);
    for (Shape shape : shapes)
      EXPECT_TRUE(answer(query.plan(shape, source(types, blocks_of(types, rows))), {.aggregation_concurrency = 3}) ==
                  expected);
  }
}

// ---- what else shows ----

TEST(Aggregation, GroupsByCollationAndFloatsByTheirBits) {
  auto counts = [](ColumnType type, std::optional<std::string> collation, Shape shape, const Texts& keys) {
    GroupBy query{{var(1, type)}, {aggregate("count()", INT8)}, 0, collation};
    Texts sizes;
    for (const Row& row : rows_of(run_task(query.plan(shape, table({type}, keys))))) sizes.push_back(cell_text(row[1]));
    std::ranges::sort(sizes);
    return sizes;
  };
  Texts texts{"abc", "ABC", "Abc ", "abC", "aBc", "", "null", " "};
  for (Shape shape : shapes) {
    // Case and trailing spaces don't count: the five spellings of abc are one group, the empty
    // text and the blank another, null the third.
    EXPECT_EQ(counts(BINARY, ignoring_case, shape, texts), (Texts{"1", "2", "5"}));
    EXPECT_EQ(counts(BINARY, "one of the host's", shape, texts), Texts(8, "1"));
    // NaNs share a group, while 0 and -0 are kept apart.
    EXPECT_EQ(counts(FLOAT8, {}, shape, {"0", "-0", "nan", "nan"}), (Texts{"1", "1", "2"}));
  }
}

// A Deduplication keeps every row with a NaN, as KeepsEachRowWhereItFirstOccurs shows, so counting
// its rows would give 4 here instead of 2.
TEST(Aggregation, TheGroupOfNaNCountsEachDistinctValueOnce) {
  GroupBy query{{var(1, FLOAT8)}, {aggregate("count(int4)", INT8, var(2, INT4), true)}};
  for (Shape shape : shapes)
    EXPECT_EQ(answer(query.plan(shape, table({FLOAT8, INT4}, {"nan|1", "nan|1", "nan|2", "nan|1"}))), Texts{"nan|2"});
}

// The expected orders hold only while the table hashes an int4 key in the same way: its four bytes
// in memory, with the seed 137.
uint64_t key_hash(int32_t key) { return murmur_hash({reinterpret_cast<char*>(&key), sizeof key}, 137); }

// Plays a table with linear probing: each key in turn takes its own slot or the next free one,
// wrapping around at the end. If two keys want slot 7 of 8, the second gets a free slot 0 and is
// listed first. The keys must be different numbers, since stoi throws on "null", and no more than
// there are slots, or the search never ends.
Texts in_slot_order(const Texts& keys, size_t slots) {
  Texts taken(slots);
  for (const std::string& key : keys) {
    size_t slot = key_hash(std::stoi(key)) % slots;
    while (!taken[slot].empty()) slot = (slot + 1) % slots;
    taken[slot] = key;
  }
  std::erase(taken, "");
  return taken;
}

/// Keys that all want one of the last slots.
Texts crowd(size_t count, size_t slots, size_t last_slots) {
  Texts keys;
  for (int32_t key = 0; keys.size() < count; key++)
    if (key_hash(key) % slots >= slots - last_slots) keys.push_back(std::to_string(key));
  return keys;
}

TEST(Aggregation, GroupsComeInTheOrderOfTheirSlots) {
  // Five rows make 8 slots grow to 16, but four don't.
  for (auto [keys, slots] :
       {std::pair(Texts{"null", "10", "20", "30", "40"}, 16), {Texts{"null", "10", "20", "30"}, 8}}) {
    // Null has no slot; its group comes after all the others.
    Texts expected = in_slot_order(Texts(keys.begin() + 1, keys.end()), slots);
    expected.push_back("null");
    GroupBy query{{var(1, INT4)}, {}, 4};
    // One block holds all rows, so they are weighed against the table together, null included.
    EXPECT_EQ(row_texts(rows_of(run_task(query.plan(Shape::Simple, table({INT4}, keys, 5))))), expected);
  }
}

TEST(Aggregation, ManyGroupsLeaveInSeveralBlocksInThatOrder) {
  // A guess of 20000 makes 32768 slots, which the 8193 rows don't make grow.
  Texts keys = numbers_below(8192), expected = in_slot_order(keys, 32768);
  keys.insert(keys.begin(), "null");
  expected.push_back("null");
  GroupBy query{{var(1, INT4)}, {}, 20000};
  auto blocks = run_task(query.plan(Shape::Simple, table({INT4}, keys, 1000)));
  EXPECT_EQ(sizes_of(blocks), (std::vector<size_t>{4096, 4096, 1}));
  EXPECT_TRUE(row_texts(rows_of(blocks)) == expected);

  // HAVING leaves nothing of the first block.
  AggState state = query.state(AggSplitKind::Simple);
  // Row 5000 lies in the second block. The first one and the one with null are left empty and must
  // not be sent.
  state.having = call("=(int4,int4)", {state.targetlist->front(), literal(INT4, expected[5000])});
  blocks = run_task(task_of(SimpleHashAggregation(std::move(state)), {INT4}, table({INT4}, keys, 1000)));
  EXPECT_EQ(blocks.size(), 1u);
  EXPECT_EQ(row_texts(rows_of(blocks)), Texts{expected[5000]});
}

TEST(Aggregation, LongGroupsLeaveInSmallBlocks) {
  Types types{INT4, BINARY};
  // The first is too long for any block.
  const Texts texts{std::string(full_block_text + 1, 'a'), "b", std::string(1000, 'c'), "d"};
  Rows rows;
  for (int32_t i = 0; i < 4; i++) rows.push_back({MatValue{INT4, i}, cell(BINARY, texts[i])});
  auto blocks = blocks_of(types, rows);
  GroupBy long_keys{{var(1, INT4), var(2, BINARY)}, {}};
  GroupBy long_values{{var(1, INT4)}, {aggregate("any(binary)", BINARY, var(2, BINARY))}};
  GroupBy long_distinct{{var(1, INT4)}, {aggregate("any(binary)", BINARY, var(2, BINARY), true)}};
  Task plans[] = {long_keys.plan(Shape::Simple, source(types, blocks)), long_values.partial(source(types, blocks)),
                  long_distinct.plan(Shape::Simple, source(types, blocks))};
  for (Task& plan : plans) {
    size_t groups = 0;
    run_task(std::move(plan), {}, [&](DataBlock block) {
      EXPECT_TRUE(block.num_rows() == 1 || text_bytes(block, 0, block.num_rows()) <= full_block_text);
      // In all three plans the first column numbers the text in the second, so rows can be checked
      // in whatever order they come.
      for (size_t i = 0; i < block.num_rows(); i++, groups++)
        EXPECT_TRUE(block.column(1).typed_array<std::string_view>()[i] ==
                    texts[block.column(0).typed_array<int32_t>()[i]]);
    });
    EXPECT_EQ(groups, texts.size());
  }
}

TEST(Aggregation, ACrowdedTableKeepsThatOrder) {
  // As from partial aggregations: all keys want one of a few slots. These are the last, so the crowd wraps around.
  constexpr size_t slots = 65536;
  // 3000 keys want the 400 slots from 65136 on, so 2600 of them end up at the front.
  Texts keys = crowd(3000, slots, 400);

  // Each key comes again: in a block that the table has room for, or in one that makes it grow.
  for (bool grows : {false, true}) {
    // To make the table grow, the keys come 22 times in one block: 66,000 rows for 65536 slots.
    Rows rows = rows_from({INT4}, keys), again;
    while (again.size() < (grows ? slots : 1)) again.insert(again.end(), rows.begin(), rows.end());
    Task input = source({INT4}, {blocks_of({INT4}, rows)[0], blocks_of({INT4}, again, again.size())[0]});
    Texts expected = in_slot_order(keys, slots);
    // Growth moves the groups in the order of their old slots, not of the rows, so the second pass
    // starts from the result of the first.
    if (grows) expected = in_slot_order(expected, 2 * slots);
    GroupBy query{{var(1, INT4)}, {}, slots - 1};
    EXPECT_TRUE(row_texts(rows_of(run_task(query.plan(Shape::Simple, std::move(input))))) == expected) << grows;
  }
}

TEST(Aggregation, AWildGuessAtTheGroupsTakesLittleMemory) {
  // Linux counts ru_maxrss in KiB. A peak never falls, so a difference shows only what went beyond
  // the highest use before.
  auto peak_mib = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
  };
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers take memory for what is never touched";
#endif
  long before = peak_mib();
  for (uint64_t guess : {uint64_t(100'000'000), UINT64_MAX}) {  // a GiB of slots, and more than there is
    GroupBy query{{var(1, INT4)}, {}, guess};
    EXPECT_EQ(answer(query.plan(Shape::Simple, table({INT4}, numbers_below(2000), 4096))).size(), 2000u);
  }
  EXPECT_LT(peak_mib() - before, 100);
}

TEST(Aggregation, APartialWorkerSendsBlocksOf4096GroupsAndThenDistinctRows) {
  // A single worker, so the blocks are those of one table in the order of sending.
  auto sent = [](const GroupBy& query, size_t rows) {
    Texts sizes;
    for (const DATABLOCK& item :
         items_of(query.partial(table({INT4}, numbers_below(rows), 4096)), {.aggregation_concurrency = 1}))
      sizes.push_back(std::to_string(item.number) + ": " + std::to_string(item.block.num_rows()));
    return sizes;
  };
  Expr x = var(1, INT4);
  GroupBy grouped{{x}, {}}, plain{{}, {aggregate("count()", INT8)}};
  EXPECT_EQ(sent(grouped, 4096), (Texts{"0: 4096", "0: 0"}));  // these fill every slot of the table
  // The first 4096 groups leave as a block; the rest, one here and none above, follow at the end.
  EXPECT_EQ(sent(grouped, 4097), (Texts{"0: 4096", "0: 1"}));
  // Without rows a partial worker sends nothing; the one row that a query without keys owes comes
  // from the final aggregation.
  EXPECT_EQ(sent(plain, 0), Texts());
  EXPECT_TRUE(run_task(plain.partial(source({INT4}, {int4_block({})}))).empty());
  GroupBy distinct{{},
                   {aggregate("sum(int4)", INT8, x, true), plain.calls[0], aggregate("count(int4)", INT8, x, true)}};
  // Block 0 is the group. Distinct rows go by the number of their call's result column, 1 for the
  // sum and 3 for the count; count() in between has none.
  EXPECT_EQ(sent(distinct, 3), (Texts{"0: 1", "1: 3", "3: 3"}));
}

TEST(Aggregation, AFinalGroupWithoutDistinctRowsCountsNone) {
  // Two groups fill the table of the DISTINCT aggregate, and the third isn't in it.
  GroupBy query{{var(1, INT4)}, {aggregate("count(int4)", INT8, var(1, INT4), true)}};
  Task peer = task([](PlanExecuteContext& ctx) -> Async<void> {
    DataBlock groups =
        blocks_of({INT4, BINARY}, rows_from({INT4, BINARY}, {"1|null", "2|null", "3|null", "null|null"}))[0];
    // The value stands before the key of its group: 7 occurs in group 1 and in group 2.
    DataBlock distinct = blocks_of({INT4, INT4}, rows_from({INT4, INT4}, {"7|1", "7|2"}))[0];
    co_await send(ctx, groups);
    // Result column 1 is the key, so the aggregate's rows have the number 2.
    co_await send(ctx, distinct, 2);
  });
  EXPECT_EQ(
      answer(task_of(FinalHashAggregation(query.state(AggSplitKind::Final)), query.result_types(), std::move(peer))),
      (Texts{"1|1", "2|1", "3|0", "null|0"}));
}

TEST(Aggregation, ExpressionsAroundAndInsideAggregates) {
  // SELECT count(DISTINCT x * $1) + 1 GROUP BY k * $1 HAVING sum(x * $1) > 10
  Expr factor = std::make_shared<Parameter>(false, 0, INT4);
  Expr product = call("*(int4,int4)", {var(2, INT4), factor}, INT4);
  GroupBy query{{call("*(int4,int4)", {var(1, INT4), factor}, INT4)},
                {aggregate("count(int4)", INT8, product, true), aggregate("sum(int4)", INT8, product)}};
  auto run = [&]<class Plan>(const char* least_sum) {
    AggState state = query.state(AggSplitKind::Simple);
    // The targetlist starts with the one key, so results[1] is the count and results[2] the sum.
    ExprList results = *state.targetlist;
    state.targetlist = {call("+(int8,int8)", {results[1], literal(INT8, "1")}, INT8)};
    state.having = call(">(int8,int8)", {results[2], literal(INT8, least_sum)});
    Task with_parameter = task([](PlanExecuteContext& ctx) -> Async<void> {
      TaskParams params{{Constant(Value{INT4, 3}, INT4)}, nullptr};
      co_await Task::exec(ctx.children[0], TaskArg(ctx.output, params));
    });
    // With $1 = 3, group 3 has the products 6, 6 and 3: two distinct ones, so the result is 3, and
    // the sum is 15. Group 6 has the sum 9 and group 9 null, so HAVING drops both.
    with_parameter.add(
        task_of(Plan(std::move(state)), {INT8}, table({INT4, INT4}, {"1|2", "1|2", "1|1", "2|3", "3|null"})));
    return run_task(std::move(with_parameter));
  };
  EXPECT_EQ(row_texts(rows_of(run.operator()<SimpleHashAggregation>("10"))), Texts{"3"});
  EXPECT_EQ(row_texts(rows_of(run.operator()<PartitionedHashAggregation>("10"))), Texts{"3"});
  EXPECT_TRUE(run.operator()<SimpleHashAggregation>("15").empty());
}

TEST(Aggregation, AFailureComesBeforeAnyIncompleteGroup) {
  Expr x = var(1, INT4), quotient = call("/(int4,int4)", {literal(INT4, "1"), x}, INT4);
  struct {
    GroupBy query;
    Then then;
    std::string error;
  } cases[] = {
      {{{x}, {}}, Then::Fails, "source failed"},
      {{{x}, {aggregate("sum(int4)", INT8, quotient)}}, Then::Repeats, "attempt to divide by zero"},
      {{{x, quotient}, {}}, Then::Ends, "attempt to divide by zero"},
  };
  Texts rows = numbers_below(9000);
  // Puts the 0 into the fifteenth block, so that 1 / 0 comes up only after thousands of rows.
  std::swap(rows[0], rows[7000]);
  for (const auto& test : cases)
    for (Shape shape : shapes) {
      size_t blocks = 0;
      Task plan = test.query.plan(shape, table({INT4}, rows, 500, test.then));
      std::string error = failure([&] {
        run_task(std::move(plan), {.aggregation_concurrency = 3, .channel_size = 1}, [&](DataBlock) { blocks++; });
      });
      EXPECT_NE(error.find(test.error), error.npos) << error;
      // No group is complete before the whole input has been read, so a failing run must let no
      // block out.
      EXPECT_EQ(blocks, 0u);
    }
}

TEST(Aggregation, EndsWhenItsReaderHasGone) {
  GroupBy query{{var(1, INT4)}, {aggregate("count()", INT8)}};
  for (Then then : {Then::Repeats, Then::Waits})
    for (Shape shape : shapes) {
      // Drops its input after 10 ms without reading it. The sources don't end by themselves, so
      // the test hangs if the plan doesn't stop.
      Task impatient = task([](PlanExecuteContext& ctx) -> Async<void> {
        Input input = co_await start_child(ctx);
        co_await sleep_for(std::chrono::milliseconds(10));
      });
      impatient.add(query.plan(shape, table({INT4}, numbers_below(3000), 1000, then)));
      EXPECT_TRUE(run_task(std::move(impatient)).empty());
    }
}

TEST(Aggregation, NodesTravel) {
  using Plan = std::unique_ptr<PlanNode>;
  for (std::string tag : {"HashAggWorker", "PartialHashAggregation", "FinalHashAggregation", "SimpleHashAggregation",
                          "PartitionedHashAggregation"}) {
    std::string text = R"({"type":")" + tag + R"(","state":{"group_columns":[],"collations":[null,"c"],"aggs":null,)" +
                       R"("targetlist":null,"having":null,"aggkind":"Final","numGroups":3}})";
    // Byte for byte, so the names and the order of the fields are part of the format.
    EXPECT_EQ(wire::write(wire::read<Plan>(text)), text);
  }

  GroupBy query{{var(1, BINARY)}, {aggregate("avg(int4)", DECIMAL, var(2, INT4))}, 0, ignoring_case};
  Task plan = query.plan(Shape::Partitioned, table({BINARY, INT4}, {"a|1", "A|2"}));
  // Only the topmost node makes the trip. Its collation must survive, or a and A would be two
  // groups instead of one with the average 1.5.
  plan.plan = wire::read<Plan>(wire::write(plan.plan));
  EXPECT_EQ(answer(std::move(plan)), Texts{"a|1.5"});

  EXPECT_TRUE(failure([] {
                wire::write(Plan(new HashShuffle({}, {}, {}, {})));
              }).ends_with("cannot be serialized/deserialized"));
  EXPECT_TRUE(failure([] {
                run_task(task_of(SimpleHashAggregation(AggState()), {}, table({INT4}, {})));
              }).starts_with("The targetlist of aggregation node is missing, node: HashAggWorker { state: AggState {"));
}

// ---- the shuffle ----

/// The blocks that reach each output. The keys are the first two columns; the last column isn't passed on.
std::vector<std::vector<DataBlock>> shuffle(const Rows& rows, size_t block_size, size_t count) {
  std::vector<Input> receivers;
  std::vector<Sender<TaskOutput>> senders;
  for (size_t i = 0; i < count; i++) {
    // Nobody reads until the feeder has finished, so an output that gets more than 100 blocks
    // would wait forever.
    Channel<TaskOutput> channel(100);
    receivers.push_back(std::move(channel.receiver));
    senders.push_back(std::move(channel.sender));
  }
  Task feeder = task([&](PlanExecuteContext& ctx) -> Async<void> {
    // The node takes the senders and goes with this coroutine. That closes the channels, so the
    // reading loops below can end.
    HashShuffle node({var(1, BINARY), var(2, INT4)}, {{}, {}}, std::make_shared<Types>(Types{BINARY, INT4}),
                     std::make_shared<std::vector<Sender<TaskOutput>>>(std::move(senders)));
    ctx.input = co_await start_child(ctx);
    co_await node.execute(ctx);
  });
  Types types{BINARY, INT4, BOOL};
  feeder.add(source(types, blocks_of(types, rows, block_size)));
  run_task(std::move(feeder));

  std::vector<std::vector<DataBlock>> outputs(count);
  for (size_t i = 0; i < count; i++)
    while (auto item = block_on(receivers[i].next())) outputs[i].push_back(block_of(std::move(*item)).block);
  return outputs;
}

TEST(HashShuffle, RoutesByTheChainedHashAndKeepsTheOrder) {
  std::mt19937_64 random(3);
  Rows rows = random_rows(random, {BINARY, INT4, BOOL}, 500, 40);
  for (size_t count : {3, 8}) {
    std::vector<Rows> expected(count);
    for (const Row& row : rows) {
      // Null makes the hash 0, whatever came before; otherwise a key's hash is the seed for the
      // next. So rows whose second key is null go to output 0.
      uint64_t hash = row[0] ? murmur_hash(std::get<std::string>(row[0]->payload), 258) : 0;
      hash = row[1] ? murmur_hash({reinterpret_cast<const char*>(&std::get<int32_t>(row[1]->payload)), 4}, hash) : 0;
      expected[hash % count].push_back({row[0], row[1]});
    }
    auto outputs = shuffle(rows, 64, count);
    for (size_t i = 0; i < count; i++) EXPECT_EQ(row_texts(rows_of(outputs[i])), row_texts(expected[i]));
  }
}

TEST(HashShuffle, SendsFrom2000RowsOnOrFewerLongOnes) {
  auto sizes = [](size_t block_size) {
    // Three nulls to a row, so every hash is 0 and all rows go to output 0.
    auto outputs = shuffle(Rows(4100, Row(3)), block_size, 2);
    EXPECT_TRUE(outputs[1].empty());
    return sizes_of(outputs[0]);
  };
  EXPECT_EQ(sizes(1000), (std::vector<size_t>{2000, 2000, 100}));
  // One block of 1999 rows is short of 2000 and waits for the next: 3998 leave together, then the
  // other 102.
  EXPECT_EQ(sizes(1999), (std::vector<size_t>{3998, 102}));
  Row long_row{cell(BINARY, std::string(full_block_text / 4, 'x')), {}, {}};
  // Four such texts fill a block, long before there are 2000 rows.
  EXPECT_EQ(sizes_of(shuffle(Rows(9, long_row), 2, 1)[0]), (std::vector<size_t>{4, 4, 1}));
}

// ---- distinct rows ----

TEST(Deduplication, LogsItsGrowth) {
  auto put_blocks = [] {
    setenv("ENGINE_LOG", "engine::plan::aggregate::hash_deduplication=info", 1);
    Deduplication rows({var(1, INT4)}, {}, 1000);
    // 600 + 81 fits. 600 + 82 makes the table grow although it holds those 82 rows already,
    // because room is made before they are looked up. The last block needs 8192 slots, as 4696 is
    // over two thirds of 4096.
    for (size_t size : {600, 81, 82, 4096})  // 1024 slots take one row less than 682
      rows.put({SlotColumns{blocks_of({INT4}, rows_from({INT4}, numbers_below(size)))[0]}});
    std::_Exit(0);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a new process, whose log isn't set up yet
  EXPECT_EXIT(put_blocks(), testing::ExitedWithCode(0),
              "^[^\n]*current hashtable size:1024, unsed:600, input groupkeys:82, resize hashtable to 2048\n"
              "[^\n]*size:2048, unsed:600, input groupkeys:4096, resize hashtable to 8192\n$");
}

TEST(Deduplication, GrowsWhenFullOrCrowdedButNotWithoutAReader) {
  constexpr size_t slots = 65536;
  std::stop_source reader;
  // With its reader gone, a table fails when it wants to grow, so the error tells whether it did.
  reader.request_stop();
  // Two thirds of 65536 are about 43690, which 40000 stay below and 50000 don't. 30000 would fit,
  // but all want the last 4000 slots, and such a crowd makes the table grow too.
  for (auto [keys, grows] :
       {std::pair(numbers_below(40000), false), {numbers_below(50000), true}, {crowd(30000, slots, 4000), true}}) {
    Deduplication rows({var(1, INT4)}, {}, slots - 1, reader.get_token());
    auto blocks = blocks_of({INT4}, rows_from({INT4}, keys));
    std::string error = failure([&] {
      for (const DataBlock& block : blocks) rows.put({SlotColumns{block}});
    });
    EXPECT_EQ(error, grows ? "channel closed" : "none") << keys.size();
  }
}

TEST(Deduplication, KeepsEachRowWhereItFirstOccurs) {
  // Nulls equal each other but not the empty text. A NaN equals nothing, so each row with one
  // stays, and -0 isn't 0. A collation keeps the spelling that came first.
  struct {
    Types types;
    std::optional<std::string> collation;
    Texts rows, distinct;
  } cases[] = {
      {{INT4}, {}, {"3", "null", "3", "1", "null", "3", "0"}, {"3", "null", "1", "0"}},
      {{BINARY}, {}, {"a", "A", "", "null", "a", ""}, {"a", "A", "", "null"}},
      {{BINARY}, ignoring_case, {"b", "A", "a ", "B"}, {"b", "A"}},
      {{FLOAT8}, {}, {"nan", "0", "nan", "-0", "0", "nan"}, {"nan", "0", "nan", "-0", "nan"}},
      {{BINARY, FLOAT4},
       {},
       {"null|1", "|1", "null|1", "a|nan", "a|nan", "a|null"},
       {"null|1", "|1", "a|nan", "a|nan", "a|null"}},
      {{BOOL}, {}, {}, {}},
  };
  for (const auto& test : cases)
    for (size_t block_size : {1, 3, 100}) {
      ExprList keys;
      for (ColumnType type : test.types) keys.push_back(var(keys.size() + 1, type));
      Deduplication rows(keys, std::vector(keys.size(), test.collation), 0);
      for (const DataBlock& block : blocks_of(test.types, rows_from(test.types, test.rows), block_size))
        rows.put({SlotColumns{block}});
      EXPECT_EQ(row_texts(rows_of(std::move(rows).values())), test.distinct);
    }
}

}  // namespace
