// Every operation on columns is compared with the same operation on a plain list of optional values.

#include <gtest/gtest.h>
#include <unistd.h>

#include <random>
#include <set>

#include "collation/ctype_lib.hpp"
#include "column/column_io.hpp"
#include "column/data_block.hpp"
#include "column/murmur_hash.hpp"
#include "column/mutable_column.hpp"
#include "column/short_bytes.hpp"
#include "column/spill_file.hpp"
#include "fixtures/failure.hpp"
#include "scope.hpp"

using namespace engine;

namespace {

using Rows = std::vector<std::optional<MatValue>>;

// A column beside the plain rows it must hold. Tests apply an operation to both and compare, so
// rows[i] has to stay the expected value of column.row(i), with nullopt for a null.
struct Sample {
  Column column;
  Rows rows;
};

// The seed is fixed, so a repeated run draws the same samples. The tests share this one generator,
// so running a selection of them changes what each one draws.
std::mt19937 random_bits(1);
// Gives 0 to end - 1. The end must not be zero, as that would be a division by zero, so callers
// that draw a row number first rule out an empty sample.
size_t below(size_t end) { return random_bits() % end; }

// Calls the lambda with the payload type T that belongs to the column type. Texts are 0 to 19
// copies of one letter, so an empty text occurs beside nulls. An interval mixes signs. The
// generator yields 32 bits, so an eight-byte integer comes out non-negative and a bool is almost
// always true.
MatValue random_value(ColumnType type) {
  return visit(kind_of(type), [&]<class T>() -> MatValue {
    if constexpr (std::is_same_v<T, std::string_view>)
      return {type, std::string(below(20), char('a' + below(26)))};
    else if constexpr (std::is_same_v<T, Interval>)
      return {type, Interval{int32_t(below(100)), -int32_t(below(100)), int64_t(random_bits())}};
    else
      return {type, T(random_bits())};
  });
}

Rows random_rows(ColumnType type, size_t count) {
  // Drawn once for the whole list: either no nulls, or about 30 in 100. About half of the lists
  // thus have no null at all, which covers columns without a validity bitmap.
  size_t nulls = below(2) * 30;
  Rows rows;
  for (size_t i = 0; i < count; i++)
    rows.push_back(below(100) < nulls ? std::nullopt : std::optional(random_value(type)));
  return rows;
}

// Adds the rows one at a time, so the operations on whole columns and ranges that the tests check
// take no part in making their input.
Column column_of(ColumnType type, const Rows& rows) {
  MutableColumn builder(type);
  for (const auto& row : rows) fill_builder_with_value(builder, lend(row));
  return builder.task_as_column();
}

/// A column of its own or a part of a longer one.
Sample random_sample(ColumnType type, size_t count) {
  // Half of the samples start at row 0. The others start at row 3, inside the first word of bits,
  // or at row 70, which is bit 6 of the second word. With before 70, count 65 and behind 5, a
  // column of 140 rows is built and rows 70 to 134 are kept.
  size_t before = std::array{0, 0, 3, 70}[below(4)], behind = below(2) * 5;
  Rows rows = random_rows(type, before + count + behind);
  Column column = column_of(type, rows).slice(before, count);
  return {column, Rows(rows.begin() + before, rows.begin() + before + count)};
}

/// Calls `test(sample)` for columns of every type, of lengths around the 64 rows of a word of bits.
template <class Test>
void for_samples(Test test) {
  // The lengths are empty, single, one short of a word, a full word, one more, and two words plus
  // one. Start and nulls are random, so each length gets four rounds, which makes 24 samples for a
  // type.
  for (size_t type = 0; type < std::size(kinds); type++)
    for (size_t count : {0, 1, 63, 64, 65, 129})
      for (int round = 0; round < 4; round++) test(random_sample(ColumnType(type), count));
}

// Besides the values, this checks that a validity bitmap exists exactly when there is a null. An
// operation that drops the last null must therefore drop the bitmap too.
void expect_rows(const Column& column, const Rows& rows) {
  Rows found;
  for (size_t i = 0; i < column.len(); i++) found.push_back(materialize(column.row(i)));
  EXPECT_TRUE(found == rows) << column.debug_text();
  size_t nulls = std::count(rows.begin(), rows.end(), std::nullopt);
  EXPECT_EQ(column.null_count(), nulls);
  EXPECT_EQ(bool(column.validity()), nulls > 0);
}

}  // namespace

