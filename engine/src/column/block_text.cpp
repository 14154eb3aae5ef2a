#include "column/block_text.hpp"

#include "column/mutable_column.hpp"

namespace engine {

size_t text_bytes(const DataBlock& block, size_t start, size_t count) {
  size_t bytes = 0;
  for (const Column& column : block.columns) {
    if (kind_of(column.atttype) != Kind::Bytes) continue;
    const int32_t* offsets = column.typed_array<std::string_view>().offsets;
    bytes += offsets[start + count] - offsets[start];
  }
  return bytes;
}

size_t bytes_of(std::span<const MutableColumn> builders) {
  size_t bytes = 0;
  for (const MutableColumn& builder : builders) bytes += builder.bytes();
  return bytes;
}

}  // namespace engine
