#pragma once
// Where the spilled buckets of a join lie. A chunk file is a sequence of records: for each chunk its key column and its
// block, in the binary stream.

#include <mutex>

#include "column/spill_file.hpp"
#include "plan/hashjoin/chunk.hpp"

namespace engine {

/// A chunk in a file. The file stays open for as long as it has such records, or may get more.
struct ChunkRecord {
  std::shared_ptr<const SpillFile> file;
  SpillFile::Extent extent;

  Chunk read(const ChunkTypes& types) const;
};

/// The files of one bucket, or of a few neighbours. Any number of workers may write at once.
class ChunkFiles {
 public:
  /// The files, at most `max_files`, are called `name`, "-" and a number.
  ChunkFiles(std::string name, size_t max_files) : name_(std::move(name)), files_(max_files) {}

  ChunkRecord write(const Chunk& chunk);

 private:
  struct File {
    std::mutex mutex;
    std::shared_ptr<SpillFile> file;
  };

  const std::string name_;
  std::vector<File> files_;
  std::atomic<size_t> next_number_ = 0;
};

}  // namespace engine