TEST(Column, KeepsTheRowsOfAFilter) {
  for_samples([](Sample sample) {
    // The filter gets up to 69 rows in front that are sliced off again, so its bits and those of
    // the sample start at unrelated positions within their words.
    size_t count = sample.rows.size(), before = below(70);
    for (size_t percent : {0, 1, 50, 97, 100}) {
      Rows filter = random_rows(ColumnType::BOOL, before + count);
      // Random bools are nearly always true, so the payloads are drawn again with the wanted share
      // of true. Nulls stay, and a null in the filter must drop its row just like false.
      for (auto& row : filter)
        if (row) row->payload = below(100) < percent;
      Rows expected;
      for (size_t i = 0; i < count; i++)
        if (filter[before + i] && std::get<bool>(filter[before + i]->payload)) expected.push_back(sample.rows[i]);
      // A copy, because shrink works in place and the sample is needed again for the next
      // percentage.
      Column column = sample.column;
      column.shrink(column_of(ColumnType::BOOL, filter).slice(before, count));
      expect_rows(column, expected);
    }
  });
}

TEST(Column, GathersRowsByNumber) {
  for_samples([](Sample sample) {
    // An empty sample has no valid row number, so its list stays empty. Otherwise up to 199
    // numbers are drawn, which may be more than the sample has rows.
    std::vector<uint64_t> numbers(sample.rows.empty() ? 0 : below(200));
    Rows expected;
    // Draws the number, stores it in the list and uses it as an index at once. Numbers may repeat
    // and come in any order.
    for (uint64_t& number : numbers) expected.push_back(sample.rows[number = below(sample.rows.size())]);
    expect_rows(sample.column.permute(numbers), expected);

    // One past the last row, or 0 for an empty sample. A single bad number at the end of a valid
    // list must make the whole call fail.
    numbers.push_back(sample.rows.size());
    EXPECT_NE(failure([&] { sample.column.permute(numbers); }), "none");
  });
}

TEST(Column, AppendsRowsWithoutChangingOtherHolders) {
  for_samples([](Sample sample) {
    std::vector<Sample> sources;
    std::vector<const Column*> columns;
    // Sources have at least one row, since a row number is drawn from each below.
    for (int i = 0; i < 3; i++) sources.push_back(random_sample(sample.column.atttype, 1 + below(100)));
    // The addresses are taken once the vector is complete. Taken while it still grew, they would
    // dangle after a reallocation.
    for (const Sample& source : sources) columns.push_back(&source.column);
    Rows expected = sample.rows;
    std::vector<IndexPair> pairs;
    for (size_t i = 0; i < 100; i++) {
      // A pair names a source by its place in columns, and then a row of it. Consecutive pairs may
      // jump between the three sources.
      uint32_t source = below(3), row = below(sources[source].rows.size());
      pairs.push_back({source, row});
      expected.push_back(sources[source].rows[row]);
    }
    std::optional<Column> other_holder;
    // With 0 nobody else holds the data, with 1 a copy does, and with 2 a slice over the same
    // rows.
    if (size_t shared = below(3))
      other_holder = shared == 1 ? sample.column : sample.column.slice(0, sample.rows.size());
    // The move gives up the sample's own hold. Without it the column would have a second holder in
    // every round, and appending as the sole holder would go untested.
    Column column = std::move(sample.column);
    column.merge(pairs, columns);
    expect_rows(column, expected);
    if (other_holder) expect_rows(*other_holder, sample.rows);
  });
}

TEST(Column, GrowsInPlaceWhileItHasOneHolder) {
  Column column(ColumnType::INT8),
      source = column_of(ColumnType::INT8, Rows(100, MatValue{ColumnType::INT8, int64_t(7)}));
  const Column* sources[] = {&source};
  // Value-initialised pairs name source 0 and row 0, so each one appends another 7.
  std::vector<IndexPair> pairs(100);
  column.merge(pairs, sources);
  column.merge(pairs, sources);
  // The column now has 200 rows. One more row must fit into the room that the earlier growth left,
  // so the address has to stay.
  auto* place = column.typed_array<int64_t>().data();
  column.merge({pairs.data(), 1}, sources);
  EXPECT_EQ(column.typed_array<int64_t>().data(), place);
  // The copy is a second holder of the same memory. The next append, though just as small, must
  // move to memory of its own or the copy would see it.
  Column copy = column;
  column.merge({pairs.data(), 1}, sources);
  EXPECT_NE(column.typed_array<int64_t>().data(), place);
}

