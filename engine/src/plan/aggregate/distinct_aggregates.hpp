#pragma once
// The DISTINCT aggregates of one worker. They take two passes: the first collects the distinct rows of argument and
// group columns, the second aggregates those.
//
// A partial aggregation does only the first and sends the rows on. The number of such a block is the place of the
// aggregate in the partial target list, counted from 1: the column that the final aggregate names as its argument.

#include "plan/aggregate/hash_accumulator.hpp"
#include "plan/aggregate/hash_deduplication.hpp"
#include "plan/node.hpp"

namespace engine {

class DistinctAggregates {
 public:
  DistinctAggregates(const AggState& state, std::stop_token reader_gone);

  /// Whether the aggregation has these aggregates and no other.
  bool are_all() const { return !calls_.empty() && calls_.size() == state_.aggregates().size(); }

  /// Takes rows of the aggregation's input.
  void put(const ScalarExecState& rows);
  /// In the final phase, takes distinct rows that a partial aggregation has sent.
  void put_numbered(uint64_t number, const ScalarExecState& rows);

  // One of these two ends the work.
  std::vector<DATABLOCK> take_numbered_blocks();
  /// The second pass: one accumulator for each aggregate, in their order.
  Async<std::vector<std::unique_ptr<Accumulator>>> aggregate(const PlanExecuteContext& ctx);

 private:
  /// The distinct rows for all aggregates with one argument.
  struct Argument {
    Expr expression;
    Deduplication rows;
    std::vector<size_t> calls;  // places in `calls_`
  };

  Deduplication make_distinct_deduplcation(const ScalarAggref& call) const;
  std::shared_ptr<const AggState> make_distinct_final_aggstate(ScalarAggref call) const;
  uint64_t block_number(const ScalarAggref& call) const;

  const AggState& state_;
  std::stop_token reader_gone_;
  std::vector<const ScalarAggref*> calls_;
  std::vector<Argument> arguments_;
};

}  // namespace engine
