#pragma once
// ORDER BY. Where a `Limit` above asks for rows that fit in `work_mem`, they are picked in memory (topn.hpp). Every
// other sort spills, however few its rows are, and so may be of any size:
//
//   local phase     sort workers take the blocks in turn. Each sorts every block on its own (block_sort.hpp), stores it
//                   as a sorted run (block_mgr.hpp), and merges its runs in pairs until one is left (merge.hpp)
//   global phases   the workers' runs are merged in pairs too. Each pair is cut into partitions for the merge workers
//   output          the blocks of the last run

#include "plan/node.hpp"
#include "plan/sort/sort.hpp"

namespace engine {

struct MergeSort final : Node<MergeSort> {
  std::shared_ptr<const Sort> sort;  // nobody reads its `limit`: each run is told how many rows are wanted
  uint64_t work_mem_bytes = 0;       // what the rows may take that are picked in memory
  std::optional<ExprList> target_list;
  WIRE(MergeSort, sort, work_mem_bytes, target_list)

  MergeSort() = default;
  MergeSort(std::vector<SortItem> items, std::optional<ExprList> adjusted_input, std::optional<ExprList> target_list,
            uint64_t limit, uint64_t work_mem_bytes);

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
