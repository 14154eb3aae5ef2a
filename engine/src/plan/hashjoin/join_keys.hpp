#pragma once
// Rows join if their encoded keys are equal byte for byte. A row with a null in any part has no key and matches
// nothing.

#include "column/row_keys.hpp"
#include "task.hpp"

namespace engine {

Column join_keys(const PlanExecuteContext& ctx, const ExprList& parts, const Collations& collations,
                 const DataBlock& block);
/// The type of that column.
ColumnType join_key_type(const ExprList& parts);

/// For each key the low half of its FNV-1a hash, started from 0. The lowest bits are the number of the row's bucket.
std::vector<uint32_t> routing_hashes(const Column& keys);

}  // namespace engine
