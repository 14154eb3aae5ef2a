#include "plan/hashjoin/inner_buckets.hpp"

#include "column/block_text.hpp"
#include "log.hpp"
#include "plan/hashjoin/join_keys.hpp"

namespace engine {

/// One row in so many is counted: hashing all of them again would slow every build. It is a prime, so that few patterns
/// in the rows keep step with it.
static constexpr size_t sample_step = 31;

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
    count_parts(i, chunk);
    if (may_double && !outgrown) outgrown = current_[i].bytes() > bucket_bytes_limit && divisible(i);
  });
  return outgrown;
}

void InnerBuckets::count_parts(size_t bucket, const Chunk& chunk) {
  std::vector<uint64_t> sample;
  for (size_t row = 0; row < chunk.keys.len(); row += sample_step) sample.push_back(row);
  const size_t without_text = (1 + chunk.data.columns.size()) * sizeof(uint64_t);  // a word for each value, about
  size_t bytes[max_buckets] = {};  // counted apart, because other workers add to the same bucket
  for (size_t i = 0; uint32_t hash : routing_hashes(chunk.keys.permute(sample)))
    bytes[hash % max_buckets] += without_text + text_bytes(chunk.data, sample[i++], 1);
  for (size_t part = bucket; part < max_buckets; part += current_.size())
    if (bytes[part] > 0) bytes_by_part_[part] += bytes[part];
}

/// Whether more buckets would part its rows. Not if nearly all their bytes would stay together, as those of one key do.
bool InnerBuckets::divisible(size_t bucket) const {
  size_t bytes = 0, most = 0;
  for (size_t part = bucket; part < max_buckets; part += current_.size()) {
    size_t of_part = bytes_by_part_[part];
    bytes += of_part;
    most = std::max(most, of_part);
  }
  return most < bytes - bytes / 8;
}

void InnerBuckets::scale_up(size_t outgrown_count) {
  std::unique_lock lock(mutex_);
  if (current_.size() != outgrown_count) return;  // another worker was faster
  Buckets more = create_buckets(types_, std::max(2 * outgrown_count, concurrency_));
  log_line(Level::Info, "scale buckets from ", current_.size(), " to ", more.size());
  retired_ = std::exchange(current_, std::move(more));
  for (Bucket& bucket : retired_) bucket.mark_readonly();
  for (auto& bytes : bytes_by_part_) bytes = 0;  // they are counted again as they move over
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
