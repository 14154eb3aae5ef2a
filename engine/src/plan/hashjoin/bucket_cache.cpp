#include "plan/hashjoin/bucket_cache.hpp"

#include "plan/hashjoin/join_keys.hpp"

namespace engine {

BucketCaches::BucketCaches(ChunkTypes types, size_t buckets) : types_(std::move(types)), caches_(buckets) {
  std::vector<ColumnType> columns = *types_.data;
  if (!types_.key_column) columns.push_back(types_.key);
  // Room for a full cache and some rows beyond, so that few have to grow.
  size_t rows = std::min(max_rows + max_rows / 4, max_bytes / (buckets * columns.size() * sizeof(uint64_t)));
  for (Cache& cache : caches_)
    for (ColumnType type : columns) cache.columns.emplace_back(type, rows);
}

void BucketCaches::fill(const Chunk& chunk) {
  route(chunk.keys);
  // Column by column, so that each is in the nearest cache of the processor while it is picked from.
  for (size_t i = 0; i < caches_[0].columns.size(); i++) {
    const Column& from = i < types_.data->size() ? chunk.data.column(i) : chunk.keys;
    for (Cache& cache : caches_) {
      if (cache.routed.size() == from.len())
        cache.columns[i].extend_column(from);
      else if (!cache.routed.empty())
        cache.columns[i].extend_indexed_column(from, cache.routed);
    }
  }
}

void BucketCaches::route(const Column& keys) {
  for (Cache& cache : caches_) cache.routed.clear();
  size_t mask = caches_.size() - 1;
  std::vector<uint32_t> hashes = mask > 0 ? routing_hashes(keys) : std::vector<uint32_t>(keys.len());
  for_each_valid(keys,
                 [&, caches = caches_.data()](uint64_t row) { caches[hashes[row] & mask].routed.push_back(row); });
}

void BucketCaches::resize(size_t buckets) {
  if (buckets == caches_.size()) return;
  BucketCaches regrouped(types_, buckets);
  flush(true, [&](size_t, const Chunk& chunk) { regrouped.fill(chunk); });
  *this = std::move(regrouped);
}

size_t BucketCaches::Cache::bytes() const {
  size_t bytes = 0;
  for (const MutableColumn& column : columns) bytes += column.bytes();
  return bytes;
}

size_t BucketCaches::bytes() const {
  size_t bytes = 0;
  for (const Cache& cache : caches_) bytes += cache.bytes();
  return bytes;
}

/// An empty column in the memory of this one or, if somebody else still holds that, in as much new memory.
static MutableColumn recycled(Column column) {
  size_t rows = column.len();
  column = column.slice(0, 0);
  MutableColumn empty(std::move(column));
  empty.reserve(rows);
  return empty;
}

void BucketCaches::flush(bool force, const Put& put) {
  size_t rows_that_stay = force || bytes() > max_bytes ? 0 : max_rows;
  for (size_t i = 0; i < caches_.size(); i++) {
    Cache& cache = caches_[i];
    if (cache.rows() <= rows_that_stay) continue;
    // A cache keeps its memory, unless it has taken far more than its share.
    bool keeps_memory = cache.bytes() <= 2 * max_bytes / caches_.size();
    std::vector<Column> columns;
    for (MutableColumn& column : cache.columns) columns.push_back(column.task_as_column());
    put(i, as_chunk(columns));
    for (size_t c = 0; keeps_memory && c < columns.size(); c++) cache.columns[c] = recycled(std::move(columns[c]));
  }
}

Chunk BucketCaches::as_chunk(const std::vector<Column>& columns) const {
  Chunk chunk{columns[types_.key_column.value_or(columns.size() - 1)], {}};
  chunk.data.meta = types_.data;
  chunk.data.columns.assign(columns.begin(), columns.begin() + types_.data->size());
  return chunk;
}

}  // namespace engine
