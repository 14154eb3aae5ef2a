#include "cshim/planning/join_inputs.h"

#include <initializer_list>

#include "cshim/planning/clauses.h"

/// The host may use an inner column of a semi join in place of the outer one that it equals. The engine has none.
static bool needs_inner_columns(const JoinInputs& join) {
  for (Var* column : each<Var>(pull_var_clause(as_node(join.joinrel->reltarget->exprs), 0)))
    if (bms_is_member(int(column->varno), join.innerrel->relids)) return true;
  return false;
}

bool JoinInputs::prepare() const {
  if (jointype != JOIN_INNER && jointype != JOIN_LEFT && !semi_or_anti()) return false;
  if (has_pseudo_constant(outerrel) || has_pseudo_constant(innerrel)) return false;
  if (mark_has_pseudo_constant(root, joinrel, extra->restrictlist)) return false;  // nobody would check them
  if (!custom_support_targets(joinrel->reltarget) || !custom_support_restriction(extra->restrictlist)) return false;
  if (jointype == JOIN_SEMI && needs_inner_columns(*this)) return false;
  for (RelOptInfo* input : {outerrel, innerrel})
    if (CustomRemotePaths* remote = get_remote_custom_paths(input)) set_remote_cheapest(remote);
  return true;
}

bool JoinInputs::meet_on_a_shard() const {
  Oid shard = common_shard(outerrel->relshardid, innerrel->relshardid);
  if (shard != InvalidOid) joinrel->relshardid = shard;
  return shard != InvalidOid;
}

bool parameterized_by(const Path* path, const RelOptInfo* rel) {
  return bms_overlap(PATH_REQ_OUTER(path), rel->relids) || bms_overlap(PATH_REQ_OUTER(path), rel->top_parent_relids);
}
