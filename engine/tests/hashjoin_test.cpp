/*
 * Runs the hash join as a plan node inside small tasks, and also drives its buckets, caches,
 * tables, prober and barrier directly. The usual path goes from join_on, which describes the join,
 * through join_task, which adds two sources, to a run whose rows, block sizes or errors are
 * compared with expected ones. The fixture points the engine's data directory at a fresh one and
 * afterwards checks that no spill file is left, so a test has to end the tasks it spawns. Rows are
 * compared in the order they come only when one worker ran; otherwise they are sorted or counted
 * first.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <thread>

#include "column/block_text.hpp"
#include "datadir.hpp"
#include "fixtures/failure.hpp"
#include "fixtures/joins.hpp"
#include "fixtures/resource_limit.hpp"
#include "plan/hashjoin/algorithm.hpp"
#include "plan/hashjoin/join_keys.hpp"
#include "scalar/param.hpp"

using namespace engine;
using enum ColumnType;
using enum JoinType;
namespace fs = std::filesystem;

namespace {

/// A join of two sides with the same types, on their first columns.
HashJoinState join_on(JoinType type, const Types& types, size_t keys = 1) {
  // The first `keys` columns become the key, so `keys` must not exceed the number of types.
  // Variable numbers start at 1, hence i + 1.
  HashJoinState join;
  join.jointype = type;
  for (size_t i = 0; i < keys; i++) {
    join.hashclauses.push_back(inner_var(i + 1, types[i]));
    join.probeclauses.push_back(outer_var(i + 1, types[i]));
    join.collations.emplace_back();
  }
  // Both sides and the result share one list of types. The helpers below rely on it when they make
  // both sources from outerattrs alone.
  join.outerattrs = join.innerattrs = join.resultattrs = std::make_shared<Types>(types);
  return join;
}

Task join_task(const HashJoinState& join, int batches, Task outer, Task inner) {
  return task_of(HashJoin(join, 1024, batches), *join.resultattrs, std::move(outer), std::move(inner));
}

// Cuts both sides into blocks of block_size rows. A small size makes the join put its chunks and
// results together from many blocks.
Task join_task(const HashJoinState& join, int batches, const Rows& outer, const Rows& inner, size_t block_size = 4096) {
  const Types& types = *join.outerattrs;
  return join_task(join, batches, source(types, blocks_of(types, outer, block_size)),
                   source(types, blocks_of(types, inner, block_size)));
}

PlanConfig workers(size_t count) { return {.hashjoin_concurrency = count}; }

// One batch and one worker keep the order of the result fixed, so callers can compare it without
// sorting.
Texts joined(const HashJoinState& join, const Texts& outer, const Texts& inner) {
  const Types& types = *join.outerattrs;
  return row_texts(rows_of(run_task(join_task(join, 1, rows_from(types, outer), rows_from(types, inner)), workers(1))));
}

const Types pair_types = {INT8, INT8};

/// The rows (key(i), i).
std::vector<DataBlock> numbered(int64_t rows, const std::function<int64_t(int64_t)>& key = std::identity()) {
  // Blocks take up to 4096 rows: 5000 rows become blocks of 4096 and 904. With 0 rows there is no
  // block at all, which the cancel test needs for an outer side that sends nothing.
  std::vector<DataBlock> blocks;
  for (int64_t i = 0; i < rows;) {
    MutableColumn keys(INT8), numbers(INT8);
    for (int64_t end = std::min(rows, i + 4096); i < end; i++) keys.push(key(i)), numbers.push(i);
    blocks.push_back(DataBlock::from_columns({keys.task_as_column(), numbers.task_as_column()}));
  }
  return blocks;
}

// Counts block by block without keeping the rows, so results of millions of rows stay cheap.
size_t count_rows(Task task, PlanConfig config = {}) {
  size_t rows = 0;
  run_task(std::move(task), config, [&](DataBlock block) { rows += block.num_rows(); });
  return rows;
}

/// Every test has a data directory of its own, and must leave no file in it, open or not.
class HashJoinTest : public testing::Test {
 protected:
  void SetUp() override {
    // mkdtemp writes the real name over the X's in place, so from here on `directory` is the path
    // that was created.
    ASSERT_TRUE(mkdtemp(directory.data()));
    set_engine_datadir(directory.c_str());
  }
  // fs::remove takes away only an empty directory, so a file that was left behind fails the test
  // here.
  void TearDown() override {
    EXPECT_EQ(open_files(), 0);
    EXPECT_TRUE(fs::remove(directory));
  }

  // Looks at where this process's descriptors point. A file that was unlinked while open still
  // counts, because its link keeps the old path at the front. A descriptor that closes between
  // listing and reading gives an empty path, which doesn't match.
  int open_files() const {
    int count = 0;
    std::error_code closed_meanwhile;
    for (const auto& descriptor : fs::directory_iterator("/proc/self/fd"))
      count += fs::read_symlink(descriptor, closed_meanwhile).string().starts_with(directory);
    return count;
  }

  std::string directory = "/tmp/hashjoin_test_XXXXXX";
};

/// The condition is that the last column of the outer row is less than that of the inner.
Rows nested_loops(JoinType type, size_t keys, bool condition, const Rows& outer, const Rows& inner) {
  // This is the reference the join is checked against. A null key equals nothing, not even another
  // null, and a null in the last column fails the condition.
  return join_by_definition(type, outer, inner, [&](const Row& a, const Row& b) {
    for (size_t i = 0; i < keys; i++)
      if (!a[i] || !b[i] || cell_text(a[i]) != cell_text(b[i])) return false;
    return !condition || (a.back() && b.back() && std::stoi(cell_text(a.back())) < std::stoi(cell_text(b.back())));
  });
}

// Each shape is joined by four join types, with and without a condition, and for each of these in
// 1 or 4 batches by 1, 3 or 8 workers. The expected rows are computed once for those six runs, as
// batches and workers must not change the result.
TEST_F(HashJoinTest, AgreesWithNestedLoops) {
  struct Shape {
    Types keys;
    size_t outer_rows, inner_rows, distinct;
    bool unique = false;  // no inner key comes twice
  };
  const Shape shapes[] = {
      {{INT4}, 200, 150, 90},     {{INT8}, 200, 60, 90, true}, {{INT2}, 100, 100, 60},
      {{FLOAT8}, 100, 100, 60},   {{BINARY}, 200, 150, 90},    {{DECIMAL}, 100, 40, 60, true},
      {{INTERVAL}, 100, 100, 60}, {{BOOL}, 250, 130, 9},       {{INT2, BINARY}, 200, 150, 9},
      {{INT4}, 0, 50, 9},         {{INT4}, 50, 0, 9},
  };
  // The seed is fixed, so a failure comes back with the same rows.
  std::mt19937_64 random(12);
  for (const Shape& shape : shapes) {
    Types types = shape.keys;
    // After the keys come a text to carry along and an INT4, which must stay last because the
    // condition compares the last columns.
    types.insert(types.end(), {BINARY, INT4});
    Rows outer = random_rows(random, types, shape.outer_rows, shape.distinct);
    Rows inner = random_rows(random, types, shape.inner_rows, shape.distinct);
    std::set<std::string> seen;
    // Keeps the first row of each key. It looks at column 0 alone, so `unique` suits only shapes
    // with a single key column.
    if (shape.unique) std::erase_if(inner, [&](const Row& row) { return !seen.insert(cell_text(row[0])).second; });

    for (JoinType type : {Inner, Left, Semi, Anti})
      for (bool condition : {false, true}) {
        HashJoinState join = join_on(type, types, shape.keys.size());
        if (condition)
          join.join_clauses = call("<(int4,int4)", {outer_var(types.size(), INT4), inner_var(types.size(), INT4)});
        Texts expected = sorted_texts(nested_loops(type, shape.keys.size(), condition, outer, inner));
        for (int batches : {1, 4})
          for (size_t count : {1, 3, 8})
            ASSERT_EQ(sorted_texts(rows_of(run_task(join_task(join, batches, outer, inner, 23), workers(count)))),
                      expected)
                << "shape " << &shape - shapes << ", type " << int(type) << ", condition " << condition << ", "
                << batches << " batches, " << count << " workers";
      }
  }
}

// Builds and probes directly, without the plan node, with a last argument to build_hashtable that
// splits fewer than 150 rows into more than two tables. A left or anti join may call an outer row
// unmatched only after looking in all of them.
TEST_F(HashJoinTest, ABucketMayTakeSeveralTables) {
  const Types types = {INT4, INT4};
  std::mt19937_64 random(3);
  Rows outer = random_rows(random, types, 300, 90), inner = random_rows(random, types, 150, 90);
  // The rows go straight to the bucket and the prober, so those with a null key are taken out
  // first. The expected rows come from the same reduced sides.
  for (Rows* rows : {&outer, &inner}) std::erase_if(*rows, [](const Row& row) { return !row[0]; });
  auto chunk_of = [](const DataBlock& block) { return Chunk{block.column(0), block}; };

  for (JoinType type : {Inner, Left, Semi, Anti})
    for (bool condition : {false, true}) {
      HashJoinState join = join_on(type, types);
      if (condition) join.join_clauses = call("<(int4,int4)", {outer_var(2, INT4), inner_var(2, INT4)});
      Task probe = task([&](PlanExecuteContext& ctx) -> Async<void> {
        Bucket bucket({INT4, join.innerattrs}, nullptr);
        for (const DataBlock& block : blocks_of(types, inner, 10)) bucket.put_chunk(chunk_of(block));
        HashTables tables = co_await build_hashtable(ctx, join, bucket, 300);
        EXPECT_GT(tables.size(), 2u);
        HashTableProber prober(ctx, join);
        // Only the first block is probed, so it has to hold all the outer rows, at most 300.
        Chunk chunk = chunk_of(blocks_of(types, outer)[0]);
        co_await prober.probe(tables, chunk);
      });
      EXPECT_EQ(sorted_texts(rows_of(run_task(std::move(probe)))),
                sorted_texts(nested_loops(type, 1, condition, outer, inner)))
          << "type " << int(type) << ", condition " << condition;
    }
}

TEST_F(HashJoinTest, KeysAreEqualByTheirCollationOrTheirBytes) {
  HashJoinState join = join_on(Inner, {BINARY});
  Texts outer = {"a", "e", "x"}, inner = {"a", "a ", "A", "é"};
  // Under this collation case, accents and trailing spaces don't count, so "a" meets three inner
  // rows and "e" meets "é".
  join.collations = {"utf8mb4_general_ci"};
  EXPECT_EQ(joined(join, outer, inner), (Texts{"a|A", "a|a ", "a|a", "e|é"}));  // the newest match first
  // A collation that isn't known falls back to comparing bytes, which leaves only "a" with "a".
  join.collations = {"unknown"};
  EXPECT_EQ(joined(join, outer, inner), Texts{"a|a"});
  // "a|bc" and "ab|c" have the same bytes when strung together, yet must not match. An empty text
  // equals an empty text, while null doesn't equal null.
  EXPECT_EQ(joined(join_on(Semi, {BINARY, BINARY}, 2), {"a|bc", "|1", "null|1"}, {"ab|c", "|1", "null|1"}),
            Texts{"|1"});
  // 0 and -0 are equal as numbers but differ in their bytes, so they don't join.
  EXPECT_EQ(joined(join_on(Semi, {FLOAT8}), {"0", "1"}, {"-0", "1"}), Texts{"1"});
}

TEST_F(HashJoinTest, FiltersAndProjectsTheJoinedRows) {
  Texts outer = {"1|10", "2|20", "3|30", "4|-1", "null|50"}, inner = {"1|7", "3|8", "4|9"};
  // The order is part of what is expected: the row with a null key comes first, then the matches,
  // then the unmatched row. For an anti join the inner columns are null.
  const std::pair<JoinType, Texts> cases[] = {{Inner, {"7|10", "8|30"}},
                                              {Left, {"null|50", "7|10", "8|30", "null|20"}},
                                              {Semi, {"7|10", "8|30"}},
                                              {Anti, {"null|50", "null|20"}}};
  for (const auto& [type, expected] : cases) {
    HashJoinState join = join_on(type, {INT4, INT4});
    // This filter works on joined rows and doesn't decide what matches. The outer row 4|-1 has a
    // partner, so it is dropped even from the left join, instead of coming out with nulls.
    join.other_clauses = call(">(int4,int4)", {outer_var(2, INT4), literal(INT4, "0")});
    join.target_list = {inner_var(2, INT4), outer_var(2, INT4)};
    EXPECT_EQ(joined(join, outer, inner), expected) << int(type);
  }
}

// A block is sent once it has more than 4096 rows, which is looked at after a whole outer row, so
// 4096 alone isn't enough.
TEST_F(HashJoinTest, ABlockEndsWithTheOuterRowThatPasses4096) {
  auto sizes = [](const HashJoinState& join, std::vector<DataBlock> outer, std::vector<DataBlock> inner) {
    std::vector<size_t> sizes;
    run_task(join_task(join, 1, source(pair_types, outer), source(pair_types, inner)), workers(1),
             [&](DataBlock block) { sizes.push_back(block.num_rows()); });
    return sizes;
  };
  using Sizes = std::vector<size_t>;
  auto even = [](int64_t i) { return 2 * i; };
  auto zero = [](int64_t) { return 0; };
  // The inner keys are 0, 2, 4 and so on, so half of the 10000 outer rows match: 5000 rows, sent
  // as 4097 and 903.
  EXPECT_EQ(sizes(join_on(Inner, pair_types), numbered(10000), numbered(5000, even)), (Sizes{4097, 903}));
  EXPECT_EQ(sizes(join_on(Anti, pair_types), numbered(10000), numbered(5000, even)), (Sizes{4097, 903}));
  // Matched and unmatched rows go out in separate blocks. The first 4097 outer rows hold 2049 even
  // keys and 2048 odd ones, and the remaining 903 hold 451 and 452.
  EXPECT_EQ(sizes(join_on(Left, pair_types), numbered(5000), numbered(5000, even)), (Sizes{2049, 2048, 451, 452}));
  // Each outer row has 3000 matches. One stays below the bound and the second takes the block to
  // 6000, so the third is alone.
  EXPECT_EQ(sizes(join_on(Inner, pair_types), numbered(3, zero), numbered(3000, zero)), (Sizes{6000, 3000}));
  // A single outer row with too many matches is split at 65536 rows: 70000 is 65536 and 4464. The
  // last block is the outer row with key 1, which has no match.
  EXPECT_EQ(sizes(join_on(Left, pair_types), numbered(2), numbered(70'000, zero)), (Sizes{65'536, 4464, 1}));

  // When the filter drops all rows, a block without rows is still sent.
  HashJoinState nothing_passes = join_on(Inner, pair_types);
  nothing_passes.other_clauses = literal(BOOL, "f");
  EXPECT_EQ(sizes(nothing_passes, numbered(3), numbered(3)), Sizes{0});
}

TEST_F(HashJoinTest, SemiAndAntiJoinsStopAtTheFirstMatchThatPasses) {
  auto zero = [](int64_t) { return 0; };
  for (auto [type, rows] : {std::pair(Semi, 3), {Anti, 0}}) {
    // Of the inner numbers from 19999 down, the first to pass is 10000, and 0 would be an error.
    HashJoinState join = join_on(type, pair_types);
    // This is a division of integers: 10000 / 19999 is 0 and fails the test for more than 0, while
    // 10000 / 10000 is 1 and passes. Going on down to 0 would divide by zero.
    Expr quotient = call("/(int8,int8)", {literal(INT8, "10000"), inner_var(2, INT8)}, INT8);
    join.join_clauses = call(">(int8,int8)", {quotient, literal(INT8, "0")});
    EXPECT_EQ(count_rows(join_task(join, 1, source(pair_types, numbered(3, zero)),
                                   source(pair_types, numbered(20'000, zero)))),
              rows);
  }
}

/// A condition that every pair meets. It reads its operands, and notes of how many pairs at a time.
struct Noted final : ScalarType<Noted> {
  ExprList operands;
  WIRE(Noted, operands)
  static inline size_t most_pairs = 0;

  ColumnType typ() const override { return BOOL; }
  std::optional<MatValue> eval(const ScalarExecState&) const override { return std::nullopt; }
  // most_pairs is a plain static without a lock, so a test that uses it runs with one worker.
  Column vectorized_eval(const ScalarExecState& state, const Bitmap&) const override {
    most_pairs = std::max(most_pairs, state.tuples());
    return repeated(BOOL, Value{BOOL, true}, state.tuples());
  }
  ExprList* children_mut() override { return &operands; }
};

TEST_F(HashJoinTest, LongTextsMakeShortBlocks) {
  const Types types = {INT4, BINARY};
  constexpr size_t matches = 100, most_rows = 8;
  // Eight copies of this text make up full_block_text. The 100 matches would otherwise fit in one
  // block, so it is the text that has to end it after 8 rows at most.
  const Rows outer = {{cell(INT4, "1"), cell(BINARY, std::string(full_block_text / most_rows, 'x'))}};
  HashJoinState join = join_on(Inner, types);
  auto condition = std::make_shared<Noted>();
  // The condition reads the long text, so the pairs it is given at a time have to be bounded as
  // well, not only the rows sent.
  condition->operands = {outer_var(2, BINARY)};
  join.join_clauses = condition;
  size_t rows = 0;
  run_task(join_task(join, 1, outer, Rows(matches, {cell(INT4, "1"), {}})), workers(1), [&](DataBlock block) {
    EXPECT_LE(block.num_rows(), most_rows);
    rows += block.num_rows();
  });
  EXPECT_EQ(rows, matches);
  EXPECT_LE(Noted::most_pairs, most_rows);
}

// One task is run twice with different parameters. With the bound 3 the keys 1 and 2 pass, with
// the bound 2 only 1, so nothing computed from the first run's parameter may be kept.
TEST_F(HashJoinTest, TheConditionSeesTheParametersOfEachRun) {
  HashJoinState join = join_on(Inner, {INT4});
  join.join_clauses = call("<(int4,int4)", {inner_var(1, INT4), std::make_shared<Parameter>(false, 0, INT4)});
  Rows rows = rows_from({INT4}, {"1", "2", "3"});
  EngineRT& runtime = EngineRT::get_instance();
  uint64_t id = spawn_task(join_task(join, 4, rows, rows));
  for (int32_t bound : {3, 2}) {
    // The parameters have to be set before task_exec starts the run that reads them.
    runtime.task_set_params(id, {ParamVal(static_cast<const Constant&>(*literal(INT4, std::to_string(bound))))});
    runtime.task_exec(id);
    int count = 0;
    while (auto output = runtime.task_next(id, 0)) count += block_of(std::move(*output)).block.num_rows();
    EXPECT_EQ(count, bound - 1);
  }
  runtime.task_end(id);
}

TEST_F(HashJoinTest, LosesNoRowWhenTheBucketsAreDoubled) {
  // At the 28 bytes a row that the next test works out, four buckets of 10 MiB hold about 1.5
  // million rows.
  constexpr int64_t rows = 1'700'000;  // enough to outgrow four buckets too
  std::vector<DataBlock> inner = numbered(rows), outer = numbered(rows, [](int64_t i) { return rows - 1 - i; });
  for (size_t count : {1, 3, 8}) {
    // An inner row's key is its number and an outer row's key is rows - 1 minus its number, so the
    // two numbers of a true pair add up to rows - 1. Counting per outer row shows rows that were
    // lost as well as rows that were joined twice.
    std::vector<uint8_t> times_joined(rows);
    size_t wrong = 0;
    run_task(join_task(join_on(Inner, pair_types), 1, source(pair_types, outer), source(pair_types, inner)),
             workers(count), [&](DataBlock block) {
               auto outer_rows = block.column(1).typed_array<int64_t>(),
                    inner_rows = block.column(3).typed_array<int64_t>();
               for (size_t i = 0; i < outer_rows.size(); i++) {
                 times_joined.at(outer_rows[i])++;
                 wrong += outer_rows[i] + inner_rows[i] != rows - 1;
               }
             });
    EXPECT_EQ(wrong, 0u) << count;
    EXPECT_EQ(std::ranges::count(times_joined, 1), rows) << count;
  }
}

TEST_F(HashJoinTest, BucketsAreDoubledPast10MiBWhereThatHelps) {
  auto buckets_after = [](const std::vector<DataBlock>& blocks, size_t concurrency) {
    // Starts from one batch, so the final count tells of the doubling within it alone.
    InnerBuckets buckets({INT8, blocks[0].meta}, 1, concurrency);
    BucketCaches caches(buckets.types(), 1);
    for (const DataBlock& block : blocks) {
      // Doubling hands back chunks that were sorted by the old count. They are added again, under
      // the new count, before the next block goes in.
      buckets.add(caches, {block.column(0), block});
      while (auto retired = buckets.take_retired()) buckets.add(caches, *retired);
    }
    return buckets.bucket_count();
  };
  // A chunk is six blocks, and a row counts 8 + 4 bytes for its key and 16 for its columns: the 16th chunk is too much.
  EXPECT_EQ(buckets_after(numbered(95 * 4096), 1), 1u);
  // A chunk is 6 * 4096 rows of 28 bytes, or 688128 bytes. Fifteen are 10321920, just under 10 MiB
  // (10485760), and the sixteenth makes 11010048.
  EXPECT_EQ(buckets_after(numbered(96 * 4096), 1), 2u);
  // For 5 workers there are 8 buckets, the next power of two. Each gets about 1.3 MiB, so none
  // needs doubling.
  EXPECT_EQ(buckets_after(numbered(96 * 4096), 5), 8u);
  // 99 rows in 100 have the key 7. They would stay together however many buckets there are, so
  // doubling isn't worth it.
  EXPECT_EQ(buckets_after(numbered(1'000'000, [](int64_t i) { return i % 100 ? 7 : i; }), 1), 1u);
  // It is the bucket that counts: each chunk has one key and the bucket several, or the other way round.
  EXPECT_EQ(buckets_after(numbered(96 * 4096, [](int64_t i) { return i / (24 * 4096); }), 1), 2u);
  // The first fifteen chunks have only the key 7, and just the sixteenth has different ones.
  EXPECT_EQ(buckets_after(numbered(96 * 4096, [](int64_t i) { return i < 90 * 4096 ? 7 : i; }), 1), 1u);
  // One key at the front of every chunk doesn't hide the others.
  EXPECT_EQ(buckets_after(numbered(96 * 4096, [](int64_t i) { return i % (6 * 4096) < 4096 ? 7 : i; }), 1), 2u);

  // Nearly all rows have one key, but the others have nearly all the bytes.
  std::vector<DataBlock> lopsided = numbered(8 * 4096, [](int64_t i) { return i % 16 ? 7 : i; });
  MutableColumn texts(BINARY);
  const std::string text(8000, 'x');
  // Since 16 divides 4096, the long texts fall on the rows whose key isn't 7. That is 256 texts of
  // 8000 bytes in each of 8 blocks, about 16 MB, which doubling can spread.
  for (size_t i = 0; i < 4096; i++) texts.push(std::string_view(text).substr(0, i % 16 ? 0 : text.size()));
  const Column column = texts.task_as_column();
  for (DataBlock& block : lopsided) block = DataBlock::from_columns({block.column(0), column});
  EXPECT_EQ(buckets_after(lopsided, 1), 2u);
}

TEST_F(HashJoinTest, JoinsMillionsOfEqualKeysAndManyBatchesWithFewFiles) {
  // With so few descriptors the join can't keep a file open for each batch it was asked for.
  ResourceLimit files(RLIMIT_NOFILE, 50);
  HashJoinState join = join_on(Inner, pair_types);
  auto rows = [&](int batches, std::vector<DataBlock> outer, std::vector<DataBlock> inner) {
    return count_rows(join_task(join, batches, source(pair_types, outer), source(pair_types, inner)));
  };
  // Only the outer key 7 matches, and it meets every inner row. These rows outgrow a bucket but
  // can't be divided.
  EXPECT_EQ(rows(1, numbered(100), numbered(2'000'000, [](int64_t) { return 7; })), 2'000'000u);
  EXPECT_EQ(rows(INT32_MAX, numbered(100'000), numbered(100'000)), 100'000u);
}

TEST_F(HashJoinTest, CachesAreFlushedByRowsOrByBytes) {
  auto flushed_rows = [](ColumnType type, std::string_view value, size_t rows) {
    // All rows have the same key, so they land in one of the four caches and that one alone has to
    // reach the limit.
    Column column = repeated(type, lend(cell(type, value)), rows);
    DataBlock block = DataBlock::from_columns({column});
    BucketCaches caches({type, block.meta}, 4);
    caches.fill({column, block});
    size_t flushed = 0;
    // With false only caches that are full are flushed: 20480 rows stay and 20481 go. Five texts
    // of 1 MiB go too, though they are few rows.
    caches.flush(false, [&](size_t, Chunk chunk) { flushed += chunk.data.num_rows(); });
    return flushed;
  };
  EXPECT_EQ(flushed_rows(INT4, "1", 20480), 0u);
  EXPECT_EQ(flushed_rows(INT4, "1", 20481), 20481u);
  EXPECT_EQ(flushed_rows(BINARY, std::string(1 << 20, 'x'), 5), 5u);
}

TEST_F(HashJoinTest, RoutesByTheHashOfTheKeysBytes) {
  auto hash = [](ColumnType type, std::string_view text) {
    return routing_hashes(repeated(type, lend(cell(type, text)), 20)).front();
  };
  EXPECT_EQ(hash(BINARY, ""), 0u);
  EXPECT_EQ(hash(BINARY, "abc"), 0xdb8517e0);
  // In memory the low byte comes first, so 0x6261 is the bytes of "ab". An integer is thus routed
  // by its bytes just as a text is.
  EXPECT_EQ(hash(INT2, std::to_string(0x6261)), hash(BINARY, "ab"));
  // The first byte, octal 341 or 0xe1, has its top bit set, so the hash must treat such bytes
  // alike for both types.
  EXPECT_EQ(hash(INT8, std::to_string(0x68676665646362e1)), hash(BINARY, "\341bcdefgh"));
}

TEST_F(HashJoinTest, EndsWithTheOneFailureAndCanRunAgain) {
  // Computes n / (n - 90000), which divides by zero only at row 90000. The sides have 100000 rows,
  // so the failure comes in the middle of the work.
  auto fails_for_row_90000 = [](Expr number) {
    return call("/(int8,int8)", {number, call("-(int8,int8)", {number, literal(INT8, "90000")}, INT8)}, INT8);
  };
  HashJoinState plain = join_on(Left, pair_types), build_fails = plain, probe_fails = plain, result_fails = plain;
  build_fails.hashclauses = {fails_for_row_90000(inner_var(2, INT8))};
  probe_fails.probeclauses = {fails_for_row_90000(outer_var(2, INT8))};
  result_fails.target_list = {fails_for_row_90000(inner_var(2, INT8))};
  // The failures are placed in a source, the build keys, the probe keys, the result columns and
  // the writing of spill files for either side.
  const struct {
    const char* error;
    const HashJoinState& join;
    Then outer = Then::Ends, inner = Then::Ends;
    rlim_t file_size = RLIM_INFINITY;
  } cases[] = {
      {"source failed", plain, Then::Fails},
      {"source failed", plain, Then::Ends, Then::Fails},
      {"attempt to divide by zero", build_fails, Then::Ends, Then::Repeats},
      {"attempt to divide by zero", probe_fails, Then::Repeats},
      {"attempt to divide by zero", result_fails},
      {"could not write spill file.*File too large", plain, Then::Ends, Then::Repeats, 1 << 20},
      {"could not write spill file.*File too large", plain, Then::Repeats, Then::Ends, 1 << 20},
  };
  std::vector<DataBlock> blocks = numbered(100'000);
  EngineRT& runtime = EngineRT::get_instance();
  for (const auto& test : cases) {
    // Lasts for one case, and bounds the size of each file that is written, not their sum.
    ResourceLimit disk(RLIMIT_FSIZE, test.file_size);
    uint64_t id = spawn_task(
        join_task(test.join, 4, source(pair_types, blocks, test.outer), source(pair_types, blocks, test.inner)),
        workers(3));
    // The second run must fail in the same way, so the first may not leave anything behind that
    // blocks or changes it.
    for (int run = 0; run < 2; run++) {
      runtime.task_exec(id);
      std::string error = failure([&] {
        while (auto output = runtime.task_next(id, 0)) block_of(std::move(*output));
      });
      EXPECT_TRUE(std::regex_search(error, std::regex(test.error))) << "case " << &test - cases << ": " << error;
    }
    runtime.task_end(id);
    EXPECT_EQ(open_files(), 0) << "case " << &test - cases;
  }
}

TEST_F(HashJoinTest, EndsWhenItsReaderGoes) {
  std::vector<DataBlock> blocks = numbered(400'000);
  EngineRT& runtime = EngineRT::get_instance();
  auto spawn_join = [&](Then outer, Then inner) {
    return spawn_task(
        join_task(join_on(Inner, pair_types), 4, source(pair_types, blocks, outer), source(pair_types, blocks, inner)),
        workers(3));
  };

  // Workers that stop because the reader has gone must not log this as a failure, which the last
  // line of the test checks.
  testing::internal::CaptureStderr();

  // A run that is left in its middle, and a whole one after it.
  uint64_t id = spawn_join(Then::Ends, Then::Ends);
  ASSERT_TRUE(runtime.task_next(id, 0));
  // Starts the task afresh while the first run still has blocks to send. The exact count below
  // shows that none of them gets into the second run.
  runtime.task_exec(id);
  size_t rows = 0;
  while (auto output = runtime.task_next(id, 0)) rows += block_of(std::move(*output)).block.num_rows();
  EXPECT_EQ(rows, 400'000u);
  runtime.task_end(id);

  for (Then outer : {Then::Repeats, Then::Waits}) {
    id = spawn_join(outer, Then::Ends);
    ASSERT_TRUE(runtime.task_next(id, 0));
    // Makes sure that files are open at this moment, otherwise the check after task_end would
    // prove nothing.
    EXPECT_GT(open_files(), 0);
    runtime.task_end(id);
    EXPECT_EQ(open_files(), 0);
  }
  // The inner side doesn't finish, so no table can be built and no output can come before the
  // limit given to task_next.
  id = spawn_join(Then::Ends, Then::Waits);
  EXPECT_THROW(runtime.task_next(id, 1), Error);  // the time is up
  runtime.task_end(id);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");  // nothing has failed
}

TEST_F(HashJoinTest, BuildsNoTableForAReaderThatHasGone) {
  constexpr size_t chunks = 20;  // more rows than are linked in one step
  const HashJoinState join = join_on(Inner, pair_types);
  struct Case {
    size_t chunks_before_leaving, chunks_left;
  };
  // In the first case the reader goes when the third chunk is done. The fourth has been taken by
  // then, so 16 of the 20 are left. In the second it goes after the last chunk, so the tables must
  // be given up with all rows already collected.
  for (Case c : {Case{3, chunks - 4}, Case{chunks, 0}}) {
    // The output and the count are declared before the bucket because chunks still in it at the
    // end run their deleters as it is destroyed, and these use both.
    Channel<TaskOutput> output(1);
    size_t done = 0;
    Bucket bucket({INT8, join.innerattrs}, nullptr);
    for (DataBlock& block : numbered(chunks * 4096)) {
      // A chunk lets go of its types when its rows have been collected.
      block.meta = ColumnTypes(join.innerattrs.get(), [&](auto) {
        if (++done == c.chunks_before_leaving) output.receiver = {};
      });
      bucket.put_chunk({block.column(0), block});
    }
    size_t tables = 0;
    auto build = [&](PlanExecuteContext& ctx) -> Async<void> {
      tables = (co_await build_hashtable(ctx, join, bucket)).size();
    };
    run_task_into(task(build), std::move(output.sender));
    EXPECT_EQ(bucket.rows(), c.chunks_left * 4096);
    EXPECT_EQ(tables, 0u);
  }
}

TEST_F(HashJoinTest, ACancelShowsWhenTheOuterSideSends) {
  auto cancels = [] {
    return task([](PlanExecuteContext& ctx) -> Async<void> {
      for (const DataBlock& block : numbered(200'000)) co_await send(ctx, block);
      ctx.session->cancel();
      // This loop has no end of its own. It stops only because send no longer returns normally
      // after the cancel.
      for (DataBlock block = numbered(1)[0];;) co_await send(ctx, block);
    });
  };
  auto rows = [](int64_t count) { return source(pair_types, numbered(count)); };
  auto outcome = [](Task outer, Task inner) {
    return failure([&] { count_rows(join_task(join_on(Anti, pair_types), 4, std::move(outer), std::move(inner))); });
  };
  EXPECT_EQ(outcome(cancels(), rows(10)), "task canceld");
  EXPECT_EQ(outcome(rows(10), cancels()), "task canceld");
  // An outer side without rows never sends, so the cancel doesn't show and the join ends as usual.
  EXPECT_EQ(outcome(rows(0), cancels()), "none");
}

TEST_F(HashJoinTest, SharesItsDirectoryWithOtherProcesses) {
  auto run = [] {
    return count_rows(
        join_task(join_on(Semi, pair_types), 2, source(pair_types, numbered(100)), source(pair_types, numbered(100))),
        workers(1));
  };
  // Without its directory the join can't create its first spill file, and the error tells the name
  // it tried. The directory is made again below, also for TearDown.
  fs::remove(directory);
  std::string error = failure(run);
  std::smatch name;
  ASSERT_TRUE(std::regex_search(error, name, std::regex(directory + R"(/(\d+)_1\.bucket-0)"))) << error;

  // Another process has just created the file that the next join would.
  fs::create_directory(directory);
  // The number in the name goes up by one with each join, so this is the name the next one will
  // try first.
  fs::path taken = directory + "/" + std::to_string(std::stoi(name[1]) + 1) + "_1.bucket-0";
  std::ofstream(taken) << "theirs";
  EXPECT_EQ(run(), 100u);
  // Still the six bytes of "theirs": the join took another name and neither overwrote nor deleted
  // this file.
  EXPECT_EQ(fs::file_size(taken), 6u);
  fs::remove(taken);
}

TEST_F(HashJoinTest, TravelsAsText) {
  std::string text =
      R"({"type":"HashJoin","state":{"jointype":7,"hashclauses":[],"probeclauses":[],"collations":["c",null],)"
      R"("join_clauses":null,"other_clauses":null,"target_list":null,"outerattrs":["INT4"],"innerattrs":[],)"
      R"("resultattrs":["BOOL"]},"num_buckets":-1,"num_batches":2})";
  using Plan = std::unique_ptr<PlanNode>;
  EXPECT_EQ(wire::write(wire::read<Plan>(text)), text);
  // The worker nodes belong to a running join and can't be read from text.
  for (std::string worker : {"HJBuilderWorker", "HJProbeWorker"})
    EXPECT_TRUE(failure([&] {
                  wire::read<Plan>(R"({"type":")" + worker + R"(","worker":1,"state":{}})");
                }).starts_with("This is a dummy deserializer"));

  HashJoinState mixed = join_on(Inner, {INT4});
  // A probe key must have the type of its build key; INT8 against INT4 is refused when the node is
  // made.
  mixed.probeclauses = {outer_var(1, INT8)};
  EXPECT_THROW(HashJoin(mixed, 0, 1), Fault);
}

TEST(HashJoinLog, TellsOfEachStepAndOfAFailedWorker) {
  auto join_twice = [] {
    setenv("ENGINE_LOG", "engine::plan::hashjoin=info", 1);
    HashJoinState join = join_on(Semi, pair_types);
    auto run = [&](int64_t inner_rows) {
      count_rows(join_task(join, 1, source(pair_types, numbered(1)), source(pair_types, numbered(inner_rows))),
                 workers(1));
    };
    // 400000 rows are sixteen full chunks of 24576 and a rest, which is enough for exactly one
    // doubling, from 1 to 2.
    run(400'000);
    // The rows have no column 9, so the second run fails after its buckets are built, and the
    // worker reports it at the barrier.
    join.other_clauses = var(9, BOOL);
    failure([&] { run(1); });
    // Leaves at once, without destructors or exit handlers that could add to the log.
    std::_Exit(0);
  };
  auto info = [](std::string text) { return "[^\n]* info engine::plan::hashjoin::algorithm [^\n]*] " + text + "\n"; };
  std::string build = info("worker 0 start building inner buckets...");
  std::string built = info("worker 0 complete the building of inner buckets!");
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a new process, whose log isn't set up yet
  // The pattern is anchored at both ends, so a line too many fails as well as a missing one.
  EXPECT_EXIT(join_twice(), testing::ExitedWithCode(0),
              "^" + build + info("scale buckets from 1 to 2") + info("scale buckets completed") + built +
                  info("worker 0, start handle bucket-1...") + info("worker 0 complete bucket-1!") +
                  info("worker 0 probe done, time cost: [0-9.]+[^\n]*s") + build + built +
                  "[^\n]* error engine::plan::hashjoin::utils [^\n]*] "
                  "poison the probe barrier, the remain of paricipants = 1\n$");
}

TEST(ProbeBarrier, OpensWhenAllHaveArrivedOrFailed) {
  for (bool last_fails : {false, true}) {
    auto handles = ProbeBarrier::create(2);
    // Declared before the thread, as are the handles, so that the jthread joins before they are
    // destroyed.
    std::atomic<bool> last_is_there = false;
    std::jthread first([&] {
      EXPECT_EQ(block_on(handles[0]->wait()), !last_fails);
      EXPECT_TRUE(last_is_there);
    });
    // Gives the first thread time to be waiting. If the barrier opened too early, the thread would
    // then find last_is_there still false.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    last_is_there = true;
    // Dropping a handle that hasn't waited counts as a failure: it opens the barrier too, but wait
    // returns false to the others.
    if (last_fails)
      handles[1].reset();
    else
      EXPECT_TRUE(block_on(handles[1]->wait()));
  }
}

}  // namespace
