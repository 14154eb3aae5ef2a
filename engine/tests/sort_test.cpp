// Sorts are compared with std::sort over plain rows, in an order that knows nothing of sort entries.

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <thread>

#include "collation/ctype_lib.hpp"
#include "column/block_text.hpp"
#include "fixtures/failure.hpp"
#include "fixtures/resource_limit.hpp"
#include "fixtures/rows.hpp"
#include "plan/limit.hpp"
#include "plan/sort/block_sort.hpp"
#include "plan/sort/merge.hpp"
#include "plan/sort/merge_sort.hpp"
#include "plan/sort/topn.hpp"
#include "plan/sort/workers.hpp"
#include "stopwatch.hpp"
#include "typ/decimal.hpp"

using namespace engine;
using namespace std::chrono_literals;
using enum ColumnType;
using enum SortDirection;

namespace {

using Keys = std::vector<SortItem>;
// Under a limit, MergeSort keeps its rows in memory if the wanted ones fit work_mem and uses files
// otherwise. Tests that loop over 0 and this value take both ways.
constexpr uint64_t ample_memory = 1 << 30;

// Gives a negative number, zero or a positive one, like strcmp, for two cells under one key. Both
// cells must hold the same type, since std::get throws on another one.
int compare_cells(const SortItem& key, const Cell& left, const Cell& right) {
  // A null's place depends on nullfirst alone, so this returns before the direction is applied.
  // With a null on the left and nullfirst set it gives 1 * (0 - 1) = -1; two nulls are equal.
  if (!left || !right) return (key.nullfirst ? 1 : -1) * (int(bool(left)) - int(bool(right)));
  auto sign = [](const auto& a, const auto& b) { return int(a > b) - int(a < b); };
  // Visited with the left payload, whose type T then picks the same alternative from the right
  // cell.
  auto compare = [&]<class T>(const T& a) -> int {
    const T& b = std::get<T>(right->payload);
    if constexpr (std::is_same_v<T, std::string>) {
      // A decimal's payload is a string of its bytes, whose order as text isn't that of the
      // numbers, so both sides are decoded first.
      if (key.col_type == DECIMAL) return sign(Decimal::from_bytes(a), Decimal::from_bytes(b));
      // Without a collation the strings compare byte by byte.
      return key.find_collation() ? collation::my_strnncoll(key.find_collation(), a, b) : sign(a, b);
    } else if constexpr (std::is_same_v<T, Interval>) {
      // Looks at days alone, so the order holds for intervals that have the same months and the
      // same time of day.
      return sign(a.day, b.day);
    } else {
      // NaN counts as greater than any number and equal to any other NaN, whatever its sign. With
      // > alone it would tie with everything, and std::sort needs a consistent order. Zero and
      // minus zero are equal.
      return std::isnan(a) || std::isnan(b) ? sign(std::isnan(a), std::isnan(b)) : sign(a, b);
    }
  };
  // Descending turns only the order of values round; nulls have been dealt with above.
  return (key.descending() ? -1 : 1) * std::visit(compare, left->payload);
}

// The first key that tells the rows apart decides. Zero means a tie under the keys, though other
// columns may still differ.
int compare_rows(const Keys& keys, const Row& a, const Row& b) {
  for (const SortItem& key : keys)
    if (int order = compare_cells(key, a[key.col_idx], b[key.col_idx])) return order;
  return 0;
}

/// Whether the output is rows `offset` to `offset + limit - 1` of the sorted input, with ties in any order.
void expect_sorted(const Keys& keys, Rows input, const Rows& output, size_t limit = SIZE_MAX, size_t offset = 0) {
  // The comparison below looks at keys only. This one finds rows whose other columns were damaged
  // or mixed up, and rows sent more often than they came in, as includes() counts duplicates.
  EXPECT_TRUE(std::ranges::includes(sorted_texts(input), sorted_texts(output)));
  std::ranges::sort(input, [&](const Row& a, const Row& b) { return compare_rows(keys, a, b) < 0; });
  // The inner min keeps the subtraction from wrapping below zero: 3 rows with an offset of 7 give
  // 3 - 3 = 0 expected rows.
  ASSERT_EQ(output.size(), std::min(limit, input.size() - std::min(offset, input.size())));
  // The row at the same place of the plain sort need only have equal keys, which is what leaves
  // the order of ties open.
  for (size_t i = 0; i < output.size(); i++)
    ASSERT_EQ(compare_rows(keys, output[i], input[offset + i]), 0)
        << "row " << i << " is " << row_text(output[i]) << ", not " << row_text(input[offset + i]);
}

/// Values at the ends of their type, and such that only what follows the prefix in their slot tells apart.
std::vector<std::string> hard_values(ColumnType type) {
  // The two ends of the type, where flipping the sign or inverting the bits for a descending key
  // would show a mistake first.
  if (type == INT8) return {"-9223372036854775808", "9223372036854775807"};
  if (type == FLOAT4 || type == FLOAT8) return {"nan", "-nan", "inf", "-inf", "-0", "0", "3e38", "-1e-40"};
  std::string digits = "123456789012345678901234", text = "a text longer than a prefix ";
  // The long numbers share their 24 digits before the point and differ only in the fraction, so a
  // comparison has to go on beyond a short prefix.
  if (type == DECIMAL)
    return {"nan", digits, digits + ".5", digits + ".25", "-" + digits, "-" + digits + ".5", "-" + digits + ".25"};
  // Pairs that differ in case, accent, trailing space or tab, or in ß against ss, are equal under
  // some collations and not under others. The last string is given its length because it ends in a
  // zero byte.
  if (type == BINARY)
    return {text,
            text + "a",
            text + "A",
            text + "á",
            text + "b",
            "abcdefg",
            "abcdefg ",
            "abcdefg\t",
            "ß",
            "ss",
            std::string("a1\0", 3)};
  // An empty list tells hard_rows to leave the random cells of such a column alone.
  return {};
}

// Random rows in which about a third of the cells of a column are replaced by the hard values of
// its type, if there are any. They are few, so they also bring many ties.
Rows hard_rows(std::mt19937_64& random, const Types& types, size_t count, size_t distinct) {
  Rows rows = random_rows(random, types, count, distinct);
  for (size_t i = 0; i < types.size(); i++)
    if (auto values = hard_values(types[i]); !values.empty())
      for (Row& row : rows)
        if (random() % 3 == 0) row[i] = cell(types[i], values[random() % values.size()]);
  return rows;
}

// The collation is drawn for columns of any type, not just for text. The draws are arguments of
// one call, whose order of evaluation C++ leaves open, so the same seed can give other keys with
// another compiler.
SortItem random_key(std::mt19937_64& random, const Types& types, size_t column) {
  std::optional<std::string> collations[] = {
      {}, "unknown", "utf8mb4_general_ci", "utf8mb4_unicode_ci", "utf8mb4_0900_ai_ci", "utf8mb4_0900_as_cs"};
  return SortItem::of(column, types[column], SortDirection(random() % 2), random() % 2,
                      collations[random() % std::size(collations)]);
}

// The sort node has no limit of its own here, no adjusted input and no target list. Tests that
// want a limit put limit_of above it.
Task sort_of(const Keys& keys, const Types& types, Task input, uint64_t work_mem = 0) {
  return task_of(MergeSort(keys, {}, {}, Sort::no_limit, work_mem), types, std::move(input));
}

Task limit_of(size_t limit, size_t offset, Task input) {
  Limit node;
  node.limit = literal(INT8, std::to_string(limit));
  node.offset = literal(INT8, std::to_string(offset));
  // Copied before the input is moved into the new task on the next line. A limit passes rows on as
  // they are, so it has the types of its input.
  Types types = *input.resultattrs;
  return task_of(node, types, std::move(input));
}

const Keys by_number = {SortItem::of(0, INT4, SortbyAsc, false)};

// Has a fixed seed, so two calls with the same count give the same rows, in blocks of 1000. `then`
// says what the source does after the last of them: end, fail or wait.
Task scattered_numbers(size_t count, Then then = Then::Ends) {
  std::mt19937_64 random(1);
  return source({INT4}, blocks_of({INT4}, random_rows(random, {INT4}, count, count + 1), 1000), then);
}

/// The files have no names any more, but the process's descriptors lead to them.
std::vector<std::filesystem::path> open_sort_files() {
  std::vector<std::filesystem::path> files;
  // A descriptor can be closed between the listing and the look at its link. With an error code,
  // read_symlink then gives an empty path, which doesn't match, instead of throwing.
  std::error_code closed_meanwhile;
  for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd"))
    if (std::filesystem::read_symlink(descriptor, closed_meanwhile).string().ends_with(".sort (deleted)"))
      files.push_back(descriptor);
  return files;
}

}  // namespace

