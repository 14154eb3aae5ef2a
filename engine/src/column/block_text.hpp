#pragma once
// The offsets of a column have 32 bits, and blocks wait in channels by the dozen: a number of rows is no bound for
// them. Who puts a block together from the rows of others also counts their text: the bytes in DECIMAL and BINARY
// columns.

#include "column/data_block.hpp"

namespace engine {

/// So much text fills a block, however few rows it has.
constexpr size_t full_block_text = 4 << 20;

/// The text in `count` rows from `start` on.
size_t text_bytes(const DataBlock& block, size_t start, size_t count);
/// The text in the rows with these numbers.
size_t text_bytes(const DataBlock& block, std::span<const uint64_t> rows);
size_t text_bytes(const Column& column, std::span<const uint64_t> rows);

/// Whether the text that has been put together fills a block.
bool full_of_text(std::span<const MutableColumn> builders);

/// How many of `count` rows to take for a block, if the first n have `text_of(n)` bytes. One row always fits.
template <class TextOf>
size_t rows_that_fit(size_t count, TextOf text_of) {
  while (count > 1 && text_of(count) > full_block_text) count /= 2;
  return count;
}

}  // namespace engine
