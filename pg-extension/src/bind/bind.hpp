#pragma once
// From the plan states of custom nodes to engine tasks.

#include "cshim/custom_scan.h"
#include "cshim/custom_subquery.h"
#include "src/transform/transform.hpp"
#include "task.hpp"

namespace engine {

/// Makes the task of a custom node with everything below it. The root's rows are those that the host expects to scan:
/// it applies the node's target list itself. Below another node, the target list counts.
Task bind_custom_plan(const PlanState* state, bool root);

Task bind_custom_remotescan(const CustomRemoteScanState* state, bool root);
Task bind_custom_subquery(const CustomSubqueryState* state, bool root);
Task bind_custom_project(const CustomProjectState* state, bool root);

/// What the tasks of all nodes are made of. The expressions are taken in the order of the calls, and their parameters
/// noted.
class TaskBuilder {
 public:
  TaskBuilder(const CustomScanState* state, std::string name);

  /// Binds a plan below the node as the next child.
  void child(const PlanState* state);

  /// Each must be one that the engine can evaluate.
  ExprList expressions(const List* list);
  /// Clauses that must all be true; absent without any.
  std::optional<Expr> quals(const List* clauses);
  /// What the node delivers; absent if that is what it reads.
  std::optional<ExprList> targetlist(const List* entries);

  Task finish(std::unique_ptr<PlanNode> plan) &&;

 private:
  Task task_;
  ExprTransform transform_;
};

/// The plan state below a node that has one.
const PlanState* only_child(const CustomScanState* state);

}  // namespace engine
