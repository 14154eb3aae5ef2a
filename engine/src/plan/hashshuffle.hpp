#pragma once

#include "plan/node.hpp"

namespace engine {

/// Deals the rows of its task's input to several channels, so that rows with equal keys reach the same one. It is a
/// worker of the partitioned aggregation and never travels.
struct HashShuffle final : PlanNode {
  /// All shufflers of an aggregation share the list. The channels close when the last of them is gone.
  using Outputs = std::shared_ptr<const std::vector<Sender<TaskOutput>>>;

  ExprList group_columns;
  std::vector<std::optional<std::string>> collations;
  ColumnTypes column_types;  // of the columns that are passed on: the first of the input
  Outputs outputs;

  HashShuffle(ExprList group_columns, std::vector<std::optional<std::string>> collations, ColumnTypes column_types,
              Outputs outputs);

  Async<void> execute(PlanExecuteContext& ctx) const override;
  wire::View wire_view() const override;
};

}  // namespace engine
