/*
 * Makes the engine's hash joins and nested loops from the host's plan states. Both bind their two
 * inputs first, the outer one before the inner, then what is their own, and leave the join type,
 * the conditions and the target list to bind_join. The inputs have to come first because the
 * target list must have the last word on the types that the task delivers.
 */
#include "plan/hashjoin/hashjoin.hpp"
#include "plan/nestloop/nestloop.hpp"
#include "scalar/num_cast.hpp"
#include "scalar/variable.hpp"
#include "src/bind/bind.hpp"

namespace engine {

// Right and full joins, among others, end in the fault.
static JoinType join_type(::JoinType type) {
  switch (type) {
    case JOIN_INNER:
      return JoinType::Inner;
    case JOIN_LEFT:
      return JoinType::Left;
    case JOIN_SEMI:
      return JoinType::Semi;
    case JOIN_ANTI:
      return JoinType::Anti;
    default:
      fault("unsupported jointype " + std::to_string(type));
  }
}

// An empty answer leaves a node as it is. An inner column becomes a null of its own type, so the
// types of the expression around it don't change.
static Expr inner_column_as_null(const Expr& expr) {
  auto* column = dynamic_cast<const Variable*>(expr.get());
  if (!column || column->varno != VarKind::InnerVar) return Expr();
  return std::make_shared<Constant>(std::nullopt, column->ty);
}

/// Fills in what both joins have. The rows of a semi or anti join have no inner columns; to the host they are null.
template <class Join>
static void bind_join(Join& join, TaskBuilder& task, ::JoinType type, List* conditions, List* filters, List* targets) {
  join.jointype = join_type(type);
  // The two lists stay apart because a left join treats them differently: an outer row without a
  // match here still comes out, with nulls, while one that fails other_clauses is dropped.
  join.join_clauses = task.quals(conditions);
  join.other_clauses = task.quals(filters);
  join.target_list = task.targetlist(targets);
  if (has_inner_columns(join.jointype)) return;
  // join_clauses keep their inner columns, since they are what finds the match among the inner
  // rows.
  if (join.other_clauses) join.other_clauses = modify_scalar_tree(*join.other_clauses, inner_column_as_null);
  for (Expr& target : join.target_list.value()) target = modify_scalar_tree(target, inner_column_as_null);
}

Task bind_custom_hashjoin(const CustomHashJoinState* state, TaskBuilder& task) {
  HashJoinState join;
  join.outerattrs = task.child(nth_child(state, 0)).resultattrs;
  join.innerattrs = task.child(nth_child(state, 1)).resultattrs;
  // The host puts the outer side first, cast_hashclause takes and returns the inner one first. The
  // three lists grow in step: entry i of each belongs to clause i.
  for (const OpExpr* clause : each<OpExpr>(state->hashclauses)) {
    ExprList sides = task.expressions(clause->args);
    auto [inner, outer] = cast_hashclause(sides.at(1), sides.at(0));
    join.hashclauses.push_back(inner);
    join.probeclauses.push_back(outer);
    join.collations.push_back(collation_name(clause->inputcollid));
  }
  bind_join(join, task, state->jointype, state->joinclauses, state->other_clauses, state->target_list);
  // Read after bind_join, whose target list may have changed the types.
  join.resultattrs = task.resultattrs();
  return task.finish(HashJoin(std::move(join), state->numbuckets, state->numbatches));
}

Task bind_custom_nestloop(const CustomNestLoopState* state, TaskBuilder& task) {
  // The custom node wraps the host's own nested loop. Inputs, conditions and targets come from
  // that one, batching and parallelism from the custom node.
  const PlanState* host_loop = nth_child(state);
  auto* plan = reinterpret_cast<const NestLoop*>(host_loop->plan);
  task.child(host_loop->lefttree);
  task.child(host_loop->righttree);

  Nestloop loop;
  if (plan->nestParams) loop.nest_params.emplace();
  for (const NestLoopParam* param : each<NestLoopParam>(plan->nestParams)) {
    // The inputs noted this parameter when they were bound, so it can be taken out only after
    // both.
    task.supplies(param->paramno);
    (*loop.nest_params)[param->paramno] = task.expression(param->paramval);
  }
  const Join& join = plan->join;
  bind_join(loop, task, join.jointype, join.joinqual, join.plan.qual, join.plan.targetlist);
  loop.batch_mode = state->batch_mode;
  loop.semianti_batch_size = state->semianti_batch_size;
  loop.parallelism = state->parallelism;
  return task.finish(std::move(loop));
}

}  // namespace engine
