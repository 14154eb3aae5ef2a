#include "plan/hashjoin/bucket.hpp"

#include "error.hpp"

namespace engine {

Bucket::Bucket(ChunkTypes types, std::string name, size_t max_files)
    : types_(std::move(types)), name_(std::move(name)), files_(max_files) {}

void Bucket::put_chunk(const Chunk& chunk) {
  if (!writable_) throw Error::internal("The bucket is marked as read-only, but kv is still written to it.");
  // Keys of fixed width count as if they had offsets like all others, and in a file the number of their bytes.
  size_t rows = chunk.keys.len(), unstored = 0;
  if (width_of(types_.key) > 0) unstored = (rows + 1) * sizeof(int32_t) + (files_.empty() ? 0 : sizeof(uint64_t));
  rows_ += rows;
  bytes_ += unstored + (files_.empty() ? push(chunk) : write(chunk));
}

std::optional<Chunk> Bucket::take_chunk() {
  std::optional<Chunk> chunk = files_.empty() ? pop() : read();
  if (chunk) rows_ -= chunk->keys.len();
  return chunk;
}

size_t Bucket::push(const Chunk& chunk) {
  size_t bytes = chunk.keys.estimate_mem_size();
  for (const Column& column : chunk.data.columns) bytes += column.estimate_mem_size();
  std::lock_guard lock(chunks_mutex_);
  chunks_.push_back(chunk);
  return bytes;
}

std::optional<Chunk> Bucket::pop() {
  std::lock_guard lock(chunks_mutex_);
  if (chunks_.empty()) return std::nullopt;
  Chunk chunk = std::move(chunks_.back());
  chunks_.pop_back();
  return chunk;
}

size_t Bucket::write(const Chunk& chunk) {
  // The first file that nobody is writing to: a further one is opened only where writers meet.
  auto to = std::ranges::find_if(files_, [](ChunkFile& file) { return file.mutex.try_lock(); });
  if (to == files_.end()) (to = files_.begin())->mutex.lock();
  std::lock_guard lock(to->mutex, std::adopt_lock);

  if (!to->file) to->file.emplace([&] { return name_ + "-" + std::to_string(next_file_++); });
  SpillFile::Extent record = to->file->append([&](ByteSink& out) {
    chunk.keys.generic_write(out);
    chunk.data.generic_write(out);
  });
  return record.len;
}

std::optional<Chunk> Bucket::read() {
  if (writable_) fault("a bucket is read that may still be written to");
  for (ChunkFile& from : files_) {
    std::lock_guard lock(from.mutex);
    if (!from.file) continue;
    if (!from.unread) from.unread.emplace(*from.file, from.file->all());
    if (auto keys = Column::from_reader(*from.unread, types_.key)) {
      DataBlock data(types_.data);
      data.generic_read(*from.unread);
      return Chunk{std::move(*keys), std::move(data)};
    }
    from.unread.reset();
    from.file.reset();
  }
  return std::nullopt;
}

size_t bucket_count_for(size_t requested) { return std::bit_ceil(std::min(requested, max_buckets)); }

Buckets create_buckets(const ChunkTypes& types, size_t requested) {
  static std::atomic<uint64_t> joins = 0;
  std::string join = std::to_string(joins++);
  size_t count = bucket_count_for(requested);
  Buckets buckets;
  for (size_t i = 0; i < count; i++)
    buckets.emplace_back(types, join + "_" + std::to_string(i) + ".bucket", i == 0 ? 0 : max_buckets / count);
  return buckets;
}

}  // namespace engine
