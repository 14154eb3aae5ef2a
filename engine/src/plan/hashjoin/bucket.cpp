#include "plan/hashjoin/bucket.hpp"

#include "error.hpp"

namespace engine {

/// A plan may have dozens of joins, and a process may usually have 1,024 files open.
static constexpr size_t max_files_per_side = 16;

Bucket::Bucket(ChunkTypes types, std::shared_ptr<ChunkFiles> files)
    : types_(std::move(types)), spilled_(files != nullptr), files_(std::move(files)) {}

void Bucket::put_chunk(const Chunk& chunk) {
  if (!writable_) throw Error::internal("The bucket is marked as read-only, but kv is still written to it.");
  // Keys of fixed width count as if they had offsets like all others, and in a file the number of their bytes.
  size_t rows = chunk.keys.len(), unstored = 0;
  if (width_of(types_.key) > 0) unstored = (rows + 1) * sizeof(int32_t) + (spilled_ ? sizeof(uint64_t) : 0);
  rows_ += rows;
  bytes_ += unstored + (spilled_ ? write(chunk) : push(chunk));
}

void Bucket::mark_readonly() {
  writable_ = false;
  files_.reset();  // each closes when its last record has been read
}

std::optional<Chunk> Bucket::take_chunk() {
  std::optional<Chunk> chunk = spilled_ ? read() : pop();
  if (chunk) rows_ -= chunk->keys.len();
  return chunk;
}

size_t Bucket::push(const Chunk& chunk) {
  std::lock_guard lock(mutex_);
  return chunks_.emplace_back(chunk).estimate_mem_size();
}

std::optional<Chunk> Bucket::pop() {
  std::lock_guard lock(mutex_);
  if (chunks_.empty()) return std::nullopt;
  Chunk chunk = std::move(chunks_.back());
  chunks_.pop_back();
  return chunk;
}

size_t Bucket::write(const Chunk& chunk) {
  ChunkRecord record = files_->write(chunk);
  std::lock_guard lock(mutex_);
  return records_.emplace_back(std::move(record)).extent.len;
}

std::optional<Chunk> Bucket::read() {
  std::unique_lock lock(mutex_);
  if (records_.empty()) return std::nullopt;
  ChunkRecord record = std::move(records_.front());
  records_.pop_front();
  lock.unlock();
  return record.read(types_);
}

Buckets create_buckets(const ChunkTypes& types, size_t requested) {
  static std::atomic<uint64_t> joins = 0;
  std::string join = std::to_string(joins++);
  size_t count = std::bit_ceil(std::min(requested, max_buckets));
  // Few buckets have several files each. Of many, neighbours share one: they are read at about the same time.
  size_t files_per_bucket = std::max<size_t>(max_files_per_side / count, 1);
  size_t buckets_per_file = std::max<size_t>(count / max_files_per_side, 1);

  Buckets buckets;
  std::shared_ptr<ChunkFiles> files;
  for (size_t i = 0; i < count; i++) {
    if (i > 0 && (!files || i % buckets_per_file == 0))
      files = std::make_shared<ChunkFiles>(join + "_" + std::to_string(i) + ".bucket", files_per_bucket);
    buckets.emplace_back(types, files);
  }
  return buckets;
}

}  // namespace engine
