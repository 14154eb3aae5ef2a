#include "plan/hashjoin/bucket_cache.hpp"

#include "plan/hashjoin/join_keys.hpp"

namespace engine {

BucketCaches::BucketCaches(ChunkTypes types, size_t buckets) : types_(std::move(types)) {
  for (size_t i = 0; i < buckets; i++) {
    caches_.push_back({MutableColumn(types_.key), {}, {}});
    for (ColumnType type : *types_.data) caches_.back().columns.emplace_back(type);
  }
}

void BucketCaches::fill(const Chunk& chunk) {
  route(chunk.keys);
  auto spread = [&](const Column& from, auto column_of) {
    for (Cache& cache : caches_) {
      if (cache.routed.size() == from.len())
        column_of(cache).extend_column(from);
      else if (!cache.routed.empty())
        column_of(cache).extend_indexed_column(from, cache.routed);
    }
  };
  // Column by column, so that each is in the nearest cache of the processor while it is picked from.
  spread(
      chunk.keys, [](Cache & cache) -> auto& { return cache.keys; });
  for (size_t i = 0; i < types_.data->size(); i++)
    spread(
        chunk.data.column(i), [i](Cache & cache) -> auto& { return cache.columns[i]; });
}

void BucketCaches::route(const Column& keys) {
  for (Cache& cache : caches_) cache.routed.clear();
  size_t mask = caches_.size() - 1;
  std::vector<uint32_t> hashes = mask > 0 ? routing_hashes(keys) : std::vector<uint32_t>(keys.len());
  auto add = [&, caches = caches_.data()](uint64_t row) { caches[hashes[row] & mask].routed.push_back(row); };
  if (keys.null_count() > 0)
    for_each_set(keys.validity(), add);
  else
    for (size_t row = 0; row < hashes.size(); row++) add(row);
}

void BucketCaches::resize(size_t buckets) {
  if (buckets == caches_.size()) return;
  BucketCaches regrouped(types_, buckets);
  flush(true, [&](size_t, Chunk chunk) { regrouped.fill(chunk); });
  *this = std::move(regrouped);
}

size_t BucketCaches::bytes() const {
  size_t bytes = 0;
  for (const Cache& cache : caches_) {
    bytes += cache.keys.bytes();
    for (const MutableColumn& column : cache.columns) bytes += column.bytes();
  }
  return bytes;
}

void BucketCaches::flush(bool force, const std::function<void(size_t, Chunk)>& put) {
  size_t rows_that_stay = force || bytes() > max_bytes ? 0 : max_rows;
  for (size_t i = 0; i < caches_.size(); i++) {
    Cache& cache = caches_[i];
    size_t rows = cache.keys.len();
    if (rows <= rows_that_stay) continue;
    Chunk chunk{cache.keys.task_as_column(), DataBlock(types_.data)};
    for (size_t c = 0; c < cache.columns.size(); c++) chunk.data.columns[c] = cache.columns[c].task_as_column();
    put(i, std::move(chunk));
    if (force) continue;
    // The next chunk will be about as long.
    cache.keys.reserve(rows + rows / 8);
    for (MutableColumn& column : cache.columns) column.reserve(rows + rows / 8);
  }
}

}  // namespace engine
