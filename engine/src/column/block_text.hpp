#pragma once
// The offsets of a column have 32 bits, so a number of rows is no bound for a block. Who puts a block together from
// the rows of many also counts their text: the bytes in DECIMAL and BINARY columns.

#include "column/data_block.hpp"

namespace engine {

/// So much text fills a block, however few rows it has.
constexpr size_t full_block_text = 4 << 20;

/// The text in `count` rows from `start` on.
size_t text_bytes(const DataBlock& block, size_t start, size_t count);

/// About the same for rows that are being put together; values of fixed width count too.
size_t bytes_of(std::span<const MutableColumn> builders);

/// How many of `count` rows to take for a block, if the first n have `text_of(n)` bytes. One row always fits.
template <class TextOf>
size_t rows_that_fit(size_t count, TextOf text_of) {
  while (count > 1 && text_of(count) > full_block_text) count /= 2;
  return count;
}

}  // namespace engine