// An entry starts with a byte that puts nulls before or after values, and the value follows with
// its highest byte first, changed so that comparing bytes compares keys.
TEST(SortEntries, HaveTheseBytes) {
  struct Case {
    ColumnType type;
    std::string value, slot;
    SortDirection direction = SortbyAsc;
    bool nullfirst = false;
  };
  // INT4 -1 is ffffffff, with its sign bit flipped 7fffffff, and inverted for a descending key
  // 80000000. The null byte isn't inverted: it is 00 for the null that comes first. Float 2.5 is
  // 40200000 and only has its sign bit flipped, while -2.5, c0200000, is inverted as a whole. Of a
  // long text the first 15 bytes are kept.
  for (const Case& c : std::vector<Case>{
           {INT4, "1", "0080000001"},
           {INT4, "-1", "0080000000", SortbyDesc},
           {INT4, "null", "0100000000"},
           {INT4, "null", "00ffffffff", SortbyDesc, true},
           {INT2, "-2", "017ffe", SortbyAsc, true},
           {BOOL, "t", "00fe", SortbyDesc},
           {FLOAT4, "2.5", "00c0200000"},
           {FLOAT4, "-2.5", "003fdfffff"},
           {FLOAT4, "-0", "0080000000"},
           {FLOAT4, "-nan", "00ffffffff"},
           {FLOAT4, "inf", "00fffffffe"},
           {FLOAT8, "-inf", "000000000000000000"},
           {INTERVAL, "1", "00800000000000000000004e94914f0000"},
           {DECIMAL, "0", "00018000000000000000000000000000"},
           {DECIMAL, "1", "00028000800100000000000000000000"},
           {DECIMAL, "-10000", "00007fff7fff80008000800080008000"},
           {DECIMAL, "nan", "00038000000000000000000000000000"},
           {BINARY, "ab", "009e9dffffffffffffffffffffffffff", SortbyDesc},
           {BINARY, "0123456789abcdefg", "00303132333435363738396162636465"},
       }) {
    Sort sort = Sort::of({SortItem::of(0, c.type, c.direction, c.nullfirst)});
    SortEntries entries = build_radix_sorting_data(sort, blocks_of({c.type}, {{cell(c.type, c.value)}})[0]);
    std::string hex;
    // One row and one key, so the entry of row 0 is just the slot under test. Each byte becomes
    // two hex digits.
    for (uint8_t byte : std::span(entries[0], sort.entry_size))
      hex += {"0123456789abcdef"[byte / 16], "0123456789abcdef"[byte % 16]};
    EXPECT_EQ(hex, c.slot) << c.value;
  }
}