TEST(MutableColumn, TakesRangesAndMergesTwoSides) {
  for_samples([](Sample left) {
    ColumnType type = left.column.atttype;
    Sample right = random_sample(type, 100);
    MutableColumn builder(type);
    Rows expected;
    // Both ends are cut to the rows there are, because a range may reach past the end of its
    // column. With 100 rows, start 80 and count 50, rows 80 to 99 are expected.
    auto expect = [&](const Rows& rows, size_t from, size_t to) {
      expected.insert(expected.end(), rows.begin() + std::min(from, rows.size()),
                      rows.begin() + std::min(to, rows.size()));
    };
    size_t start = below(100), count = below(100);
    builder.extend_column_range(right.column, start, count);
    expect(right.rows, start, start + count);
    builder.extend_column(left.column);
    expect(left.rows, 0, left.rows.size());

    std::vector<uint8_t> choices;
    // The merge starts in the middle of the left side and at row 10 of the right one, so both
    // start numbers matter. An empty left side leaves the list of choices empty.
    size_t next_left = left.rows.size() / 2, next_right = 10;
    size_t left_start = next_left;
    while (next_left < left.rows.size() && next_right < 100) {
      choices.push_back(below(2));
      // 1 takes the next row of the left side and 0 that of the right. Each side advances only
      // when chosen.
      expected.push_back(choices.back() ? left.rows[next_left++] : right.rows[next_right++]);
    }
    builder.merge_column(left.column, left_start, right.column, 10, choices);
    // A side that nobody chooses may start anywhere. The other one must have the rows.
    choices.assign(left.rows.size(), 1);
    builder.merge_column(left.column, 0, right.column, 1000, choices);
    expect(left.rows, 0, left.rows.size());
    // This asks for one more left row than there is. The builder for it is a fresh one, so the
    // failure can't disturb the rows gathered so far.
    choices.push_back(1);
    EXPECT_NE(failure([&] { MutableColumn(type).merge_column(left.column, 0, right.column, 0, choices); }), "none");

    // 70 nulls in one call cross at least one border between words of bits. Resizing the expected
    // rows adds empty optionals, which are nulls.
    builder.push_nulls(70);
    expected.resize(expected.size() + 70);
    MatValue value = random_value(type);
    fill_builder_with_value(builder, lend(value), 3);
    expected.resize(expected.size() + 3, value);
    expect_rows(builder.task_as_column(), expected);
    // The first call took the rows away, so a second one must give an empty column and not the
    // same rows again.
    expect_rows(builder.task_as_column(), {});
  });
}

// Whole columns must agree in their kind of storage, so an INT4 column may become dates: 5 turns
// into the date 5. Single values must have the builder's very type, and the same 5 given as an
// INT4 value is refused.
TEST(MutableColumn, TakesRowsOfItsKindAndValuesOfItsType) {
  Column numbers = column_of(ColumnType::INT4, {MatValue{ColumnType::INT4, 5}});
  MutableColumn dates(ColumnType::DATE), bits(ColumnType::BOOL), decimals(ColumnType::DECIMAL);
  dates.extend_column(numbers);
  expect_rows(dates.task_as_column(), {MatValue{ColumnType::DATE, 5}});
  // The list of rows is empty and the call must fail all the same, so the check concerns the
  // columns and not the rows copied.
  EXPECT_NE(failure([&] { bits.extend_indexed_column(numbers, {}); }), "none");
  EXPECT_EQ(failure([&] {
              fill_builder_with_value(dates, Value{ColumnType::INT4, 5});
            }),
            "fault: unexpected value type: INT4(5)");
  // The message shows binary data as a list of byte values, where 97 is the letter a.
  EXPECT_EQ(failure([&] {
              fill_builder_with_value(decimals, Value{ColumnType::BINARY, "a"});
            }),
            "fault: Got unexpected value:BINARY([97])");
}

