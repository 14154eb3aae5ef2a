#pragma once
// Rows join if their encoded keys are equal byte for byte. A row with a null in any part has no key and matches
// nothing.

#include "column/row_keys.hpp"
#include "plan/hashjoin/chunk.hpp"
#include "task.hpp"

namespace engine {

Column join_keys(const PlanExecuteContext& ctx, const ExprList& parts, const Collations& collations,
                 const DataBlock& block);
/// The types of a side that has such keys.
ChunkTypes chunk_types(const ExprList& parts, ColumnTypes data);

/// For each key the low half of its FNV-1a hash, started from 0. The lowest bits are the number of the row's bucket.
std::vector<uint32_t> routing_hashes(const Column& keys);

}  // namespace engine
