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

  BucketCaches(ChunkTypes types, size_t buckets);

  size_t size() const { return caches_.size(); }

  /// Puts each row into the cache of its bucket. Rows without a key belong to none.
  void fill(const Chunk& chunk);
  /// Regroups the rows, if there is another number of buckets now.
  void resize(size_t buckets);
  /// Empties the caches that are due, or with `force` all. `put` gets the number of each one's bucket and its rows.
  void flush(bool force, const std::function<void(size_t, Chunk)>& put);

 private:
  struct Cache {
    MutableColumn keys;
    std::vector<MutableColumn> columns;
    std::vector<uint64_t> routed;  // this bucket's rows in the chunk at hand
  };

  void route(const Column& keys);
  size_t bytes() const;

  ChunkTypes types_;
  std::vector<Cache> caches_;
};

}  // namespace engine
