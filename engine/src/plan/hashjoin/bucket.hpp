#pragma once
// Both sides of a join are divided into buckets by their keys, so that only buckets of one number have to meet. Bucket
// 0 stays in memory. The others are spilled to chunk files.

#include <deque>

#include "plan/hashjoin/chunk_files.hpp"

namespace engine {

/// Any number of workers may put chunks in and take them out at once.
class Bucket {
 public:
  /// With files it is spilled; without, it stays in memory.
  Bucket(ChunkTypes types, std::shared_ptr<ChunkFiles> files);

  const ChunkTypes& types() const { return types_; }

  void put_chunk(const Chunk& chunk);
  /// Ends the putting, which nobody may be at.
  void mark_readonly();
  /// Removes a chunk: in memory the newest, from files the oldest.
  std::optional<Chunk> take_chunk();

  /// The rows that it holds now.
  size_t rows() const { return rows_; }
  /// The size of all that was ever put in.
  size_t bytes() const { return bytes_; }

 private:
  size_t write(const Chunk& chunk);
  std::optional<Chunk> read();
  size_t push(const Chunk& chunk);
  std::optional<Chunk> pop();

  const ChunkTypes types_;
  const bool spilled_;
  std::shared_ptr<ChunkFiles> files_;  // while it is writable
  std::mutex mutex_;                   // for the two lists
  std::deque<ChunkRecord> records_;
  std::vector<Chunk> chunks_;
  std::atomic<size_t> rows_ = 0, bytes_ = 0;
  std::atomic<bool> writable_ = true;
};

/// The buckets of one side. Their number is a power of two.
using Buckets = std::deque<Bucket>;

/// With more, a worker's caches would be too small to be filled and written at any speed.
constexpr size_t max_buckets = 1024;

Buckets create_buckets(const ChunkTypes& types, size_t requested);

}  // namespace engine
