/*
 * Checks how conditions on the columns of an index become the ranges that a cursor scans. ScanKeys
 * holds the conditions with a comparator for each index column, and eval_scan_ranges turns them
 * into ranges, which the fixed cases compare as text. A range may be wider than its conditions but
 * must not lose a row, nor may two ranges share one. The random test at the end checks this by
 * reading a table through its index and judging each row by a plain evaluation of the same
 * conditions.
 */
#include <gtest/gtest.h>

#include "fixtures/failure.hpp"
#include "fixtures/rows.hpp"
#include "plan/indexscan/index_reader.hpp"
#include "testing/tables/memory_table.hpp"

using namespace engine;
using enum ColumnType;
using enum BTStrategy;

namespace {

const std::string caseless = "utf8mb4_general_ci";

// Types without a branch of their own, such as INT2 and INT8, fall through to the integer
// comparator.
std::unique_ptr<ScanKeyComparator> comparator_for(ColumnType type) {
  if (type == BINARY) return std::make_unique<TextComparator>(caseless);
  if (type == DECIMAL) return std::make_unique<DecimalComparator>();
  if (type == DATE || type == TIMESTAMP) return std::make_unique<TemporalComparator>();
  if (type == FLOAT4 || type == FLOAT8) return std::make_unique<FloatComparator>();
  return std::make_unique<IntegerComparator>();
}

ScanKeys scan_keys(const Types& columns, std::vector<IndexScanKey> keys) {
  ScanKeys result{std::move(keys), {}};
  // A key's typs are those of the index columns, not of its arguments, which may differ: an INT8
  // argument can stand against an INT2 column. Columns count from 1.
  for (IndexScanKey& key : result.scankeys)
    for (uint64_t column : key.attnos) key.typs.push_back(columns[column - 1]);
  for (ColumnType type : columns) result.comparators.push_back(comparator_for(type));
  return result;
}

// With BTEqual the values are alternatives for one column, as in IN. With the other strategies
// there is one value for each column, compared as a row.
IndexScanKey key(std::vector<uint64_t> columns, BTStrategy strategy, std::vector<std::string> values,
                 ColumnType type = INT4) {
  IndexScanKey key{std::move(columns), {}, strategy, {}};
  for (const std::string& value : values) key.arguments.push_back(literal(type, value));
  return key;
}

/// "[5|3, 5)" for each range.
std::string ranges_text(const ScanKeys& keys) {
  auto key_text = [](IndexCursor::Key key) {
    Row row;
    for (const auto& value : key) row.push_back(materialize(value));
    return row_text(row);
  };
  Scope scope;
  std::string text;
  // The flag picks a character from the string: false gives a round bracket, true a square one. An
  // end without a bound has an empty key, so a scan of everything reads "(, )".
  for (const OneScanRange& range : keys.eval_scan_ranges(scope, {}))
    text += "(["[range.lower_inclusive] + key_text(range.lower) + ", " + key_text(range.upper) +
            ")]"[range.upper_inclusive];
  return text;
}

// A column narrows the range only while all columns before it are fixed by equality, so a key on
// column 2 alone gives "(, )". With 5 in column 1 and more than 3 in column 2, the range is "(5|3,
// 5]": the shorter upper key takes in whatever begins with 5.
TEST(ScanRanges, AreAsNarrowAsTheKeysAllow) {
  const Types ints = {INT2, INT4, INT4};
  const struct {
    // Equality lists are sorted, lose nulls and duplicates, and are intersected per column: {1, 2,
    // 3} with {2, 3} and less than 3 leaves 2. Lists on two columns are multiplied, with the first
    // column changing fastest.
    Types columns;
    // Arguments the column cannot hold are not wrapped: an INT2 is never above 70000, which gives
    // no range, and always below it, which gives no bound. The FLOAT8 0.1 becomes a slightly
    // larger FLOAT4, which itself exceeds 0.1, so its bound turns inclusive.
    std::vector<IndexScanKey> keys;
    // For (column 1, column 3) > (1, 2) the range is "[1, )". Column 2 lies between them in the
    // index, so only the 1 can be used, and it has to be inclusive because rows with 1 may still
    // pass through column 3.
    std::string ranges;
  } cases[] = {
      {ints, {}, "(, )"},
      {ints, {key({2}, BTEqual, {"1"})}, "(, )"},
      {ints, {key({1}, BTGreaterEqual, {"1"}), key({1}, BTLess, {"9"}), key({2}, BTEqual, {"1"})}, "[1, 9)"},
      {ints, {key({1}, BTGreater, {"7"}), key({1}, BTGreater, {"3"}), key({1}, BTGreaterEqual, {"7"})}, "(7, )"},
      {ints, {key({1}, BTLessEqual, {"9"}), key({1}, BTLess, {"9"})}, "(, 9)"},
      {ints, {key({1}, BTEqual, {"5"}), key({2}, BTGreater, {"3"})}, "(5|3, 5]"},
      {ints, {key({1}, BTEqual, {"3", "null", "1", "3"})}, "[1, 1][3, 3]"},
      {ints,
       {key({1}, BTEqual, {"1", "2"}), key({2}, BTEqual, {"5", "6"})},
       "[1|5, 1|5][2|5, 2|5][1|6, 1|6][2|6, 2|6]"},
      {ints, {key({1}, BTEqual, {"1", "2", "3"}), key({1}, BTEqual, {"2", "3"}), key({1}, BTLess, {"3"})}, "[2, 2]"},
      {ints, {key({1}, BTEqual, {"5"}), key({1}, BTGreater, {"5"}), key({2}, BTEqual, {"1"})}, ""},
      {ints, {key({1}, BTLess, {"null"})}, ""},
      {ints, {key({1}, BTEqual, {"null"})}, ""},
      {ints, {key({1}, BTGreater, {"70000"})}, ""},
      {ints, {key({1}, BTLess, {"70000"}), key({1}, BTGreater, {"-70000"})}, "(, )"},
      {ints, {key({1}, BTEqual, {"70000"})}, ""},
      {ints, {key({1}, BTEqual, {"5"}), key({2}, BTEqual, {"-4294967296"}, INT8)}, ""},
      {ints, {key({1}, BTEqual, {"70000", "1"})}, "[1, 1]"},
      {ints, {key({1, 2}, BTGreater, {"1", "2"}), key({1}, BTGreater, {"0"})}, "(1|2, )"},
      {ints, {key({1, 3}, BTGreater, {"1", "2"})}, "[1, )"},
      {{FLOAT4}, {key({1}, BTGreater, {"0.1"}, FLOAT8), key({1}, BTLess, {"0.5"}, FLOAT8)}, "[0.1, 0.5)"},
      {{FLOAT8}, {key({1}, BTEqual, {"2", "nan", "1"}, FLOAT4)}, "[1, 1][2, 2]"},
      {{DATE}, {key({1}, BTLess, {"-1"}, TIMESTAMP)}, "(, 0]"},
      {{DATE}, {key({1}, BTLess, {"5"}, TIMESTAMPTZ)}, "(, )"},
      {{TIMESTAMP}, {key({1}, BTGreater, {"-2147483648"}, DATE)}, "(-9223372036854775808, )"},
      {{BINARY}, {key({1}, BTEqual, {"a", "x"}, BINARY), key({1}, BTEqual, {"A", "x"}, BINARY)}, "[A, A][x, x]"},
      {{DECIMAL}, {key({1}, BTEqual, {"1.5", "-1", "-1.5"}, DECIMAL)}, "[-1.5, -1.5][-1, -1][1.5, 1.5]"},
  };
  for (const auto& test : cases)
    EXPECT_EQ(ranges_text(scan_keys(test.columns, test.keys)), test.ranges) << "case " << &test - cases;
}

TEST(ScanRanges, HoldNoMoreValuesThanACursorTakes) {
  std::vector<IndexScanKey> keys;
  for (uint64_t column = 1; column <= 16; column++) keys.push_back(key({column}, BTEqual, {"0"}));
  std::string of_sixteen = ranges_text(scan_keys(Types(17, INT4), keys));
  // Sixteen values are the most a key holds. If column 17 counted, its two values would make two
  // ranges; instead the text is the same as before.
  keys.push_back(key({17}, BTEqual, {"1", "2"}));
  EXPECT_EQ(ranges_text(scan_keys(Types(17, INT4), keys)), of_sixteen);
}

TEST(ScanRanges, Failures) {
  EXPECT_TRUE(failure([] {
                // Equality over several columns is refused, which is why the random keys below use
                // it with one column only.
                ranges_text(scan_keys({INT4, INT4}, {key({1, 2}, BTEqual, {"1", "2"})}));
              }).starts_with("index scankey not support BTEqual strategy of multi columns [IndexScanKey { attnos"));
  EXPECT_EQ(failure([] { ranges_text(scan_keys({INT4}, {key({1}, BTLess, {"1"}, DATE)})); }),
            "fault: not implemented: convert DATE(1) to integer");
  const Value number{INT4, 1}, text{BINARY, std::string_view("a")};
  EXPECT_EQ(failure([&] { IntegerComparator().cmp(number, text); }),
            "Unexpected arguments for IntegerComparator: Some(BINARY([97]))");
  EXPECT_EQ(failure([&] { TextComparator("klingon").cmp(text, text); }), "Invalid collation klingon");
  EXPECT_EQ(failure([&] { TextComparator(caseless).cmp(text, number); }),
            "TextComparator arguments' type should be slice, but got type BINARY and INT4");
}

// Random keys over random indexes, beside a look at every row.

struct Domain {
  // Cells are drawn from values in the column's type, arguments from the second list in the other
  // type.
  ColumnType column, argument;
  std::vector<std::string> values, arguments;
};
// The arguments go past what the column can hold or fall between its values. 65537 would equal the
// stored 1 if it were cut to 16 bits, and -86400000001 is a microsecond before day -1.
const Domain domains[] = {
    {INT2, INT8, {"-32768", "0", "1", "32767"}, {"-70000", "-32768", "0", "1", "2", "32767", "65537"}},
    {INT8, INT2, {"-1", "0", "1", "4294967296"}, {"-1", "0", "1", "2"}},
    {FLOAT4, FLOAT8, {"0.1", "0.7", "1", "-0"}, {"0.1", "0.7", "1", "0", "1e300", "-1e300"}},
    {DATE, TIMESTAMP, {"-1", "0", "1"}, {"-86400000001", "-1", "0", "1", "86400000000"}},
    {TIMESTAMP, DATE, {"-1", "0", "86400000000"}, {"-2147483648", "0", "1", "2147483647"}},
    {BINARY, BINARY, {"a", "A", "b", ""}, {"a", "A", "B", "c"}},
    {DECIMAL, DECIMAL, {"-1.5", "0", "10000"}, {"-1.5", "-1", "0", "10000"}},
};

/// Whether the row meets the key, as SQL has it.
bool meets(const Row& row, const IndexScanKey& key, const ScanKeys& keys) {
  // No value means unknown, because the cell or the argument is null.
  auto order = [&](size_t column, const Expr& argument) -> std::optional<int> {
    Cell value = argument->eval({});
    if (!row[column - 1] || !value) return std::nullopt;
    return keys.comparators[column - 1]->cmp(lend(*row[column - 1]), lend(*value));
  };
  // An unknown order is not equal to 0, so a null on either side does not match.
  if (key.strategy == BTEqual)
    return std::ranges::any_of(key.arguments, [&](const Expr& value) { return order(key.attnos[0], value) == 0; });
  // The first column that differs decides. For (1, 3) > (1, 2) the first sign is 0 and the second
  // is positive, which the strategy admits. An unknown sign also ends the loop, with false.
  for (size_t i = 0; i < key.attnos.size(); i++) {
    std::optional<int> sign = order(key.attnos[i], key.arguments[i]);
    if (sign != 0) return sign && (sign < 0 ? admits_less(key.strategy) : admits_greater(key.strategy));
  }
  return admits_equal(key.strategy);
}

// A table of 150 random rows with an index over its first three columns, and the same rows kept in
// memory to check against.
class RandomIndex {
 public:
  explicit RandomIndex(std::mt19937_64& random) : random_(random) {
    std::vector<TableColumn> columns;
    for (std::string name : {"a", "b", "c"}) {
      columns_.push_back(domains[random() % std::size(domains)]);
      types_.push_back(columns_.back().column);
      columns.push_back({name, types_.back(), caseless});
    }
    for (int32_t id = 0; id < 150; id++) {
      Row& row = rows.emplace_back();
      for (const Domain& domain : columns_) row.push_back(cell(domain.column, pick(domain.values)));
      // The id is the row's position in rows, so what a scan returns can be counted by row. It is
      // not part of the index.
      row.push_back(MatValue{INT4, id});
    }
    columns.push_back({"id", INT4});
    table = std::make_shared<MemoryTable>(columns, blocks_of({types_[0], types_[1], types_[2], INT4}, rows),
                                          TableIndexes{{"abc", {"a", "b", "c"}}});
  }

