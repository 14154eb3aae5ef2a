#pragma once
// Both sides of a join are divided into buckets by their keys, so that only buckets of one number have to meet. Bucket
// 0 stays in memory. The others go to chunk files: for each chunk its key column and its block, in the binary stream.

#include <deque>
#include <mutex>

#include "column/data_block.hpp"
#include "column/spill_file.hpp"

namespace engine {

/// Rows with their keys.
struct Chunk {
  Column keys;
  DataBlock data;
};

/// What the chunks of one side are made of.
struct ChunkTypes {
  ColumnType key;
  ColumnTypes data;
  std::optional<size_t> key_column = {};  // if the keys are nothing but a column of the data
};

/// Any number of workers may put chunks in and take them out at once.
class Bucket {
 public:
  /// Its files, at most `max_files`, are called `name`, "-" and a number. With none it stays in memory.
  Bucket(ChunkTypes types, std::string name, size_t max_files);

  void put_chunk(const Chunk& chunk);
  /// Ends the putting. A bucket in files can be read only after this.
  void mark_readonly() { writable_ = false; }
  /// Removes a chunk: in memory the newest, from a file the oldest. A file is closed when it has been read.
  std::optional<Chunk> take_chunk();

  /// The rows that it holds now.
  size_t rows() const { return rows_; }
  /// The size of all that was ever put in.
  size_t bytes() const { return bytes_; }

 private:
  struct ChunkFile {
    std::mutex mutex;
    std::optional<SpillFile> file;
    std::optional<SpillFile::Reader> unread;
  };

  size_t write(const Chunk& chunk);
  std::optional<Chunk> read();
  size_t push(const Chunk& chunk);
  std::optional<Chunk> pop();

  const ChunkTypes types_;
  const std::string name_;
  std::vector<ChunkFile> files_;
  std::mutex chunks_mutex_;
  std::vector<Chunk> chunks_;
  std::atomic<size_t> rows_ = 0, bytes_ = 0, next_file_ = 0;
  std::atomic<bool> writable_ = true;
};

/// The buckets of one side. Their number is a power of two.
using Buckets = std::deque<Bucket>;

/// Also the most files that the buckets of one side keep open together, of the 1,024 that a process usually may.
constexpr size_t max_buckets = 128;

/// The number of buckets that a request gets.
size_t bucket_count_for(size_t requested);
Buckets create_buckets(const ChunkTypes& types, size_t requested);

}  // namespace engine
