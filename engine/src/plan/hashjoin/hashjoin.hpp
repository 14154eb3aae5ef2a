#pragma once

#include "plan/join.hpp"
#include "plan/node.hpp"

namespace engine {

/// What a hash join computes. The node and all its workers share it.
struct HashJoinState {
  JoinType jointype = JoinType::Inner;
  ExprList hashclauses;                                // the keys of the inner side
  ExprList probeclauses;                               // those of the outer side, of the same types
  std::vector<std::optional<std::string>> collations;  // one per key; none, or an unknown one, compares bytes
  std::optional<Expr> join_clauses;                    // what a pair with equal keys must also satisfy to match
  std::optional<Expr> other_clauses;                   // filters the joined rows
  std::optional<ExprList> target_list;                 // without one: the outer columns, then the inner ones
  ColumnTypes outerattrs, innerattrs, resultattrs;
  WIRE(HashJoinState, jointype, hashclauses, probeclauses, collations, join_clauses, other_clauses, target_list,
       outerattrs, innerattrs, resultattrs)
};

/// Joins the rows of its two children that have equal keys. The inner side need not fit in memory (algorithm.hpp).
///
/// It spills as soon as it has more than one bucket, which is decided in two places: in `execute`, where the planner
/// expects the inner side to outgrow `work_mem`, and in `InnerBuckets::flush`, once the inner rows pass 10 MiB,
/// unless nearly all of them would stay in one bucket.
struct HashJoin final : Node<HashJoin> {
  std::shared_ptr<const HashJoinState> state;
  int32_t num_buckets = 0;  // an estimate of the planner that nothing reads
  int32_t num_batches = 1;  // 1 if the planner expects the inner side to fit in memory
  WIRE(HashJoin, state, num_buckets, num_batches)

  HashJoin() = default;
  /// Raises a fault if two keys that are compared differ in type.
  HashJoin(HashJoinState state, int32_t num_buckets, int32_t num_batches);

  Async<void> execute(PlanExecuteContext& ctx) const override;
};

}  // namespace engine
