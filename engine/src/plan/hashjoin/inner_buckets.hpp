#pragma once

#include <shared_mutex>

#include "plan/hashjoin/bucket_cache.hpp"

namespace engine {

/// The buckets of the inner side while the build workers fill them. Each must later fit in memory, so they are doubled
/// when one outgrows its budget. The old ones are retired then, and the workers move their rows over.
class InnerBuckets {
 public:
  /// A join that began with one bucket, in memory, starts to spill at this size, whatever `work_mem` says.
  static constexpr size_t bucket_bytes_limit = 10 << 20;

  InnerBuckets(ChunkTypes types, size_t requested, size_t concurrency);

  const ChunkTypes& types() const { return types_; }
  size_t bucket_count() const { return bucket_count_; }

  /// Takes in a worker's rows, by way of its caches.
  void add(BucketCaches& caches, const Chunk& chunk);
  /// Takes in what is left in them.
  void add_rest(BucketCaches& caches);
  /// Rows that must be added again. Who has added rows asks until there are none.
  std::optional<Chunk> take_retired();

  /// Only for when all build workers are done.
  Bucket& operator[](size_t i) { return current_[i]; }

 private:
  bool flush(BucketCaches& caches, bool force);
  void count_parts(size_t bucket, const Chunk& chunk);
  bool divisible(size_t bucket) const;
  void scale_up(size_t outgrown_count);

  const ChunkTypes types_;
  const size_t concurrency_;
  std::shared_mutex mutex_;  // shared while chunks are put or taken, exclusive to exchange the lists
  Buckets current_, retired_;
  std::atomic<size_t> bucket_count_;
  /// The bytes of a sample of the current buckets' rows, by the bucket that they would be in if there were
  /// `max_buckets`.
  std::atomic<size_t> bytes_by_part_[max_buckets] = {};
};

}  // namespace engine