TEST(MutableColumn, TooMuchTextIsAnErrorAndNoFault) {
  // One text of 2^20 bytes, gathered 2048 times, makes 2^31 = 2147483648 bytes, a single byte
  // above the limit. The message has no "fault: " in front, unlike those of the misuse above.
  Column text = repeated(ColumnType::BINARY, Value{ColumnType::BINARY, std::string_view(std::string(1 << 20, 'x'))}, 1);
  EXPECT_EQ(failure([&] { text.permute(std::vector<uint64_t>(2048, 0)); }),
            "offset overflow: the texts or decimals in one column of a block exceed 2147483647 bytes");
}

TEST(DataBlock, FiltersAllColumnsOrTouchesNone) {
  Column numbers = column_of(ColumnType::INT4, random_rows(ColumnType::INT4, 4));
  Column texts = column_of(ColumnType::BINARY, random_rows(ColumnType::BINARY, 4));
  auto bit = [](bool value) { return MatValue{ColumnType::BOOL, value}; };
  Column all = column_of(ColumnType::BOOL, Rows(4, bit(true)));
  // Keeps rows 0 and 3, as the null counts like false.
  Column some = column_of(ColumnType::BOOL, {bit(true), std::nullopt, bit(false), bit(true)});

  DataBlock block = DataBlock::from_columns({numbers, texts});
  block.shrink_unordered(all);
  // A filter that keeps everything must leave the block sharing its memory with the original
  // column, so nothing was copied.
  EXPECT_EQ(block.column(0).typed_array<int32_t>().data(), numbers.typed_array<int32_t>().data());
  block.shrink_unordered(some);
  expect_rows(block.column(1), {materialize(texts.row(0)), materialize(texts.row(3))});

  // Neither column has been filled in yet, so the filter has nothing to shrink but the row count,
  // which must still go from 4 to 2.
  SparseDataBlock sparse{{std::nullopt, std::nullopt}, 4};
  sparse.shrink(some);
  EXPECT_EQ(sparse.tuples, 2u);
}

TEST(DataBlock, RepeatsAndSlicesRows) {
  for_samples([](Sample sample) {
    if (sample.rows.empty()) return;
    size_t row = below(sample.rows.size()), count = below(70);
    expect_rows(repeat_row_as_columns({&sample.column, 1}, row, count)[0], Rows(count, sample.rows[row]));
    // Runs from 0 up to the rows left from this one on. With 65 rows and row 60 that is 0 to 5,
    // and the check below asks for 6.
    size_t len = below(sample.rows.size() - row + 1);
    expect_rows(slice_columns({&sample.column, 1}, row, len)[0],
                Rows(sample.rows.begin() + row, sample.rows.begin() + row + len));
    EXPECT_NE(failure([&] { sample.column.slice(row, sample.rows.size() - row + 1); }), "none");
  });
}

TEST(Column, EstimatesItsMemory) {
  Rows ten(10, MatValue{ColumnType::INT4, 1});
  ten[3] = std::nullopt;
  // Ten numbers of four bytes take 40, and the validity bits of ten rows take two more bytes.
  EXPECT_EQ(column_of(ColumnType::INT4, ten).estimate_mem_size(), 42u);
  // A text column keeps one offset more than it has rows, so an empty one still counts four bytes.
  EXPECT_EQ(Column(ColumnType::BINARY).estimate_mem_size(), 4u);
}

// Hashes.

TEST(MurmurHash, AgreesWithThePublishedFunction) {
  // The check that the function's author publishes a value for: it covers keys of 0 to 255 bytes.
  std::string key, hashes;
  for (int i = 0; i < 256; i++) {
    // Round i hashes the bytes 0 to i - 1 with the seed 256 - i, and the key grows by one byte
    // afterwards.
    uint64_t hash = murmur_hash(key, 256 - i);
    hashes.append(reinterpret_cast<char*>(&hash), 8);
    key += char(i);
  }
  // The 256 hashes make a text of 2048 bytes. Its own hash, cut to the low 32 bits, is the check
  // value, so a mistake at one key length would show here.
  EXPECT_EQ(uint32_t(murmur_hash(hashes, 0)), 0x1F0D3804u);
}

