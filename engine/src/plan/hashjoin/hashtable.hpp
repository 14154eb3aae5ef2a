#pragma once

#include "column/data_block.hpp"

namespace engine {

/// Inner rows of one bucket, to be found by their keys. One task makes it; then any number may look into it.
///
/// A slot heads a chain of different keys. Of the rows with one key only the newest is in the chain, and the others
/// hang on that one, so a frequent key is in nobody's way.
class HashTable {
 public:
  /// Stands for no row.
  static constexpr uint32_t none = UINT32_MAX;

  /// Row i of `rows` has key i, and is newer than those before it. No key is null.
  HashTable(Column keys, SparseDataBlock rows);
  /// Enters the next rows, about a millisecond's worth. The table is complete when this says that none are left.
  bool link_more();

  const SparseDataBlock& rows() const { return rows_; }
  /// For each key the newest row that has it, or `none`. No key is null.
  std::vector<uint32_t> lookup(const Column& keys) const;
  /// The row before this one with the same key, or `none`.
  uint32_t older(uint32_t row) const { return link(row).older; }
  bool has_duplicates() const { return has_duplicates_; }

 private:
  struct Link {
    uint64_t tag;   // a short key itself, otherwise its hash
    uint32_t next;  // a row with another key
    uint32_t older;
  };

  // The link before that of row 0 belongs to `none` and leads nowhere. It saves the loops a branch.
  const Link& link(uint32_t row) const { return links_.as<Link>()[uint32_t(row + 1)]; }
  Link& link(uint32_t row) { return links_.as<Link>()[uint32_t(row + 1)]; }
  size_t slot(uint64_t tag) const;

  template <class Keys>
  void link_group(const Keys& keys, size_t first, size_t end);
  template <class Keys>
  void lookup_group(const Keys& own_keys, const Keys& keys, size_t first, std::span<uint32_t> found) const;

  Column keys_;
  SparseDataBlock rows_;
  int slot_bits_;
  Buffer heads_, links_;
  size_t linked_ = 0;
  bool has_duplicates_ = false;
};

}  // namespace engine
