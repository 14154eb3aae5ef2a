#pragma once

#include "column/row_keys.hpp"
#include "plan/aggregate/group_table.hpp"

namespace engine {

/// Collects the distinct rows that some expressions make of a stream of blocks. Null equals null and texts are equal if
/// their collation says so; 0.0 and -0.0 differ, and a NaN equals nothing.
///
///   Deduplication distinct(keys, collations, guess, ctx.output.on_close());
///   while (auto block = ...) distinct.put(scalar_state(ctx, SlotColumns{*block}));
///   for (DataBlock& rows : std::move(distinct).values()) ...
class Deduplication {
 public:
  /// There is a name of a collation, or none, for each key. `ndistinct` is a guess at the number of distinct rows.
  /// The last `group_keys` keys are those of a GROUP BY, where NaNs with the same bytes are one group.
  Deduplication(ExprList keys, std::span<const std::optional<std::string>> collations, uint64_t ndistinct,
                std::stop_token reader_gone = {}, size_t group_keys = 0);

  void put(const ScalarExecState& input);
  /// A column for each key, and each row where it first occurred. No block is empty. The table's memory is given back.
  std::vector<DataBlock> values() &&;

 private:
  ExprList keys_;
  size_t group_keys_;
  Collations collations_;
  std::optional<GroupTable> seen_;
  std::vector<DataBlock> blocks_;
  size_t used_ = 0;  // rows in the blocks
};

}  // namespace engine
