/*
 * Starts with no column marked on either side, then lets each expression mark those it reads.
 */
#include "plan/hashjoin/needed_columns.hpp"

namespace engine {

NeededColumns::NeededColumns(const HashJoinState& join)
    : outer(join.outerattrs->size()), inner(join.innerattrs->size()) {}

NeededColumns NeededColumns::by_condition(const HashJoinState& join) {
  NeededColumns needed(join);
  if (join.join_clauses) mark_read_columns(*join.join_clauses, needed.outer, needed.inner);
  return needed;
}

NeededColumns NeededColumns::by_result(const HashJoinState& join) {
  NeededColumns needed(join);
  if (join.target_list) {
    for (const Expr& target : *join.target_list) mark_read_columns(target, needed.outer, needed.inner);
  } else {
    // Without a target list, all outer columns count as read, and the inner ones only if the join
    // type has them in its result.
    needed.outer.assign(needed.outer.size(), true);
    needed.inner.assign(needed.inner.size(), has_inner_columns(join.jointype));
  }
  if (join.other_clauses) mark_read_columns(*join.other_clauses, needed.outer, needed.inner);
  return needed;
}

}  // namespace engine