TEST(ShortBytes, AreEqualOnlyIfEveryByteIs) {
  for (size_t size = 0; size < 40; size++) {
    std::vector<char> a(size, 'x'), b = a;  // of their exact size, so that the sanitizer sees a read beyond them
    auto equal = [&] { return equal_bytes({a.data(), a.size()}, {b.data(), b.size()}); };
    EXPECT_TRUE(equal());
    for (char& byte : b) {
      // One byte differs at a time and is put back afterwards, so a difference at each position
      // has to be noticed on its own.
      byte = '\xf8';
      EXPECT_FALSE(equal()) << size;
      byte = 'x';
    }
    // The common bytes are equal and the extra one is zero, so the length alone must tell the two
    // apart.
    b.push_back('\0');
    EXPECT_FALSE(equal());
  }
}

TEST(Column, HashesTheBytesOfItsRows) {
  for_samples([](Sample sample) {
    // The value already in a slot is the seed for its row, and the hash replaces it.
    std::vector<uint64_t> hashes(sample.rows.size(), 137);
    sample.column.into_hashes(nullptr, hashes);
    for (size_t i = 0; i < hashes.size(); i++) {
      std::optional<std::string> expected;
      if (sample.rows[i])
        expected = std::visit(
            []<class T>(const T& payload) {
              // Texts hash by their characters, other values by the bytes they occupy in memory. A
              // null hashes like an empty text.
              if constexpr (std::is_same_v<T, std::string>)
                return payload;
              else
                return std::string(reinterpret_cast<const char*>(&payload), sizeof payload);
            },
            sample.rows[i]->payload);
      EXPECT_EQ(hashes[i], murmur_hash(expected.value_or(""), 137));
    }
  });
}

TEST(Column, HashesTextsAlikeThatACollationCallsEqual) {
  // The first row is a null. Its hash must be that of an empty text under each collation, so it is
  // left out when the different hashes are counted.
  Rows rows(1);
  for (const char* text : {"e", "\u00e9", "E", "e "}) rows.push_back(MatValue{ColumnType::BINARY, text});
  Column texts = column_of(ColumnType::BINARY, rows);
  struct {
    const char* collation;
    size_t different;
  } cases[] = {{"utf8mb4_general_ci", 1}, {"utf8mb4_unicode_ci", 1}, {"utf8mb4_0900_as_cs", 4}};
  for (auto& [name, different] : cases) {
    auto* collation = collation::get_collation_by_name(name);
    std::vector<uint64_t> hashes(rows.size(), 137);
    texts.into_hashes(collation, hashes);
    EXPECT_EQ(hashes[0], murmur_hash("", 137));
    EXPECT_EQ(std::set(hashes.begin() + 1, hashes.end()).size(), different) << name;
  }
}

// The binary stream.

namespace {

// Also checks that the writer reports exactly as many bytes as reached the sink. The bytes are
// copied out because the buffer ends with this call.
std::vector<uint8_t> written(const auto& record) {
  Buffer buffer;
  MemorySink sink(buffer);
  size_t size = record.generic_write(sink);
  EXPECT_EQ(size, buffer.size());
  return {buffer.data(), buffer.data() + buffer.size()};
}

/// A number of eight bytes.
std::string u64(uint64_t number) { return {reinterpret_cast<char*>(&number), 8}; }
std::string u32(uint32_t number) { return {reinterpret_cast<char*>(&number), 4}; }

std::vector<uint8_t> bytes_of(std::string_view text) { return {text.begin(), text.end()}; }

// The counter lives inside the callback, so each file object counts its names from 0 again.
SpillFile new_file() {
  return SpillFile([number = 0]() mutable { return "column_test." + std::to_string(number++); });
}

/// Reads the bytes back from a file.
struct File {
  // Must stay in front of the stream. Members are initialised in the order of their declaration,
  // and the stream is made from an append to this file.
  SpillFile file = new_file();
  SpillFile::Reader stream;

