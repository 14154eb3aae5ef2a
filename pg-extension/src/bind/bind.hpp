#pragma once
// From the plan states of custom nodes to engine tasks. Each kind has a binder here, which makes the
// engine's node with a `TaskBuilder`.

#include "cshim/kinds/all.h"
#include "src/transform/transform.hpp"
#include "task.hpp"

namespace engine {

/// Where a node stands in the tree that is bound.
struct Place {
  /// The root's rows are those that the host expects to scan: it applies the node's target list itself. Below another
  /// node, the target list counts.
  bool root = true;
  const ShardNode* shard = nullptr;  // next to which it runs; null in this process
};

/// Makes the task of a custom node with everything below it.
Task bind_custom_plan(const PlanState* state, Place place = {});

/// What the tasks of all nodes are made of. The expressions are taken in the order of the calls, and their parameters
/// noted.
class TaskBuilder {
 public:
  TaskBuilder(const CustomScanState* state, std::string name, Place place);

  const Place place;

  /// Binds a plan below the node as the next child.
  const Task& child(const PlanState* state);
  /// Binds the plan below the node for the executor next to a shard. It is no child of the task.
  std::shared_ptr<const Task> shipped(const PlanState* state, const ShardNode& shard);
  /// The node gives its children this parameter, so nobody has to send it.
  void supplies(uint32_t paramid) { task_.paramset.erase(paramid); }

  /// None if the engine can't evaluate one of them.
  std::optional<ExprList> try_expressions(const List* list);
  /// Each must be one that the engine can evaluate.
  ExprList expressions(const List* list);
  Expr expression(const void* node);
  /// Clauses that must all be true; absent without any.
  std::optional<Expr> quals(const List* clauses);
  /// What the node delivers; absent if that is what it reads.
  std::optional<ExprList> targetlist(const List* entries);
  ColumnTypes resultattrs() const { return task_.resultattrs; }
  /// A number for an aggregate that the host's expressions don't have.
  uint64_t next_aggno() { return transform_.next_aggno(); }

  template <class Plan>
  Task finish(Plan plan) {
    task_.plan = std::make_unique<Plan>(std::move(plan));
    return std::move(task_);
  }

 private:
  Task bind_below(const PlanState* state, const ShardNode* shard);
  void note_parameters(const Expr& expr);
  [[noreturn]] void cannot_evaluate() const;

  Task task_;
  ExprTransform transform_;
};

Task bind_custom_remotescan(const CustomRemoteScanState* state, TaskBuilder& task);
Task build_custom_indexscan(const CustomIndexScanState* state, TaskBuilder& task);
Task bind_custom_seqscan(const CustomSeqScanState* state, TaskBuilder& task);
Task bind_custom_hashjoin(const CustomHashJoinState* state, TaskBuilder& task);
Task bind_custom_hashgrouping(const CustomGroupAggState* state, TaskBuilder& task);
Task bind_custom_motion(const CustomMotionState* state, TaskBuilder& task);
Task bind_custom_nestloop(const CustomNestLoopState* state, TaskBuilder& task);
Task bind_custom_append(const CustomAppendState* state, TaskBuilder& task);
Task bind_custom_sort(const CustomSortState* state, TaskBuilder& task);
Task bind_custom_limit(const CustomLimitState* state, TaskBuilder& task);
Task bind_custom_subquery(const CustomSubqueryState* state, TaskBuilder& task);
Task bind_custom_unique(const CustomUniqueState* state, TaskBuilder& task);
Task bind_custom_project(const CustomProjectState* state, TaskBuilder& task);

/// A plan state below the node.
const PlanState* nth_child(const CustomScanState* state, int n = 0);
/// What a hash table is made for before its first row. Estimates over joins may be far beyond any memory, and a table
/// that is too small grows.
uint64_t expected_groups(double estimate);
/// The collation of each expression; none where it has none.
std::vector<std::optional<std::string>> collation_name_list(const List* exprs);

}  // namespace engine
