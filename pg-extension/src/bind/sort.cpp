/*
 * Binds a sort to a `MergeSort` without a limit. Four parallel lists of the host describe the sort
 * columns, and entry i of each goes into the `SortItem` i, so their order is the order of
 * precedence.
 */
#include "plan/sort/merge_sort.hpp"
#include "src/bind/bind.hpp"

namespace engine {

Task bind_custom_sort(const CustomSortState* state, TaskBuilder& task) {
  ColumnTypes input_types = task.child(nth_child(state)).resultattrs;
  std::optional<ExprList> adjusted_input;
  if (state->adjusted_child_tlist) adjusted_input = task.expressions(state->adjusted_child_tlist);

  std::vector<SortItem> items;
  for (int i = 0; i < list_length(state->sortcolidxs); i++) {
    size_t column = list_nth_int(state->sortcolidxs, i);
    // `column` counts from 0. It points into the adjusted input where there is one, otherwise into
    // the child's columns, and the type must come from the same place.
    ColumnType type = adjusted_input ? adjusted_input->at(column)->typ() : input_types->at(column);
    bool ascending = list_nth_int(state->strategies, i) == BTLessStrategyNumber;
    items.push_back(SortItem::of(column, type, ascending ? SortDirection::SortbyAsc : SortDirection::SortbyDesc,
                                 list_nth_int(state->nullfirsts, i),
                                 collation_name(list_nth_int(state->collations, i))));
  }
  return task.finish(MergeSort(std::move(items), std::move(adjusted_input), task.targetlist(state->targetlist),
                               Sort::no_limit, state->work_mem_bytes));
}

}  // namespace engine
