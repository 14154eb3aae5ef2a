#pragma once
// Sort entries: for each row a string of bytes of fixed width that compares, byte by byte, as the rows are to be
// sorted.
//
// An entry has one slot for each key: a byte that puts nulls first or last, then the value in bytes that keep its
// order, inverted for a descending key. Of decimals and texts the slot holds only a prefix; row_order.hpp settles their
// ties.

#include "column/short_bytes.hpp"
#include "plan/sort/sort.hpp"

namespace engine {

/// The entries of a block's rows, one behind the other. They are read and copied in whole words, which may reach into
/// the next entry, or into spare bytes behind the last one.
class SortEntries {
 public:
  /// Room for `rows` entries, which are yet to be written.
  SortEntries(size_t entry_size, size_t rows) : entry_size_(entry_size), bytes_(entry_size * rows + spare_bytes) {}

  uint8_t* operator[](size_t row) { return bytes_.data() + row * entry_size_; }
  const uint8_t* operator[](size_t row) const { return bytes_.data() + row * entry_size_; }

  /// Eight bytes of an entry as a number that compares like them.
  static uint64_t word(const uint8_t* bytes) { return __builtin_bswap64(load_word<uint64_t>(bytes)); }
  /// The bits of such a number that stand for its first `bytes` bytes, or for all.
  static uint64_t word_mask(size_t bytes) { return bytes < 8 ? ~(UINT64_MAX >> 8 * bytes) : UINT64_MAX; }

  /// Most entries are copied in one move, which spoils those behind `to`: copy in ascending order.
  static void copy(uint8_t* to, const uint8_t* from, size_t entry_size) {
    std::memcpy(to, from, spare_bytes);
    if (entry_size > spare_bytes) [[unlikely]]
      std::memcpy(to + spare_bytes, from + spare_bytes, entry_size - spare_bytes);
  }

 private:
  static constexpr size_t spare_bytes = 32;

  size_t entry_size_;
  Buffer bytes_;
};

/// Rows together with their entries.
struct KeyedBlock {
  SortEntries entries;
  DataBlock block;
};
/// The same in sort order.
using SortedBlock = KeyedBlock;

SortEntries build_radix_sorting_data(const Sort& sort, const DataBlock& block);

inline KeyedBlock with_entries(const Sort& sort, DataBlock block) {
  return {build_radix_sorting_data(sort, block), std::move(block)};
}

}  // namespace engine
