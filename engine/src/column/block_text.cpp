/*
 * Measures text by the offsets alone, without touching the bytes themselves; columns of other
 * kinds count as 0.
 */
#include "column/block_text.hpp"

#include "column/mutable_column.hpp"

namespace engine {

size_t text_bytes(const DataBlock& block, size_t start, size_t count) {
  size_t bytes = 0;
  for (const Column& column : block.columns) {
    if (kind_of(column.atttype) != Kind::Bytes) continue;
    const int32_t* offsets = column.typed_array<std::string_view>().offsets;
    // The lengths between two offsets add up to their difference: with offsets 0, 3, 3, 8, rows 1
    // and 2 have 8 - 3 = 5 bytes.
    bytes += offsets[start + count] - offsets[start];
  }
  return bytes;
}

size_t text_bytes(const Column& column, std::span<const uint64_t> rows) {
  if (kind_of(column.atttype) != Kind::Bytes) return 0;
  const int32_t* offsets = column.typed_array<std::string_view>().offsets;
  size_t bytes = 0;
  // These rows needn't be neighbours, so each is measured by itself, and one listed twice counts
  // twice.
  for (uint64_t row : rows) bytes += offsets[row + 1] - offsets[row];
  return bytes;
}

size_t text_bytes(const DataBlock& block, std::span<const uint64_t> rows) {
  size_t bytes = 0;
  for (const Column& column : block.columns) bytes += text_bytes(column, rows);
  return bytes;
}

bool full_of_text(std::span<const MutableColumn> builders) {
  size_t bytes = 0;
  for (const MutableColumn& builder : builders) bytes += builder.text_bytes();
  return bytes >= full_block_text;
}

}  // namespace engine
