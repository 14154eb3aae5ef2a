/*
 * Offers the host's scans by SQL to the engine as local scans. The hook wraps a copy of each
 * suitable RemotePath and makes it a little cheaper than the original. If such a path wins,
 * create_plan takes the SQL, the parameters and the returned columns out of the RemotePlan that
 * comes as its child, and leaves that plan itself out. At the start, begin finds the shard of the
 * table and the conditions that the engine checks.
 */
#include "cshim/kinds/custom_remotescan.h"

#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"
#include "cshim/planning/remote_paths.h"
#include "cshim/planning/table_scan.h"
#include "exports.h"

using Kind = CustomNode<CustomRemoteScan>;

static constexpr double share_of_host_cost = 0.9;

/// Offers an alternative to each of the host's own scans by SQL (`RemotePath`). These are local paths.
static void custom_scan_add_path(PlannerInfo* root, RelOptInfo* rel, Index, RangeTblEntry* rte) {
  if (!enable_custom_sqlscan || !can_scan(rel, rte)) return;
  // The new paths are gathered first and added after the loop, because add_path changes the very
  // list that the loop walks.
  List* paths = NIL;
  for (RemotePath* remote : each<RemotePath>(rel->pathlist)) {
    if (!IsA(remote, RemotePath)) continue;
    if (remote->limitOffset || remote->path.param_info || remote->path.parallel_aware) continue;
    Assert(!remote->isjoin);
    CustomPath* path = Kind::path_over(rel, &flat_copy(remote)->path);  // the host frees paths that lose
    // A host scan with a total cost of 200 is offered at 180. That is well beyond the one percent
    // within which add_path takes two costs for equal.
    path->path.startup_cost *= share_of_host_cost;
    path->path.total_cost *= share_of_host_cost;
    paths = lappend(paths, path);
  }
  for (Path* path : each<Path>(paths)) add_path(rel, path);
  mark_has_pseudo_constant(root, rel, rel->baserestrictinfo);
}

void register_set_rel_pathlist_hook() { install_hook<custom_scan_add_path>(set_rel_pathlist_hook); }

Plan* CustomRemoteScan::create_plan(PlannerInfo*, RelOptInfo* rel, CustomPath* path, List* tlist, List*,
                                    List* children) {
  const RemotePlan* remote = reinterpret_cast<RemotePlan*>(only_subplan(path, children));
  Assert(IsA(remote, RemotePlan));

  CustomScan* scan = makeNode(CustomScan);
  scan->scan.plan.targetlist = tlist;
  List* quals = NIL;
  // Conditions that the engine can't evaluate stay in the plan's own qual; the rest go to the
  // engine.
  for (Node* qual : each<Node>(remote->scan.plan.qual)) {
    if (custom_support_expr(qual))
      quals = lappend(quals, qual);
    else
      scan->scan.plan.qual = lappend(scan->scan.plan.qual, qual);
  }
  scan->scan.scanrelid = rel->relid;
  scan->flags = path->flags;
  // The quals must stay the first member, since begin reads them from there. They are here because
  // the host adjusts the references in custom_exprs and leaves custom_private alone.
  scan->custom_exprs = list_make2(quals, remote->params);
  scan->custom_private =
      encode_private(Private{as_node(makeString(remote->prepared_sql)), remote->param_locations, remote->params});
  for (Expr* column : each<Expr>(remote->scan_list)) {
    // Entries are numbered from 1 by their place in the list, so the columns are named var1, var2
    // and so on.
    AttrNumber number = static_cast<AttrNumber>(list_length(scan->custom_scan_tlist) + 1);
    TargetEntry* entry = makeTargetEntry(column, number, psprintf("var%d", number), false);
    scan->custom_scan_tlist = lappend(scan->custom_scan_tlist, entry);
  }
  scan->methods = &Kind::scan_methods;
  return &scan->scan.plan;
}

void CustomRemoteScan::begin(State* state) {
  Relation relation = state->ss.ss_currentRelation;
  if (relation->rd_rel->relshardid == InvalidOid)
    elog(ERROR, "relation '%s' has invalid shardid", RelationGetRelationName(relation));
  state->source = resolve_shard(relation->rd_rel->relshardid);
  state->quals = linitial_node(List, plan_of(state)->custom_exprs);
}
