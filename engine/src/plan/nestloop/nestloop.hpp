#pragma once

#include "plan/join.hpp"
#include "plan/node.hpp"

namespace engine {

/// The parameters that the inner side reads, by id, and how each is computed from an outer row.
using NestParams = std::unordered_map<uint32_t, Expr>;

/// Joins its first child, the outer side, with its second one, which it runs for each outer row. In batched mode it
/// hands whole outer blocks to the inner side, which then does the joining.
struct Nestloop final : Node<Nestloop> {
  JoinType jointype = JoinType::Inner;
  std::optional<Expr> join_clauses;   // which pairs match
  std::optional<Expr> other_clauses;  // which rows of the result are kept
  std::optional<ExprList> target_list;
  std::optional<NestParams> nest_params;
  bool batch_mode = false;           // allowed, if the inner side can do it
  uint64_t semianti_batch_size = 0;  // how many inner rows a batch reads at first in search of one match
  uint64_t parallelism = 0;          // how many batches are worked on at once
  WIRE(Nestloop, jointype, join_clauses, other_clauses, target_list, nest_params, batch_mode, semianti_batch_size,
       parallelism)

  Async<void> execute(PlanExecuteContext& ctx) const override;
  /// Stops the inner tasks that batched mode has started beside the child.
  Async<void> stop(std::shared_ptr<const PlanConfig> config, std::shared_ptr<Session> session,
                   ReusableSlot& state) const override;
};

}  // namespace engine
