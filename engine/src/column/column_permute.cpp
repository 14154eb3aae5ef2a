/*
 * Gathers rows by number into new columns: a MutableColumn copies them and is then frozen into the
 * result.
 */
#include "column/data_block.hpp"
#include "column/mutable_column.hpp"

namespace engine {

Column Column::permute(std::span<const uint64_t> rows) const {
  MutableColumn builder(atttype);
  builder.extend_indexed_column(*this, rows);
  return builder.task_as_column();
}

DataBlock DataBlock::permute(std::span<const uint64_t> rows) const {
  DataBlock permuted = *this;
  for (Column& column : permuted.columns) column = column.permute(rows);
  return permuted;
}

void Column::merge(std::span<const IndexPair> pairs, std::span<const Column* const> sources) {
  // The column's own rows go into the builder first, so the rows picked by the pairs follow them.
  MutableColumn builder(take());
  builder.extend_pairs(pairs, sources);
  *this = builder.task_as_column();
}

}  // namespace engine