// The rows are 30 days and 1 ns, 29 days, the least month count, 60 - 29 - 1 = 30 days, and the
// greatest month count. Sorted by length, their positions are 2, 1, 3, 0, 4. The extremes in
// nanoseconds exceed 64 bits, so the sum needs a wider type.
TEST(SortEntries, CountAMonthAsThirtyDays) {
  constexpr int64_t day = microseconds_per_day * 1000;
  MutableColumn column(INTERVAL);
  for (Interval length : {Interval{1, 0, 1}, {0, 29, 0}, {INT32_MIN, 0, 0}, {2, -29, -day}, {INT32_MAX, 0, 0}})
    column.push(length);
  Sort sort = Sort::of({SortItem::of(0, INTERVAL, SortbyAsc, false)});
  EXPECT_EQ(sort_common(sort, with_entries(sort, DataBlock::from_columns({column.task_as_column()}))),
            (std::vector<uint64_t>{2, 1, 3, 0, 4}));
}

TEST(SortEntries, OfAnAbsurdSizeAreAFault) {
  Sort sort = Sort::of({SortItem::of(0, BINARY, SortbyAsc, false)});
  // Two rows are needed: 2 * 2^63 wraps to 0 in 64 bits, so a check that looked only at the
  // product would let the size pass.
  DataBlock block = blocks_of({BINARY}, rows_from({BINARY}, {"b", "a"}))[0];
  sort.entry_size = uint64_t(1) << 63;  // two of them take no room at all
  EXPECT_EQ(failure([&] { build_radix_sorting_data(sort, block); }), "fault: the entries of a sort are too large");
}

