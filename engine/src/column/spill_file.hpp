#pragma once
// Where rows go that don't fit in memory.
//
//   SpillFile file([] { return std::to_string(counter++) + ".sort"; });
//   SpillFile::Extent record = file.append([&](ByteSink& out) { block.generic_write(out); });
//   SpillFile::Reader in(file, record);
//   block.generic_read(in);

#include <functional>
#include <string>

#include "column/column_io.hpp"

namespace engine {

/// A file in the data directory that has lost its name, so that it vanishes with this object, however the process ends.
/// Rows move straight between the file and the memory of their columns. What fails is an `Error` that names the file.
/// One thread at a time may append; any number may read what has been appended.
class SpillFile {
 public:
  struct Extent {
    uint64_t offset = 0, len = 0;
  };

  /// Takes the first name that is free: other processes spill into the same directory.
  explicit SpillFile(const std::function<std::string()>& next_name);
  SpillFile(const SpillFile&) = delete;
  ~SpillFile();

  /// Returns when all that `write` has put into the sink is in the file.
  Extent append(const std::function<void(ByteSink&)>& write);
  /// All that has been appended.
  Extent all() const { return {0, size_}; }
  /// The next append begins at the start again, over the old bytes.
  void clear() { size_ = 0; }

  /// Reads an extent from its start. The file must stay where it is meanwhile.
  class Reader final : public ByteSource {
   public:
    Reader(const SpillFile& file, Extent extent) : file_(file), unread_(extent) {}
    bool read(void* bytes, size_t count) override;
    size_t left() const override { return unread_.len + (ahead_end_ - ahead_begin_); }

   private:
    const SpillFile& file_;
    Extent unread_;
    uint8_t ahead_[1024];  // lengths and other small pieces come with the large piece before them
    size_t ahead_begin_ = 0, ahead_end_ = 0;
  };

 private:
  class Writer;

  std::string path_;
  int descriptor_ = -1;
  uint64_t size_ = 0;
};

}  // namespace engine
