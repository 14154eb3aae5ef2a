#include "plan/hashjoin/needed_columns.hpp"

#include "scalar/variable.hpp"

namespace engine {

NeededColumns::NeededColumns(const HashJoinState& join)
    : outer(join.outerattrs->size()), inner(join.innerattrs->size()) {}

void NeededColumns::add(const Expr& expr) {
  scalar_tree_walk(*expr, [&](const ScalarNode& node) {
    auto* variable = dynamic_cast<const Variable*>(&node);
    if (!variable) return;
    std::vector<bool>& side = variable->varno == VarKind::InnerVar ? inner : outer;
    if (variable->attrno - 1 < side.size()) side[variable->attrno - 1] = true;  // any other fails when it is read
  });
}

NeededColumns NeededColumns::by_condition(const HashJoinState& join) {
  NeededColumns needed(join);
  if (join.join_clauses) needed.add(*join.join_clauses);
  return needed;
}

NeededColumns NeededColumns::by_result(const HashJoinState& join) {
  NeededColumns needed(join);
  if (join.target_list) {
    for (const Expr& target : *join.target_list) needed.add(target);
  } else {
    needed.outer.assign(needed.outer.size(), true);
    needed.inner.assign(needed.inner.size(), has_inner_columns(join.jointype));
  }
  if (join.other_clauses) needed.add(*join.other_clauses);
  return needed;
}

}  // namespace engine
