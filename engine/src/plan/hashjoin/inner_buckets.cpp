#include "plan/hashjoin/inner_buckets.hpp"

#include "log.hpp"
#include "plan/hashjoin/join_keys.hpp"

namespace engine {

static constexpr std::string_view log_target = "engine::plan::hashjoin::algorithm";

/// Whether more buckets would part rows like these. Not if nearly all would stay together, as those of one key do.
static bool divisible(const Column& keys) {
  size_t rows_by_bucket[max_buckets] = {};
  for (uint32_t hash : routing_hashes(keys)) rows_by_bucket[hash % max_buckets]++;
  return std::ranges::max(rows_by_bucket) < keys.len() - keys.len() / 8;
}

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

/// True if the buckets should be doubled.
bool InnerBuckets::flush(BucketCaches& caches, bool force) {
  std::shared_lock lock(mutex_);
  caches.resize(current_.size());
  bool may_double = retired_.empty() && current_.size() < max_buckets, outgrown = false;
  caches.flush(force, [&](size_t i, const Chunk& chunk) {
    current_[i].put_chunk(chunk);
    if (may_double && !outgrown) outgrown = current_[i].bytes() > bucket_bytes_limit && divisible(chunk.keys);
  });
  return outgrown;
}

void InnerBuckets::scale_up(size_t outgrown_count) {
  std::unique_lock lock(mutex_);
  if (current_.size() != outgrown_count) return;  // another worker was faster
  Buckets more = create_buckets(types_, std::max(2 * outgrown_count, concurrency_));
  log_line({Level::Info, log_target}, "scale buckets from ", current_.size(), " to ", more.size());
  retired_ = std::exchange(current_, std::move(more));
  for (Bucket& bucket : retired_) bucket.mark_readonly();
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
    log_line({Level::Info, log_target}, "scale buckets completed");
  }
  return std::nullopt;
}

}  // namespace engine
