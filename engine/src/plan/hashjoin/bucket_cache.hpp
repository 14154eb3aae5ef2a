#pragma once

#include "column/mutable_column.hpp"
#include "plan/hashjoin/bucket.hpp"

namespace engine {

/// The rows that one worker has read, by bucket, until they are enough to be written.
class BucketCaches {
 public:
  /// A cache with more rows than this is due.
  static constexpr size_t max_rows = 20480;
  /// All are due when together they take more than this.
  static constexpr size_t max_bytes = 8 << 20;

  using Put = std::function<void(size_t bucket, const Chunk& rows)>;

  BucketCaches(ChunkTypes types, size_t buckets);

  size_t size() const { return caches_.size(); }

  /// Puts each row into the cache of its bucket. Rows without a key belong to none.
  void fill(const Chunk& chunk);
  /// Regroups the rows, if there is another number of buckets now.
  void resize(size_t buckets);
  /// Empties the caches that are due, or with `force` all.
  void flush(bool force, const Put& put);

 private:
  struct Cache {
    std::vector<MutableColumn> columns;  // those of the data; then the keys, unless they are among those
    std::vector<uint64_t> routed;        // this bucket's rows in the chunk at hand

    size_t rows() const { return columns[0].len(); }
    size_t bytes() const;
  };

  void route(const Column& keys);
  size_t bytes() const;
  Chunk as_chunk(const std::vector<Column>& columns) const;

  ChunkTypes types_;
  std::vector<Cache> caches_;
};

}  // namespace engine