  ScanKeys random_keys() {
    std::vector<IndexScanKey> keys;
    for (uint64_t column = 1; column <= 3; column++)
      for (size_t i = random_() % 3; i > 0; i--) keys.push_back(random_key(column));
    return scan_keys(types_, keys);
  }

  Rows rows;
  SharedTable table;

 private:
  std::string pick(const std::vector<std::string>& values) {
    // One pick in twelve is null, for cells and arguments alike.
    return random_() % 12 ? values[random_() % values.size()] : "null";
  }

  IndexScanKey random_key(uint64_t first) {
    IndexScanKey key{{first}, {}, random_() % 2 ? BTEqual : BTStrategy(random_() % 5), {}};
    // Only a key that is not an equality goes on to later columns. It may skip one, such as b
    // between a and c.
    for (uint64_t column = first + 1; column <= 3 && key.strategy != BTEqual; column++)
      if (random_() % 2) key.attnos.push_back(column);
    // An equality repeats its one column one to four times, which gives that many alternatives;
    // the others get one argument per column.
    for (uint64_t column : key.strategy == BTEqual ? std::vector(1 + random_() % 4, first) : key.attnos)
      key.arguments.push_back(literal(columns_[column - 1].argument, pick(columns_[column - 1].arguments)));
    return key;
  }

