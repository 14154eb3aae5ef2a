#pragma once
// GROUP BY and plain aggregates. All groups stay in memory until the input ends, and then leave block by block.
//
//   auto node = std::make_unique<SimpleHashAggregation>(AggState{.group_columns = ..., .aggs = ..., ...});

#include "plan/aggregate/aggstate.hpp"
#include "plan/node.hpp"

namespace engine {

/// What the nodes have in common: a state whose `aggkind` is the node's phase.
template <class T, AggSplitKind phase>
struct AggregationNode : Node<T> {
  std::shared_ptr<const AggState> state;

  AggregationNode() = default;
  explicit AggregationNode(AggState settings) {
    settings.aggkind = phase;
    state = std::make_shared<AggState>(std::move(settings));
  }
};

/// From rows to results, in the node's own task.
struct SimpleHashAggregation final : AggregationNode<SimpleHashAggregation, AggSplitKind::Simple> {
  using AggregationNode::AggregationNode;
  WIRE(SimpleHashAggregation, state)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

/// From rows to partial states, in parallel workers. A group may come out of each of them.
struct PartialHashAggregation final : AggregationNode<PartialHashAggregation, AggSplitKind::Initial> {
  using AggregationNode::AggregationNode;
  WIRE(PartialHashAggregation, state)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

/// From partial states to results, in the node's own task.
struct FinalHashAggregation final : AggregationNode<FinalHashAggregation, AggSplitKind::Final> {
  using AggregationNode::AggregationNode;
  WIRE(FinalHashAggregation, state)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

/// From rows to results, in parallel workers. A shuffle brings all rows of a group to one of them.
struct PartitionedHashAggregation final : AggregationNode<PartitionedHashAggregation, AggSplitKind::Simple> {
  using AggregationNode::AggregationNode;
  WIRE(PartitionedHashAggregation, state)

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

/// Aggregates what its task is given as input, in the phase that the state names.
struct HashAggWorker final : Node<HashAggWorker> {
  std::shared_ptr<const AggState> state;
  WIRE(HashAggWorker, state)

  HashAggWorker() = default;
  explicit HashAggWorker(std::shared_ptr<const AggState> state) : state(std::move(state)) {}

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
