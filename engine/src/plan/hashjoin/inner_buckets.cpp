#include "plan/hashjoin/inner_buckets.hpp"

#include "log.hpp"
#include "plan/hashjoin/join_keys.hpp"

namespace engine {

/// One row in so many is counted, from the front of each chunk. Hashing all of them again would slow every build.
static constexpr size_t sample_ratio = 8;

InnerBuckets::InnerBuckets(ChunkTypes types, size_t requested, size_t concurrency)
    : types_(std::move(types)),
      concurrency_(concurrency),
      current_(create_buckets(types_, requested)),
      bucket_count_(current_.size()) {}

void InnerBuckets::add(BucketCaches& caches, const Chunk& chunk) {
  caches.resize(bucket_count_);
  caches.fill(chunk);
  if (flush(caches, false)) scale_up(caches.size());
}

void InnerBuckets::add_rest(BucketCaches& caches) { flush(caches, true); }

/// True if the buckets should be doubled. For a join that has had only one, that is the decision to spill.
bool InnerBuckets::flush(BucketCaches& caches, bool force) {
  std::shared_lock lock(mutex_);
  caches.resize(current_.size());
  bool may_double = retired_.empty() && current_.size() < max_buckets, outgrown = false;
  caches.flush(force, [&](size_t i, const Chunk& chunk) {
    current_[i].put_chunk(chunk);
    count_parts(i, chunk.keys);
    if (may_double && !outgrown) outgrown = current_[i].bytes() > bucket_bytes_limit && divisible(i);
  });
  return outgrown;
}

void InnerBuckets::count_parts(size_t bucket, const Column& keys) {
  uint32_t rows[max_buckets] = {};  // counted apart, because other workers add to the same bucket
  for (uint32_t hash : routing_hashes(keys.slice(0, (keys.len() + sample_ratio - 1) / sample_ratio)))
    rows[hash % max_buckets]++;
  for (size_t part = bucket; part < max_buckets; part += current_.size())
    if (rows[part] > 0) rows_by_part_[part] += rows[part];
}

/// Whether more buckets would part its rows. Not if nearly all would stay together, as those of one key do.
bool InnerBuckets::divisible(size_t bucket) const {
  size_t rows = 0, most = 0;
  for (size_t part = bucket; part < max_buckets; part += current_.size()) {
    size_t of_part = rows_by_part_[part];
    rows += of_part;
    most = std::max(most, of_part);
  }
  return most < rows - rows / 8;
}

void InnerBuckets::scale_up(size_t outgrown_count) {
  std::unique_lock lock(mutex_);
  if (current_.size() != outgrown_count) return;  // another worker was faster
  Buckets more = create_buckets(types_, std::max(2 * outgrown_count, concurrency_));
  log_line(Level::Info, "scale buckets from ", current_.size(), " to ", more.size());
  retired_ = std::exchange(current_, std::move(more));
  for (Bucket& bucket : retired_) bucket.mark_readonly();
  for (auto& rows : rows_by_part_) rows = 0;  // they are counted again as they move over
  bucket_count_ = current_.size();
}

std::optional<Chunk> InnerBuckets::take_retired() {
  size_t count_when_drained;
  {
    std::shared_lock lock(mutex_);
    if (retired_.empty()) return std::nullopt;
    for (Bucket& bucket : retired_)
      if (auto chunk = bucket.take_chunk()) return chunk;
    count_when_drained = retired_.size();
  }
  std::unique_lock lock(mutex_);
  if (retired_.size() == count_when_drained) {  // or another worker was faster
    retired_.clear();
    log_line(Level::Info, "scale buckets completed");
  }
  return std::nullopt;
}

}  // namespace engine