  // Shared with the test, so that each index and key continues the same sequence; the generator
  // has to outlive this object.
  std::mt19937_64& random_;
  std::vector<Domain> columns_;
  Types types_;
};

TEST(ScanRanges, CoverEveryMatchingRowOnce) {
  std::mt19937_64 random(1);
  size_t matches = 0;
  for (int round = 0; round < 100; round++) {
    RandomIndex index(random);
    for (int i = 0; i < 100; i++) {
      IndexScan scan;
      scan.read_fields = {{"id", INT4}};
      // A reference into scan, which therefore has to stay in place while the reader and the
      // checks below use it.
      const ScanKeys& keys = scan.scankeys.emplace(index.random_keys());
      auto cursor = index.table->open_index("abc");
      cursor->set_read_fields(scan.read_fields);
      IndexReader reader(scan, std::move(cursor));
      // Fetches until nothing more comes; the rows gather in the reader, and take_block then hands
      // them over together.
      for (reader.seek({}); reader.fetch() > 0;) continue;

      std::vector<int> reads(index.rows.size());
      for (int32_t id : numbers({reader.take_block()})) reads[id]++;
      for (size_t id = 0; id < reads.size(); id++) {
        bool wanted = std::ranges::all_of(keys.scankeys, [&](auto& key) { return meets(index.rows[id], key, keys); });
        matches += wanted;
        // A matching row must be read exactly once. Another row may be read once, as ranges can be
        // too wide, but a second read means that ranges overlap.
        ASSERT_TRUE(reads[id] == 1 || (reads[id] == 0 && !wanted))
            << row_text(index.rows[id]) << " is read " << reads[id] << " times for " << wire::debug(keys);
      }
    }
  }
  // Keeps the test from passing on keys that hardly match: 100 indexes with 100 scans over 150
  // rows make 1,500,000 checks.
  EXPECT_GT(matches, 100'000);
}

}  // namespace