  explicit File(std::span<const uint8_t> bytes)
      : stream(file, file.append([&](ByteSink& out) { out.write(bytes.data(), bytes.size()); })) {}
};

/// Two rows: 7 and "ab", null and "xyz".
DataBlock small_block() {
  return DataBlock::from_columns(
      {column_of(ColumnType::INT4, {MatValue{ColumnType::INT4, 7}, std::nullopt}),
       column_of(ColumnType::BINARY, {MatValue{ColumnType::BINARY, "ab"}, MatValue{ColumnType::BINARY, "xyz"}})});
}
// Type code, number of validity bits, those bits, number of values, values. The bits 01 say that
// row 0 is there and row 1 is null, and the null still takes four zero bytes. A column without
// nulls writes 0 bits and no bitmap.
const std::string number_record = "\3" + u64(2) + "\1" + u64(2) + u32(7) + u32(0);
// Texts have their offsets first: three for two rows, so the texts are bytes 0 to 1 and 2 to 4.
// Then come the length and the bytes, and the validity at the end. The code \15 is octal for 13.
const std::string text_record = "\15" + u64(3) + u32(0) + u32(2) + u32(5) + u64(5) + "abxyz" + u64(0);

}  // namespace

TEST(Stream, HasTheLayoutThatPeersSend) {
  std::vector<uint8_t> expected = bytes_of(u64(2) + number_record + text_record);
  EXPECT_EQ(written(small_block()), expected);
  auto bit = [](bool value) { return MatValue{ColumnType::BOOL, value}; };
  // Bools are packed into bits from the lowest up. True, null, false has the validity 101, which
  // is 5, and the values 001, which is 1.
  EXPECT_EQ(written(column_of(ColumnType::BOOL, {bit(true), std::nullopt, bit(false)})),
            bytes_of("\1" + u64(3) + "\5" + u64(3) + "\1"));
  EXPECT_EQ(written(Column(ColumnType::BOOL)), bytes_of("\1" + u64(0) + u64(0)));
  EXPECT_EQ(written(Column(ColumnType::INT4)), bytes_of("\3" + u64(0) + u64(0)));
  // Even without rows, one offset of 0 is written.
  EXPECT_EQ(written(Column(ColumnType::BINARY)), bytes_of("\15" + u64(1) + u32(0) + u64(0) + u64(0)));
}

TEST(Stream, GivesBackWhatWasWritten) {
  SpillFile file = new_file();
  for_samples([&](Sample sample) {
    size_t bytes = 0;
    // The samples go into one file one after another, so the extent has to lead the reader to the
    // right record.
    SpillFile::Extent record = file.append([&](ByteSink& out) { bytes = sample.column.generic_write(out); });
    EXPECT_EQ(record.len, bytes);
    SpillFile::Reader in(file, record);
    Column column(sample.column.atttype);
    column.generic_read(in);
    EXPECT_EQ(in.left(), 0u);
    expect_rows(column, sample.rows);
    // What was read can be appended to, also where it was a part of a longer column.
    const Column* source = &sample.column;
    // One pair, which names row 0 of the sample, or none if the sample is empty.
    std::vector<IndexPair> pairs(std::min<size_t>(1, sample.rows.size()));
    column.merge(pairs, {&source, 1});
    Rows expected = sample.rows;
    if (!pairs.empty()) expected.push_back(sample.rows[0]);
    expect_rows(column, expected);
  });
}

TEST(Stream, CutAnywhereEndsInAnErrorOrBeforeTheBlock) {
  std::vector<uint8_t> whole = written(small_block());
  for (size_t size = 0; size < whole.size(); size++) {
    std::span<const uint8_t> part(whole.data(), size);
    // The first eight bytes of a block are its number of columns. A stream that ends before they
    // are complete counts as finished and gives no block, while a cut from byte 8 on is an error.
    std::string expected = size < 8 ? "none" : "failed to fill whole buffer";
    MemorySource memory(part);
    EXPECT_EQ(failure([&] { EXPECT_FALSE(DataBlock::from_reader(memory)); }), expected) << size;
    DataBlock block = small_block();
    File file(part);
    EXPECT_EQ(failure([&] { block.generic_read(file.stream); }), expected) << size;
    // Whether the read failed or found the end, the block must still have its former rows.
    EXPECT_EQ(written(block), whole);
  }
}

