#pragma once

#include "column/data_block.hpp"

namespace engine {

/// Rows with their keys.
struct Chunk {
  Column keys;
  DataBlock data;

  size_t estimate_mem_size() const {
    size_t bytes = keys.estimate_mem_size();
    for (const Column& column : data.columns) bytes += column.estimate_mem_size();
    return bytes;
  }
};

/// What the chunks of one side are made of.
struct ChunkTypes {
  ColumnType key;
  ColumnTypes data;
  std::optional<size_t> key_column = {};  // if the keys are nothing but a column of the data
};

}  // namespace engine
