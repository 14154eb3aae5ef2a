#pragma once
// Where sorted runs are kept. A block's record is its rows in the binary column stream, and behind them their entries.

#include "column/spill_file.hpp"
#include "plan/sort/entries.hpp"

namespace engine {

class BlockMgr;

/// A stored block. It can be read, by any number of threads, until its store is reset.
struct SBlkLocation {
  std::shared_ptr<const BlockMgr> store;
  SpillFile::Extent record;
  size_t rows;

  SortedBlock get() const;
  /// Spares reading the entries.
  DataBlock get_rows() const;
};

/// A store of sorted blocks, with a spill file of its own. One worker at a time adds to it.
class BlockMgr : public std::enable_shared_from_this<BlockMgr> {
 public:
  BlockMgr(ColumnTypes types, size_t entry_size);

  /// Returns when the block is written.
  SBlkLocation add(const SortedBlock& sorted);
  /// Gives up all blocks: the next ones are written over them.
  void reset() { file_.clear(); }

 private:
  friend SBlkLocation;
  DataBlock read_rows(ByteSource& in) const;

  ColumnTypes types_;
  size_t entry_size_;
  SpillFile file_;
};

/// A sorted run: spilled blocks whose rows are in order from the first block to the last.
struct SBlocks {
  struct Block {
    SBlkLocation location;
    uint64_t end;  // the rows of the run up to here

    uint64_t start() const { return end - location.rows; }
  };
  std::vector<Block> run_blocks;

  uint64_t total() const { return run_blocks.empty() ? 0 : run_blocks.back().end; }
  void append(const SBlkLocation& location) { run_blocks.push_back({location, total() + location.rows}); }
};

using Runs = std::vector<SBlocks>;

/// Reads the rows of a run, holding one block at a time.
class RunReader {
 public:
  explicit RunReader(const SBlocks& run) : run_(run) {}

  /// Has the block with that row of the run at hand, and tells which of its rows it is.
  size_t seek(uint64_t row);
  const SortedBlock& current() const { return *current_; }

 private:
  const SBlocks& run_;
  std::optional<SortedBlock> current_;
  uint64_t start_ = 0, end_ = 0;  // its rows in the run
};

}  // namespace engine