TEST(Stream, RefusesWrongCountsAndOffsets) {
  const std::string short_read = "failed to fill whole buffer", no_type = "fault: no column type has the code ",
                    validity = "validity mask length must match the number of values",
                    offsets = "offsets must not exceed the values length";
  // All bits set. In the list below, huge / 4 + 2 is 2^62 + 1, and that many offsets of four bytes
  // come to 2^64 + 4, which wraps round to 4 in 64 bits. The count must be refused before such a
  // product is used.
  const uint64_t huge = ~uint64_t(0);
  // Each record breaks one thing: the type, a count, an offset or the validity length. In the last
  // one two offsets mean one row, but the mask claims two bits.
  struct {
    std::string record, failure;
  } cases[] = {
      {std::string(1, '\0'), no_type + "0"},
      {"\16", no_type + "14"},
      {"\4" + u64(0) + u64(0), "The column type should be BINARY, but got INT8"},
      {"\15" + u64(0), short_read},
      {"\15" + u64(huge), short_read},
      {"\15" + u64(huge / 4 + 2), short_read},
      {"\15" + u64(2) + u32(0) + u32(1) + u64(huge), short_read},
      {"\15" + u64(2) + u32(0) + u32(1) + u64(1) + "a" + u64(huge), short_read},
      {"\15" + u64(2) + u32(0) + u32(6) + u64(5) + "abxyz" + u64(0), offsets},
      {"\15" + u64(2) + u32(0) + u32(-1) + u64(5) + "abxyz" + u64(0), offsets},
      {"\15" + u64(2) + u32(-1) + u32(5) + u64(5) + "abxyz" + u64(0), short_read},
      {"\15" + u64(3) + u32(0) + u32(5) + u32(2) + u64(5) + "abxyz" + u64(0), short_read},
      {"\15" + u64(2) + u32(0) + u32(5) + u64(5) + "abxyz" + u64(2) + "\3", validity},
  };
  for (const auto& [record, expected] : cases) {
    auto bytes = bytes_of(record);
    Column column(ColumnType::BINARY);
    MemorySource memory(bytes);
    EXPECT_EQ(failure([&] { column.generic_read(memory); }), expected);
    // The same bytes must fail with the same words from a file as from memory, also in a column
    // whose first read has just failed.
    File file(bytes);
    EXPECT_EQ(failure([&] { column.generic_read(file.stream); }), expected);
  }
  // The count promises 2^64 - 1 columns and one follows. The reader must run into the end of the
  // bytes and not make room for the promised number first.
  auto bytes = bytes_of(u64(huge) + number_record);
  MemorySource memory(bytes);
  EXPECT_EQ(failure([&] { DataBlock::from_reader(memory); }), short_read);
}

TEST(Stream, RefusesColumnsOfUnequalLength) {
  // The numbers have one row and the texts two. Each record is well formed by itself, so only a
  // comparison of the columns can find this.
  auto bytes = bytes_of(u64(2) + "\3" + u64(0) + u64(1) + u32(7) + text_record);
  const char* expected = "the columns of a block must have the same number of rows";
  MemorySource first(bytes), second(bytes);
  EXPECT_EQ(failure([&] { DataBlock::from_reader(first); }), expected);
  EXPECT_EQ(failure([&] { small_block().generic_read(second); }), expected);
}

/// Whatever a damaged stream still gives can be read without touching foreign memory, which the sanitizers watch.
TEST(Stream, SurvivesDamage) {
  std::vector<Column> columns;
  for (size_t type = 0; type < std::size(kinds); type++) columns.push_back(random_sample(ColumnType(type), 9).column);
  const std::vector<uint8_t> whole = written(DataBlock::from_columns(columns));
  for (int round = 0; round < 5000; round++) {
    std::vector<uint8_t> damaged = whole;
    for (int i = 0; i < 3; i++) damaged[below(damaged.size())] = uint8_t(random_bits() >> below(8));
    MemorySource memory(damaged);
    // An error is as good an outcome as a block, so the answer of failure is dropped. Bytes are
    // changed but not removed, so the column count is complete and from_reader can't end without a
    // block.
    failure([&] { DataBlock::from_reader(memory)->debug_text(); });
  }
}
