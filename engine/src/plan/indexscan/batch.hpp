#pragma once
// An index scan as the inner side of a batched nested loop: it looks each outer row up, and joins what it finds.

#include "plan/indexscan/index_reader.hpp"
#include "plan/nestloop/nl_batch.hpp"
#include "plan/nestloop/result_tool.hpp"

namespace engine {

/// A seek may be slow and find nothing. After so many outer rows the lookups give way, and see a reader who has gone.
constexpr size_t lookups_per_turn = 32;

/// What the lookups of one batch work with.
struct Lookups {
  PlanExecuteContext& ctx;
  const IndexScan& scan;
  const Nestloop& join;
  const DataBlock& outer;
  NestValues& nest_values;
  IndexReader& reader;
  NlJoinResultTool& results;
};

/// Inner and left joins.
Async<void> execute_batch_normal_join(const Lookups& batch);
Async<void> execute_batch_anti_semi(const Lookups& batch);

/// Filters and projects inner rows. Parameters that are columns, and `outer_index`, have an entry for each row and
/// lose those of the rows that don't pass.
DataBlock batch_project(const IndexScan& scan, DataBlock block, TaskParams params, OuterIndex* outer_index = nullptr);

}  // namespace engine
