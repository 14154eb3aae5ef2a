/*
 * Stores sorted blocks as records of a spill file and finds the rows of a run in them again. A
 * location shares ownership of its store, so the store lives as long as any location does.
 * RunReader turns a row number of the run into a block and a row within it, and loads a block only
 * when the wanted row is outside the current one.
 */
#include "plan/sort/block_mgr.hpp"

#include <atomic>

namespace engine {

static std::string next_file_name() {
  // Shared by all stores and atomic, so stores made on different threads get different names.
  static std::atomic<uint64_t> fileno = 0;
  return std::to_string(fileno++) + ".sort";
}

BlockMgr::BlockMgr(ColumnTypes types, size_t entry_size)
    : types_(std::move(types)), entry_size_(entry_size), file_(next_file_name) {}

SBlkLocation BlockMgr::add(const SortedBlock& sorted) {
  size_t rows = sorted.block.num_rows();
  SpillFile::Extent record = file_.append([&](ByteSink& out) {
    sorted.block.generic_write(out);
    out.write(sorted.entries[0], rows * entry_size_);
  });
  return {shared_from_this(), record, rows};
}

DataBlock BlockMgr::read_rows(ByteSource& in) const {
  DataBlock block(types_);
  block.generic_read(in);
  return block;
}

DataBlock SBlkLocation::get_rows() const {
  SpillFile::Reader in(store->file_, record);
  return store->read_rows(in);
}

SortedBlock SBlkLocation::get() const {
  SpillFile::Reader in(store->file_, record);
  // Braces evaluate from left to right, and the rows must be read before the entries, as they come
  // first in the record.
  SortedBlock sorted{SortEntries(store->entry_size_, rows), store->read_rows(in)};
  if (sorted.block.num_rows() != rows || !in.read(sorted.entries[0], rows * store->entry_size_))
    throw Error::internal("failed to fill whole buffer");
  return sorted;
}

size_t RunReader::seek(uint64_t row) {
  if (row < start_ || row >= end_) {
    // Finds the first block that ends behind the row. With ends 100 and 250, row 100 is row 0 of
    // the second block.
    auto block = std::ranges::upper_bound(run_.run_blocks, row, {}, &SBlocks::Block::end);
    if (block == run_.run_blocks.end()) fault("a row behind the end of a sorted run");
    current_.reset();  // first, so that the next block gets memory that is in the processor's cache
    current_ = block->location.get();
    start_ = block->start();
    end_ = block->end;
  }
  return row - start_;
}

}  // namespace engine
