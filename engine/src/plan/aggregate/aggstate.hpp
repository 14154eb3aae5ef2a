#pragma once

#include "plan/aggregate/aggfun.hpp"

namespace engine {

/// What an aggregation computes. A node and its workers share one, and nobody changes it.
struct AggState {
  std::optional<ExprList> group_columns = {};                              // absent: all rows are one group
  std::optional<std::vector<std::optional<std::string>>> collations = {};  // one entry for each group column
  std::optional<AggregateList> aggs = {};                                  // in the order of their numbers
  // These two see the results of the aggregates, and nothing of the input.
  std::optional<ExprList> targetlist = {};
  std::optional<Expr> having = {};
  AggSplitKind aggkind = AggSplitKind::Simple;
  uint64_t numGroups = 0;  // the planner's guess
  WIRE(AggState, group_columns, collations, aggs, targetlist, having, aggkind, numGroups)

  std::span<const std::unique_ptr<AggregateFunction>> aggregates() const {
    return aggs ? std::span(*aggs) : std::span<const std::unique_ptr<AggregateFunction>>();
  }
};

}  // namespace engine
