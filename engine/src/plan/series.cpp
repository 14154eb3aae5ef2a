/*
 * Builds the numbers in blocks of up to 4096 rows and awaits the send of one block before making
 * the next, stopping early once a send returns false.
 */
#include "plan/series.hpp"

#include "column/mutable_column.hpp"

namespace engine {

Async<void> Series::execute(PlanExecuteContext& ctx) const {
  constexpr int64_t rows_per_block = 4096;
  // A 64-bit counter, because `first` plus 4096 can pass the largest int32_t when `to` is close to
  // it.
  for (int64_t first = from; first < to; first += rows_per_block) {
    int32_t end = std::min<int64_t>(first + rows_per_block, to);
    MutableColumn numbers(ColumnType::INT4, end - first);
    for (int32_t number = first; number < end; number++) numbers.push(*func ? (*func)(number) : number);
    DataBlock block = DataBlock::from_columns({numbers.task_as_column()});
    bool sent = co_await ctx.output.send(DATABLOCK(0, std::move(block)));
    if (!sent) break;
  }
}

}  // namespace engine
