// Columns beside plain arrays: the rival is the loop that one would write by hand for just this type.

#include "bench.hpp"

#include <bit>
#include <memory>
#include <random>

#include "column/column_io.hpp"
#include "column/data_block.hpp"
#include "column/murmur_hash.hpp"
#include "column/mutable_column.hpp"

using namespace engine;

// Times operations on columns (filter, gather, merge, append, hash, write and read) beside loops
// over plain arrays with the same content. main builds the inputs off the clock and gives both
// sides to Bench::compare, which calls them many times over, so a call must leave the inputs
// usable for the next. The plain numbers and texts are views into the columns, which have to
// outlive them. The inputs draw on one generator in turn, so a new case in the middle changes the
// data of those after it. The number of rows must be a multiple of 64, because the plain filters
// have rows / 64 words.
static constexpr size_t rows = 4096;

template <class T, class Make>
static Column make_column(ColumnType type, Make make) {
  MutableColumn builder(type, rows);
  // make is called once per row, in order, and T picks the type that is pushed: the unsigned
  // random numbers become int64_t here.
  for (size_t i = 0; i < rows; i++) builder.push(T(make(i)));
  return builder.task_as_column();
}

// Leaves the elements uninitialized, so that the rival doesn't pay for zeroing memory that it
// overwrites anyway. Nothing may be read before it is written.
template <class T>
static std::unique_ptr<T[]> plain_array(size_t size) {
  return std::make_unique_for_overwrite<T[]>(size);
}

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  std::mt19937_64 random(1);
  const Column numbers = make_column<int64_t>(ColumnType::INT8, [&](size_t) { return random(); });
  const std::span plain_numbers = numbers.typed_array<int64_t>();

  for (unsigned percent : {1, 50, 99}) {
    const Column filter = make_column<bool>(ColumnType::BOOL, [&](size_t) { return random() % 100 < percent; });
    std::vector<uint64_t> plain_filter(rows / 64);
    // Row 130 goes to bit 2 of word 2.
    for (size_t i = 0; i < rows; i++) plain_filter[i / 64] |= uint64_t(filter.typed_array<bool>()[i]) << i % 64;
    bench.compare(
        "column/filter, " + std::to_string(percent) + " % kept", rows,
        [&] {
          // shrink changes the column in place, so each call works on a copy and numbers keeps all
          // its rows.
          Column kept = numbers;
          kept.shrink(filter);
          keep(kept);
        },
        [&] {
          // Counts the rows first, so that the array gets exactly the size it needs.
          size_t size = 0;
          for (uint64_t word : plain_filter) size += std::popcount(word);
          auto kept = plain_array<int64_t>(size);
          int64_t* to = kept.get();
          // Visits only the set bits: countr_zero finds the lowest and word & (word - 1) clears
          // it. In the word that starts at row 64, the bits 10100 give rows 66 and 68.
          for (size_t i = 0; i < rows; i += 64)
            for (uint64_t word = plain_filter[i / 64]; word != 0; word &= word - 1)
              *to++ = plain_numbers[i + std::countr_zero(word)];
          keep(kept[0]);
        });
  }

  std::vector<uint64_t> order(rows);
  // Rows are drawn independently, so some come up several times and others not at all.
  for (uint64_t& row : order) row = random() % rows;
  bench.compare(
      "column/gather by row numbers", rows, [&] { keep(numbers.permute(order)); },
      [&] {
        auto gathered = plain_array<int64_t>(rows);
        for (size_t i = 0; i < rows; i++) gathered[i] = plain_numbers[order[i]];
        keep(gathered[0]);
      });

  std::vector<IndexPair> pairs(rows);
  for (size_t i = 0; i < rows; i++) pairs[i] = {0, uint32_t(order[i])};
  const Column* sources[] = {&numbers};
  bench.compare(
      "column/gather by pairs", rows,
      [&] {
        MutableColumn builder(ColumnType::INT8);
        builder.extend_pairs(pairs, sources);
        keep(builder.task_as_column());
      },
      [&] {
        auto gathered = plain_array<int64_t>(rows);
        for (size_t i = 0; i < rows; i++) gathered[i] = plain_numbers[pairs[i].row];
        keep(gathered[0]);
      });

  std::vector<uint8_t> choices(rows);
  for (uint8_t& choice : choices) choice = random() % 2;
  bench.compare(
      "column/merge two sides", rows,
      [&] {
        MutableColumn builder(ColumnType::INT8);
        builder.merge_column(numbers, 0, numbers, 0, choices);
        keep(builder.task_as_column());
      },
      [&] {
        auto merged = plain_array<int64_t>(rows);
        const int64_t *left = plain_numbers.data(), *right = left;
        // Each side moves on only when it is chosen: choices 1, 0, 1 take rows 0, 0 and 1 of
        // numbers. Together the sides take 4096 rows, so neither runs past its end.
        for (size_t i = 0; i < rows; i++) merged[i] = choices[i] ? *left++ : *right++;
        keep(merged[0]);
      });

  constexpr size_t start = 100, count = 3000;
  bench.compare(
      "column/append a range", count,
      [&] {
        MutableColumn builder(ColumnType::INT8);
        builder.extend_column_range(numbers, start, count);
        keep(builder.task_as_column());
      },
      [&] {
        auto range = plain_array<int64_t>(count);
        for (size_t i = 0; i < count; i++) range[i] = plain_numbers[start + i];
        keep(range[0]);
      });

  // The rival takes a row's old hash as the seed and overwrites it, so the values go on changing
  // from call to call while the work stays the same.
  std::vector<uint64_t> hashes(rows, 137);
  bench.compare(
      "column/hash INT8", rows, [&] { numbers.into_hashes(nullptr, hashes); },
      [&] {
        for (size_t i = 0; i < rows; i++)
          hashes[i] = murmur_hash({reinterpret_cast<const char*>(&plain_numbers[i]), 8}, hashes[i]);
      });

  const std::string letters = "0123456789abcdefghijklmnopqrstuvwxyz";
  // The last possible start is 19, and 19 + 16 is below the 36 letters, so every text has its full
  // 16 bytes.
  const Column texts = make_column<std::string_view>(
      ColumnType::BINARY, [&](size_t) { return std::string_view(letters).substr(random() % 20, 16); });
  std::vector<std::string_view> plain_texts;
  for (size_t i = 0; i < rows; i++) plain_texts.push_back(texts.typed_array<std::string_view>()[i]);
  bench.compare(
      "column/hash a text of 16 bytes", rows, [&] { texts.into_hashes(nullptr, hashes); },
      [&] {
        for (size_t i = 0; i < rows; i++) hashes[i] = murmur_hash(plain_texts[i], hashes[i]);
      });

  // Lengths are 6, 8 or 10 bytes.
  const Column words = make_column<std::string_view>(
      ColumnType::BINARY, [&](size_t) { return std::string_view(letters).substr(0, 6 + random() % 3 * 2); });
  for (unsigned one_in : {2, 10, 20, 70}) {
    const Column filter = make_column<bool>(ColumnType::BOOL, [&](size_t) { return random() % one_in != 0; });
    bench.compare(
        "column/filter short texts, one in " + std::to_string(one_in) + " dropped", rows,
        [&] {
          Column kept = words;
          kept.shrink(filter);
          keep(kept);
        },
        [&, from = words.typed_array<std::string_view>()] {
          // Both arrays have room for the case that nothing is dropped. For kept texts of 6 and 10
          // bytes, the ends are 6 and 16.
          auto ends = plain_array<int32_t>(rows);
          auto bytes = plain_array<char>(from.offsets[rows]);
          int32_t *to = ends.get(), end = 0;
          for_each_set(filter.typed_array<bool>(), [&](size_t i) {
            std::memcpy(&bytes[end], from[i].data(), from[i].size());
            *to++ = end += from[i].size();
          });
          keep(ends[0]);
          keep(bytes[0]);
        });
  }

  const DataBlock block = DataBlock::from_columns({numbers, texts});
  Buffer stream;
  MemorySink sink(stream);
  // This first write gives the size and fills the stream, which the read case needs even if the
  // write case is not wanted.
  const size_t size = block.generic_write(sink);
  Buffer copy(size);
  bench.compare(
      "column/write the stream", rows,
      [&] {
        // Starts over, or the stream would grow with each call. Every call leaves a whole stream
        // behind for the rival to copy.
        stream.resize(0);
        block.generic_write(sink);
      },
      [&] {
        std::memcpy(copy.data(), stream.data(), size);
        keep(copy);
      });
  bench.compare(
      "column/read the stream", rows,
      [&] {
        MemorySource source({stream.data(), size});
        keep(DataBlock::from_reader(source));
      },
      [&] {
        auto read = plain_array<uint8_t>(size);
        std::memcpy(read.get(), stream.data(), size);
        keep(read[0]);
      });
}