TEST(MergeSort, AgreesWithAPlainSortForKeysOfAllTypes) {
  std::mt19937_64 random(1);
  // 156 is 12 times 13, so the first key goes through each of the 13 types 12 times. As 13 is odd,
  // a type meets both few and many distinct values, 6 times each.
  for (size_t round = 0; round < 156; round++) {
    Types types{ColumnType(round % 13), BINARY, DECIMAL, ColumnType(random() % 13), ColumnType(random() % 13)};
    Keys keys{random_key(random, types, 0)};
    // Up to four further keys from the other columns. A column may be drawn twice, and then its
    // second key can't decide anything.
    for (size_t more = random() % 5; more > 0; more--) keys.push_back(random_key(random, types, 1 + random() % 4));
    Rows rows = hard_rows(random, types, random() % 1200, round % 2 ? 5 : 30000);
    auto blocks = blocks_of(types, rows, 20 + random() % 400);
    // A block that has types but no rows, put anywhere from the front to the end. It must neither
    // end the input nor upset the sort.
    blocks.insert(blocks.begin() + random() % (blocks.size() + 1), DataBlock(std::make_shared<Types>(types)));
    PlanConfig config{.sort_concurrency = std::array{1u, 3u, 4u, 9u}[random() % 4]};
    // Names the keys in the message of any failure below, as the round alone doesn't tell them.
    SCOPED_TRACE(wire::write(keys));

    expect_sorted(keys, rows, rows_of(run_task(sort_of(keys, types, source(types, blocks)), config)));
    // The limit can be 0 and the offset, 0 or 7, can lie behind the last row, since the input may
    // be empty.
    size_t limit = random() % 100, offset = random() % 2 * 7;
    for (uint64_t work_mem : {uint64_t(0), ample_memory}) {
      Task plan = limit_of(limit, offset, sort_of(keys, types, source(types, blocks), work_mem));
      expect_sorted(keys, rows, rows_of(run_task(std::move(plan), config)), limit, offset);
    }
  }
}

TEST(MergeSort, PutsLongRunsTogetherFromSeveralPartitions) {
  std::mt19937_64 random(2);
  Types types{INT2, BINARY};
  Keys keys{SortItem::of(0, INT2, SortbyDesc, true), SortItem::of(1, BINARY, SortbyAsc, false, "utf8mb4_general_ci")};
  // With 300 distinct values in 50000 rows there are long stretches of ties, also across the
  // borders between partitions.
  Rows rows = hard_rows(random, types, 50000, 300);
  auto blocks = blocks_of(types, rows, 5000);
  PlanConfig config{.sort_concurrency = 5};

  auto sorted = run_task(sort_of(keys, types, source(types, blocks)), config);
  expect_sorted(keys, rows, rows_of(sorted));
  // The default batch_size of a PlanConfig, which blocks of output must not exceed.
  for (const DataBlock& block : sorted) EXPECT_LE(block.num_rows(), 4096u);
  for (uint64_t work_mem : {uint64_t(0), ample_memory}) {
    // The window of rows 19000 to 21999 begins and ends inside the sorted output, so whole blocks
    // before it are skipped and those at its edges are cut.
    Task plan = limit_of(3000, 19000, sort_of(keys, types, source(types, blocks), work_mem));
    expect_sorted(keys, rows, rows_of(run_task(std::move(plan), config)), 3000, 19000);
  }
}

TEST(MergeSort, TakesALargeBlockInParts) {
  std::mt19937_64 random(4);
  Rows rows = random_rows(random, {INT4}, 10000, 10000);
  // A lambda, because a task is moved into the plan and the input is needed twice. All 10000 rows
  // come as a single block.
  auto input = [&] { return source({INT4}, blocks_of({INT4}, rows, rows.size())); };
  auto sorted = run_task(sort_of(by_number, {INT4}, input()));
  expect_sorted(by_number, rows, rows_of(sorted));
  // 4096 + 4096 + 1808 rows make 10000.
  EXPECT_EQ(sorted.size(), 3u);
  expect_sorted(by_number, rows, rows_of(run_task(limit_of(50, 0, sort_of(by_number, {INT4}, input(), ample_memory)))),
                50);
}

