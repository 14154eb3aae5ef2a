#pragma once

#include "plan/hashjoin/bucket_tables.hpp"
#include "plan/hashjoin/needed_columns.hpp"

namespace engine {

/// Joins outer rows with the tables of a bucket and sends the result. Each probe worker has one.
class HashTableProber {
 public:
  HashTableProber(PlanExecuteContext& ctx, const HashJoinState& join);

  /// Ends early once the session is canceled.
  Async<void> probe(const HashTables& tables, const Chunk& outer);
  /// For the rows without a key, which reach no bucket and match nothing.
  Async<void> send_keyless(const Chunk& outer);

 private:
  /// Row numbers in ascending order, unless they are the inner halves of pairs.
  using Rows = std::vector<uint64_t>;
  struct Halves {
    SparseDataBlock outer, inner;
  };

  Async<void> find_passing(const SparseDataBlock& outer, const HashTable& table, std::span<uint32_t> found);
  size_t pair_first_matches(std::span<const uint32_t> found, size_t row);
  size_t pair_all_matches(const HashTable& table, std::span<uint32_t> found, size_t row);
  Halves gather_pairs(const SparseDataBlock& outer, const SparseDataBlock& inner, const NeededColumns& needed,
                      size_t first) const;
  Async<void> apply_condition(const SparseDataBlock& outer, const SparseDataBlock& inner);
  template <class Keep>
  void keep_pairs(Keep keep);

  Async<void> send_pairs(const SparseDataBlock& outer, const SparseDataBlock& inner);
  Async<void> send_unmatched(const SparseDataBlock& outer, std::span<const uint64_t> rows);
  Async<void> send_joined(SparseDataBlock outer, SparseDataBlock inner);

  PlanExecuteContext& ctx_;
  const HashJoinState& join_;
  NeededColumns condition_needs_, result_needs_;
  Rows outer_rows_, inner_rows_;  // the pairs of the batch at hand
};

}  // namespace engine
