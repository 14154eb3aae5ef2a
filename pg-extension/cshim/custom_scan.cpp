/*
 * Lets the engine compete with the host for scans of single shard tables. While the host plans,
 * the hook sets a cheaper custom path beside each suitable remote path. If one wins, its plan
 * takes over the SQL, parameters and filters of the host's remote plan. When the node begins, it
 * looks up where the shard is and gathers what the engine needs to run the query.
 */
#include "cshim/custom_scan.h"

#include "cshim/clauses.h"
#include "cshim/remote_paths.h"
#include "cshim/shard.h"
#include "cshim/variables.h"

static set_rel_pathlist_hook_type previous_hook;

static bool can_scan(RelOptInfo* rel, const RangeTblEntry* rte) {
  return enable_custom_planner && enable_custom_sqlscan && !is_dummy_rel(rel) && rte->rtekind == RTE_RELATION &&
         !rte->inh && rte->relkind == 'r' && bms_is_empty(rte->updatedCols) && rel->relshardid != InvalidOid &&
         custom_support_restriction(rel->baserestrictinfo) && custom_support_targets(rel->reltarget);
}

/// Offers an alternative to each of the host's own remote paths.
static void custom_scan_add_path(PlannerInfo* root, RelOptInfo* rel, Index rti, RangeTblEntry* rte) {
  // Earlier hooks go first, so that remote paths they add get an alternative too.
  if (previous_hook) previous_hook(root, rel, rti, rte);
  if (!can_scan(rel, rte)) return;
  // Collected first and added after the loop, because add_path inserts into and deletes from the
  // very list that the loop walks.
  List* paths = NIL;
  ListCell* cell;
  foreach (cell, rel->pathlist) {
    if (!IsA(lfirst(cell), RemotePath)) continue;
    const RemotePath* remote = lfirst_node(RemotePath, cell);
    if (remote->limitOffset || remote->path.param_info || remote->path.parallel_aware) continue;
    Assert(!remote->isjoin);
    // The host frees paths that lose: ours needs a copy.
    RemotePath* copy = static_cast<RemotePath*>(memcpy(palloc(sizeof(RemotePath)), remote, sizeof(RemotePath)));
    CustomPath* path = make_custom_path(rel, &remote->path, &copy->path, &CustomNode<CustomRemoteScan>::path_methods);
    // A remote path that costs 100 gets a rival at 90. That is well beyond the 1% within which
    // add_path takes costs for equal.
    path->path.startup_cost *= 0.9;
    path->path.total_cost *= 0.9;
    paths = lappend(paths, path);
  }
  foreach (cell, paths) add_path(rel, static_cast<Path*>(lfirst(cell)));
  if (has_pseudoconstant_clauses(root, rel->baserestrictinfo)) mark_has_pseudo_constant(rel);
}

void register_set_rel_pathlist_hook() {
  previous_hook = set_rel_pathlist_hook;
  set_rel_pathlist_hook = custom_scan_add_path;
}

Plan* CustomRemoteScan::create_plan(PlannerInfo*, RelOptInfo* rel, CustomPath* path, List* tlist, List*,
                                    List* children) {
  Assert(list_length(children) == 1);
  const RemotePlan* remote = reinterpret_cast<RemotePlan*>(without_gate(static_cast<Plan*>(linitial(children))));
  Assert(IsA(remote, RemotePlan));

  CustomScan* scan = makeNode(CustomScan);
  scan->scan.plan.targetlist = tlist;
  List* quals = NIL;
  ListCell* cell;
  // Splits the filters. What the engine supports goes to it by way of custom_exprs; the rest stays
  // in the plan's own qual, which ExecScan checks on the rows that come back.
  foreach (cell, remote->scan.plan.qual) {
    if (custom_support_expr(static_cast<Node*>(lfirst(cell))))
      quals = lappend(quals, lfirst(cell));
    else
      scan->scan.plan.qual = lappend(scan->scan.plan.qual, lfirst(cell));
  }
  scan->scan.scanrelid = rel->relid;
  scan->flags = path->flags;
  scan->custom_exprs = list_make2(quals, remote->params);
  // Read by position: begin takes the SQL from the first place and the parameters from the third,
  // so the order here and there must agree.
  scan->custom_private = list_make3(makeString(remote->prepared_sql), remote->param_locations, remote->params);
  foreach (cell, remote->scan_list) {
    // Attribute numbers start at 1, so the columns are var1, var2 and so on, in the order of the
    // remote scan's list.
    AttrNumber number = static_cast<AttrNumber>(list_length(scan->custom_scan_tlist) + 1);
    TargetEntry* entry = makeTargetEntry(static_cast<Expr*>(lfirst(cell)), number, psprintf("var%d", number), false);
    scan->custom_scan_tlist = lappend(scan->custom_scan_tlist, entry);
  }
  scan->methods = &CustomNode<CustomRemoteScan>::scan_methods;
  return &scan->scan.plan;
}

void CustomRemoteScan::begin(State* state) {
  const CustomScan* plan = reinterpret_cast<CustomScan*>(state->ss.ps.plan);
  Relation relation = state->ss.ss_currentRelation;
  if (relation->rd_rel->relshardid == InvalidOid)
    elog(ERROR, "relation '%s' has invalid shardid", RelationGetRelationName(relation));
  ShardNode source = resolve_shard(relation->rd_rel->relshardid);
  state->shard = source.shard;
  state->node = source.node;
  state->url = source.url;
  state->query = pstrdup(strVal(linitial(plan->custom_private)));
  state->query_params = static_cast<List*>(lthird(plan->custom_private));
  state->quals = static_cast<List*>(linitial(plan->custom_exprs));

  // begin_custom_node has made this slot from custom_scan_tlist, so it must have run before. The
  // types are those of the remote columns, not of the projected target list.
  TupleDesc columns = state->ss.ss_ScanTupleSlot->tts_tupleDescriptor;
  state->query_natts = static_cast<size_t>(columns->natts);
  state->query_result_types = static_cast<Oid*>(palloc(state->query_natts * sizeof(Oid)));
  for (int i = 0; i < columns->natts; i++) state->query_result_types[i] = TupleDescAttr(columns, i)->atttypid;
}