TEST(MergeSort, KeepsLongRowsInSmallBlocks) {
  Types types{INT4, BINARY};
  // Eight of the texts make up full_block_text, so the 25 rows that pass the limit hold more than
  // three times that much. A single block with all of them would break the bound below.
  constexpr int32_t count = 26, limit = 25;
  auto text = [](int32_t number) { return std::string(full_block_text / 8, 'a' + number); };
  Rows rows;
  // 7 and 26 have no common factor, so i * 7 % 26 gives each number from 0 to 25 once and out of
  // order: 0, 7, 14, 21, 2 and so on.
  for (int32_t i = 0; i < count; i++)
    rows.push_back({MatValue{INT4, i * 7 % count}, cell(BINARY, text(i * 7 % count))});
  for (uint64_t work_mem : {uint64_t(0), ample_memory}) {
    Task input = source(types, blocks_of(types, rows, 20));
    int32_t next = 0;
    for (const DataBlock& block : run_task(limit_of(limit, 0, sort_of(by_number, types, std::move(input), work_mem)))) {
      // The last step of a merge may add a block's text from either side.
      EXPECT_LT(text_bytes(block, 0, block.num_rows()), 3 * full_block_text);
      // `next` runs on across blocks, so a row that is missing, doubled or out of place shifts the
      // expected text of the ones after it.
      for (size_t i = 0; i < block.num_rows(); i++)
        EXPECT_TRUE(block.column(1).typed_array<std::string_view>()[i] == text(next++)) << next;
    }
    EXPECT_EQ(next, limit);
  }
}

// A remote executor may send such a block.
TEST(TopNSort, AKeyOfAnotherTypeBehindTheCutoffIsAFault) {
  // The first block fills the limit of 1 and so sets a cutoff. The second claims to be part of an
  // INT4 column but holds an INT8 null, and must be refused rather than read as 32-bit integers.
  Task input = source({INT4}, {int4_block({2, 1}), DataBlock::from_columns({repeated(INT8, std::nullopt, 1)})});
  std::string error =
      failure([&] { run_task(limit_of(1, 0, sort_of(by_number, {INT4}, std::move(input), ample_memory))); });
  EXPECT_NE(error.find("a column of type INT8 holds no 32-bit integers"), error.npos) << error;
}

