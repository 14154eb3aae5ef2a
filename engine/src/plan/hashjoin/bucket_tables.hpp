#pragma once
// From an inner bucket to the tables that it is probed in.

#include "plan/hashjoin/bucket.hpp"
#include "plan/hashjoin/hashjoin.hpp"
#include "plan/hashjoin/hashtable.hpp"

namespace engine {

/// The rows of one bucket, the newest table first. There is at least one, and seldom a second.
using HashTables = std::deque<HashTable>;

/// A table has each column in one piece, and a column holds less than 2 GiB.
constexpr size_t max_table_bytes = 1 << 30;

/// Empties the bucket. Of its columns the tables get those that the join reads.
Async<HashTables> build_hashtable(PlanExecuteContext& ctx, const HashJoinState& join, Bucket& bucket,
                                  size_t max_bytes = max_table_bytes);

}  // namespace engine