TEST(TopNSort, MergesNoFurtherWithoutAReader) {
  size_t added = 0;
  // Starts its child and returns at once. That drops the input, which closes the child's output.
  Task impatient = task([](PlanExecuteContext& ctx) -> Async<void> { co_await start_child(ctx); });
  // Begins to add only when its output is closed, so that the reader has surely gone. `added`
  // lives outside the coroutine and can still be read after that has been dropped in the middle of
  // its loop.
  impatient.add(task([&](PlanExecuteContext& ctx) -> Async<void> {
    while (!ctx.output.closed()) co_await GiveWay();
    Sort sort = Sort::of(by_number, {}, 100'000);
    DataBlock block = DataBlock::from_columns({repeated(INT4, Value{INT4, 1}, sorted_block_rows)});
    TopNSort top(ctx, sort, block.meta);
    for (; added < 20; added++) co_await top.add(block);
  }));
  run_task(std::move(impatient));
  EXPECT_LT(added, 20u);
}

TEST(MergeState, CutsPairsIntoPartitionsThatFollowEachOther) {
  std::mt19937_64 random(3);
  Sort sort = Sort::of(by_number);
  auto store = std::make_shared<BlockMgr>(std::make_shared<Types>(Types{INT4}), sort.entry_size);
  using Numbers = std::vector<int32_t>;
  // Makes a run of small blocks of 1 to 5 rows, so that partitions begin and end in the middle of
  // blocks as well. It doesn't sort: the numbers must be in ascending order.
  auto run_of = [&](const Numbers& numbers) {
    Rows rows;
    for (int32_t number : numbers) rows.push_back({MatValue{INT4, number}});
    SBlocks run;
    for (const DataBlock& block : blocks_of({INT4}, rows, 1 + random() % 5))
      run.append(store->add(with_entries(sort, block)));
    return run;
  };
  auto partitions = [&](const Numbers& left, const Numbers& right, size_t rows) {
    // The right run comes first in the list, as the state takes its left side from the back.
    return MergeState(sort, {run_of(right), run_of(left)}).get_partitions(rows);
  };
  auto ends = [&](const Numbers& left, const Numbers& right) {
    std::string text;
    for (const MergePartition& part : partitions(left, right, 3))
      text += std::to_string(part.left.end) + "," + std::to_string(part.right.end) + " ";
    return text;
  };
  // Merged, the runs are 1 2 3 | 4 5 10 | 11 12 13 | 14 20 21. The second part ends after 10, when
  // 4 numbers of the left and 2 of the right are used, hence "4,2".
  EXPECT_EQ(ends({1, 2, 3, 10, 11, 12, 13, 14}, {4, 5, 20, 21}), "3,0 4,2 7,2 8,4 ");
  EXPECT_EQ(ends({10, 20, 30, 40}, {1, 2, 3, 4, 5, 6, 7, 8}), "0,3 0,6 1,8 4,8 ");
  // Among equals the left run goes first: three fives from the left, then its last one with two
  // from the right, then the remaining two.
  EXPECT_EQ(ends({5, 5, 5, 5}, {5, 5, 5, 5}), "3,0 4,2 4,4 ");

  for (int round = 0; round < 500; round++) {
    // Either run may be empty, or both, which must give no partitions at all.
    Numbers left(random() % 20), right(random() % 20), all, joined;
    for (Numbers* run : {&left, &right}) {
      // `lowest` is drawn once for a run and the values lie within 8 of it, so the two runs
      // overlap in part and share many values.
      std::ranges::generate(*run, [&, lowest = random() % 8] { return lowest + random() % 8; });
      std::ranges::sort(*run);
    }
    std::ranges::merge(left, right, std::back_inserter(all));
    size_t rows = 1 + random() % 9;
    for (const MergePartition& part : partitions(left, right, rows)) {
      // A partition is full unless it is the last, which takes what is left.
      ASSERT_EQ(part.size(), std::min(rows, all.size() - joined.size()));
      std::merge(left.begin() + part.left.start, left.begin() + part.left.end, right.begin() + part.right.start,
                 right.begin() + part.right.end, std::back_inserter(joined));
    }
    // Merging part by part must give the same as merging the whole, which also shows that no row
    // is left out or taken twice.
    ASSERT_EQ(joined, all);
  }
}

TEST(MergeSort, SortsItsAdjustedInputAndSendsItsTargetList) {
  Types types{INT4, INT4};
  // The sort works on these two columns, a constant and the quotient, not on the input's. The key
  // names the quotient by index 1, counted from 0, while var(2) in the target list names the same
  // column counted from 1.
  ExprList adjusted{literal(BINARY, "x"), call("/(int4,int4)", {var(1, INT4), var(2, INT4)}, INT4)};
  for (uint64_t work_mem : {uint64_t(0), ample_memory}) {
    auto quotients = [&](const std::vector<std::string>& rows) {
      MergeSort node({SortItem::of(1, INT4, SortbyDesc, false)}, adjusted, ExprList{var(2, INT4)}, Sort::no_limit,
                     work_mem);
      Task input = source(types, blocks_of(types, rows_from(types, rows), 2));
      return numbers(run_task(limit_of(3, 0, task_of(node, {INT4}, std::move(input)))));
    };
    // The quotients are 2, 9, 1 and 4; in descending order, the limit of 3 leaves out the 1.
    EXPECT_EQ(quotients({"8|4", "9|1", "1|1", "8|2"}), std::vector({9, 4, 2}));
    EXPECT_EQ(quotients({}), std::vector<int32_t>());
    // The division by zero is in the last row, so it must fail the sort although enough rows for
    // the limit came before it.
    std::string error = failure([&] { quotients({"8|4", "9|1", "1|0"}); });
    EXPECT_NE(error.find("attempt to divide by zero"), error.npos) << error;
  }
}

TEST(MergeSort, UsesFilesUnlessTheWantedRowsFitItsMemory) {
  // An INT4 entry has 5 bytes, one for null and four for the number, and the column itself has 4
  // more.
  constexpr size_t row_width = 5 + 4;
  auto files = [](size_t limit, uint64_t work_mem) {
    size_t count = 0;
    // The count is taken while the input runs, so it shows the files that are opened before the
    // first row arrives.
    Task input = task([&](PlanExecuteContext&) -> Async<void> {
      count = open_sort_files().size();
      co_return;
    });
    input.resultattrs = std::make_shared<Types>(Types{INT4});
    run_task(limit_of(limit, 0, sort_of(by_number, {INT4}, std::move(input), work_mem)), {.sort_concurrency = 3});
    return count;
  };
  EXPECT_EQ(files(10, 10 * row_width), 0u);
  // 89 bytes are one too few for ten rows of 9, and three workers then open two files each.
  EXPECT_EQ(files(10, 10 * row_width - 1), 6u);
  // No rows fit even into no memory, so a limit of 0 opens no file.
  EXPECT_EQ(files(0, 0), 0u);
  EXPECT_TRUE(rows_of(run_task(limit_of(0, 0, sort_of(by_number, {INT4}, scattered_numbers(10))))).empty());
}

TEST(MergeSort, FailsWithItsInputOrItsFilesAndSendsNoRow) {
  // Any block that arrives turns into a fault with a text of its own, so the expected error also
  // proves that no row was sent before it.
  auto first_output = [](Task plan) {
    return failure([&] { run_task(std::move(plan), {}, [](DataBlock) { fault("a block came first"); }); });
  };
  for (uint64_t work_mem : {uint64_t(0), ample_memory})
    EXPECT_EQ(first_output(limit_of(5, 0, sort_of(by_number, {INT4}, scattered_numbers(3000, Then::Fails), work_mem))),
              "source failed");

  // The files may hold a part of the input of a sort worker, or all of it but no partition of the last phase.
  for (rlim_t bytes : {20'000, 100'000}) {
    ResourceLimit disk(RLIMIT_FSIZE, bytes);
    std::string error = first_output(sort_of(by_number, {INT4}, scattered_numbers(20000)));
    EXPECT_TRUE(error.ends_with(".sort\": File too large")) << error;
  }
  // The descriptors are closed on the way out of a failed sort too.
  EXPECT_EQ(open_sort_files().size(), 0u);
}

TEST(MergeSort, FailsIfItsLastRunCannotBeRead) {
  // Runs when a block arrives. Opening an entry of /proc/self/fd leads to the file although its
  // name is gone, so the sort's own files can be cut to nothing while it still reads them.
  auto empty_the_files = [](DataBlock) {
    std::error_code closed_meanwhile;
    for (const auto& file : open_sort_files()) std::filesystem::resize_file(file, 0, closed_meanwhile);
  };
  // 80000 rows are many more than the first blocks hold, so there is something left to read after
  // the files have been emptied.
  std::string error =
      failure([&] { run_task(sort_of(by_number, {INT4}, scattered_numbers(80000)), {}, empty_the_files); });
  EXPECT_TRUE(error.ends_with(".sort\": unexpected end of file")) << error;
}

TEST(MergeSort, LeavesNoFileWhenItsReaderStopsEarly) {
  EngineRT& runtime = EngineRT::get_instance();
  // With Ends the sort is stopped while it sends its result, with Waits while it still collects
  // its input.
  for (Then then : {Then::Ends, Then::Waits}) {
    uint64_t id = spawn_task(sort_of(by_number, {INT4}, scattered_numbers(80000, then)));
    // A block if the input ends; otherwise the time is up.
    EXPECT_EQ(failure([&] { runtime.task_next(id, then == Then::Ends ? 0 : 1); }) == "none", then == Then::Ends);
    while (open_sort_files().empty()) std::this_thread::sleep_for(1ms);
    // Must return only when the sort has let go of its files, as they are counted right after it.
    runtime.task_end(id);
    EXPECT_EQ(open_sort_files().size(), 0u);
  }
}

TEST(MergeSort, MergesOneBlockAtMostForAReaderThatHasGone) {
  constexpr size_t run_rows = 3 * sorted_block_rows;
  Sort sort = Sort::of(by_number);
  DataBlock sevens = DataBlock::from_columns({repeated(INT4, Value{INT4, 7}, run_rows)});
  auto store = std::make_shared<BlockMgr>(sevens.meta, sort.entry_size);
  SBlocks run;
  // Both sides of the merge are this same run of equal rows, which makes 6 * sorted_block_rows
  // rows in two partitions of run_rows.
  run.append(store->add(with_entries(sort, sevens)));
  auto merge = std::make_shared<const MergeState>(sort, Runs{run, run});

  for (bool reader_leaves : {false, true}) {
    auto result = std::make_shared<MergeResult>(store);
    // Filled by hand with what the workers of a sort share: the merge, its partitions, the number
    // of the next one to take and the place for results.
    GlobalSort worker;
    *worker.state = merge;
    *worker.partitions = std::make_shared<std::vector<MergePartition>>(merge->get_partitions(run_rows));
    *worker.next = std::make_shared<std::atomic<size_t>>(0);
    *worker.result = result;
    Channel<TaskOutput> output(1);
    // Dropping the receiver closes the output, as when a reader has gone, before the worker runs
    // at all.
    if (reader_leaves) output.receiver = {};
    run_task_into(task_of(std::move(worker), {INT4}), std::move(output.sender));
    EXPECT_EQ(MergeResult::merge_and_finalize({&result, 1}).at(0).total(),
              reader_leaves ? sorted_block_rows : 2 * run_rows);
  }
}

TEST(MergeSort, LogsItsPhasesAndACancel) {
  // Runs in a process of its own. The variable has to be set before the first log line, and _Exit
  // leaves without destructors or further output.
  auto run_sorts = [] {
    setenv("ENGINE_LOG", "engine::plan::sort::plan=info", 1);
    // One block that is dealt in three parts: two of them go to the first worker.
    DataBlock large = DataBlock::from_columns({repeated(INT4, Value{INT4, 7}, 3 * sorted_block_rows + 1)});
    run_task(sort_of(by_number, {INT4}, source({INT4}, {large})), {.sort_concurrency = 2});
    // Cancels the session and then sends an empty block, so that the sort above has something to
    // receive and notices the cancel.
    Task canceler = task([](PlanExecuteContext& ctx) -> Async<void> {
      ctx.session->cancel();
      co_await send(ctx, DataBlock());
    });
    canceler.resultattrs = std::make_shared<Types>(Types{INT4});
    run_task(limit_of(1, 0, sort_of(by_number, {INT4}, std::move(canceler), ample_memory)));
    std::_Exit(0);
  };
  auto line = [](const std::string& text) { return "[^\n]*] " + text + "\n"; };
  const std::string time = "[0-9.]+(n|µ|m)?s";
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a new process, whose log isn't set up yet
  // The pattern spans the whole of stderr from ^ to $, so a line too many fails the test as well.
  // The first three lines, two sorts and a merge, may come in any order.
  EXPECT_EXIT(run_sorts(), testing::ExitedWithCode(0),
              "^(" + line("local (sort: [01]|merge 0 of phase 1), time elapsed: " + time + " ") + "){3}" +
                  line("global partition of phase 0, time elapsed:" + time) +
                  line("global merge of phase 0, time elapsed:" + time) +
                  line("Session is marked canceled, break loop\\.\\.") + "$");
}

TEST(MergeSort, TravelsButItsWorkersDoNot) {
  // The entry size is the sum of the prefixes, 5 + 16 = 21. variant_columns counts keys rather
  // than columns: key 1 is the text. The limit is the largest 64-bit number, which is how no_limit
  // is written.
  std::string text =
      R"({"type":"MergeSort","sort":{"adjusted_input":null,"sort_columns":[)"
      R"({"col_idx":1,"col_type":"DATE","direction":"SortbyDesc","nullfirst":true,"collation":null,)"
      R"("constant_size":true,"prefix_size":5},)"
      R"({"col_idx":0,"col_type":"BINARY","direction":"SortbyAsc","nullfirst":false,"collation":"utf8mb4_bin",)"
      R"("constant_size":false,"prefix_size":16}],)"
      R"("variant_columns":[1],"entry_size":21,"limit":18446744073709551615},"work_mem_bytes":0,"target_list":null})";
  using Plan = std::unique_ptr<PlanNode>;
  Keys keys{SortItem::of(1, DATE, SortbyDesc, true), SortItem::of(0, BINARY, SortbyAsc, false, "utf8mb4_bin")};
  EXPECT_EQ(wire::write(sort_of(keys, {}, scattered_numbers(0)).plan), text);
  EXPECT_EQ(wire::write(wire::read<Plan>(text)), text);
  // Workers hold state shared within a process, so reading one from text must fail instead of
  // giving a worker without it.
  for (const char* worker : {R"({"type":"LocalSort","state":null})", R"({"type":"GlobalSort","id":1,"next":0})"})
    EXPECT_TRUE(failure([&] { wire::read<Plan>(worker); }).starts_with("This is a dummy deserializer"));
}

// Zeros inside a fraction stay, as in 1.005, and those at its end go, as in 1.5. Seconds are the
// largest unit, so 2000s isn't turned into minutes.
TEST(Stopwatch, WritesTimesExactlyInTheLargestUnit) {
  EXPECT_EQ(duration_text(0ns), "0ns");
  EXPECT_EQ(duration_text(999ns), "999ns");
  EXPECT_EQ(duration_text(1005ns), "1.005µs");
  EXPECT_EQ(duration_text(1500us), "1.5ms");
  EXPECT_EQ(duration_text(2000s), "2000s");
}
