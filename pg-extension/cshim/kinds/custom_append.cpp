#include "cshim/kinds/custom_append.h"

#include <algorithm>

#include "cshim/kinds/custom_indexscan.h"
#include "cshim/kinds/custom_motion.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"
#include "cshim/planning/target_list.h"

using Kind = CustomNode<CustomAppend>;

Path* create_custom_append_path(PlannerInfo* root, RelOptInfo* rel, List* subpaths, Relids required_outer,
                                List* partitioned_rels) {
  required_outer = bms_union(required_outer, rel->lateral_relids);
  AppendPath* append = makeNode(AppendPath);
  append->path.pathtype = T_Append;
  append->path.parent = rel;
  append->path.pathtarget = rel->reltarget;
  // A partitioned table needs the join clauses itself, to prune by them.
  append->path.param_info = partitioned_rels && rel->reloptkind == RELOPT_BASEREL
                                ? get_baserel_parampathinfo(root, rel, required_outer)
                                : get_appendrel_parampathinfo(rel, required_outer);
  if (!custom_support_outer_clauses(append->path.param_info)) return nullptr;
  append->partitioned_rels = list_copy(partitioned_rels);
  append->subpaths = subpaths;
  append->first_partial_path = list_length(subpaths);
  cost_append(append);

  Path* path = &Kind::path_over(rel, &append->path)->path;
  path->total_cost = 0;  // the children run at the same time
  for (Path* subpath : each<Path>(subpaths)) {
    Assert(IsA(subpath, CustomPath) && bms_is_subset(PATH_REQ_OUTER(subpath), required_outer));
    path->total_cost = std::max(path->total_cost, subpath->total_cost);
  }
  return path;
}

/// The path with more outer relations, whose join clauses it then applies; null if its kind can't.
static Path* reparameterize_custom_path(PlannerInfo* root, Path* path, Relids required_outer) {
  if (CustomNode<CustomIndexScan>::is_path(path))
    return reparameterize_custom_indexscan_path(root, path, required_outer);
  if (!Kind::is_path(path)) return nullptr;
  const AppendPath* append = reinterpret_cast<AppendPath*>(only_subpath(path));
  List* subpaths = NIL;
  for (Path* subpath : each<Path>(append->subpaths)) {
    Path* narrower = reparameterize_custom_path(root, subpath, required_outer);
    if (!narrower) return nullptr;
    subpaths = lappend(subpaths, narrower);
  }
  return create_custom_append_path(root, path->parent, subpaths, required_outer, append->partitioned_rels);
}

// ---- the paths of a relation ----

static List* paths_of(const RelOptInfo* child, Side side) {
  return side == Side::Remote ? remote_pathlist(child) : child->pathlist;
}

/// The child's best path for exactly these outer relations, if that is the engine's; or null.
static Path* best_subpath(PlannerInfo* root, const RelOptInfo* child, Relids required_outer, Side side) {
  if (!required_outer) {
    Path* cheapest = side == Side::Remote ? cheapest_remote_path(child) : child->cheapest_total_path;
    return cheapest && IsA(cheapest, CustomPath) && !cheapest->param_info ? cheapest : nullptr;
  }
  Path* cheapest =
      get_cheapest_path_for_pathkeys(custom_paths_among(paths_of(child, side)), NIL, required_outer, TOTAL_COST, false);
  if (!cheapest || bms_equal(PATH_REQ_OUTER(cheapest), required_outer)) return cheapest;
  return reparameterize_custom_path(root, cheapest, required_outer);
}

/// None, and each set of outer relations that some path of a child has.
static List* outer_sets(List* children, Side side) {
  List* sets = list_make1(nullptr);
  for (RelOptInfo* child : each<RelOptInfo>(children))
    for (Path* path : each<Path>(paths_of(child, side)))
      if (!has_set(sets, PATH_REQ_OUTER(path))) sets = lappend(sets, PATH_REQ_OUTER(path));
  return sets;
}

static void add_append_paths(PlannerInfo* root, RelOptInfo* rel, List* children, Side side) {
  List* partitioned_rels = rel->part_scheme ? list_make1(rel->partitioned_child_rels) : NIL;
  for (Relids required_outer : each<Bitmapset>(outer_sets(children, side))) {
    List* subpaths = NIL;
    for (RelOptInfo* child : each<RelOptInfo>(children))
      if (Path* subpath = best_subpath(root, child, required_outer, side)) subpaths = lappend(subpaths, subpath);
    if (list_length(subpaths) < list_length(children)) continue;
    if (Path* path = create_custom_append_path(root, rel, subpaths, required_outer, partitioned_rels))
      add_custom_path(rel, path, side);
  }
}

void add_custom_paths_to_append_rel(PlannerInfo* root, RelOptInfo* rel, List* children) {
  rel->relshardid = children ? AnyShard : InvalidOid;
  for (RelOptInfo* child : each<RelOptInfo>(children))
    rel->relshardid = common_shard(rel->relshardid, child->relshardid);
  if (!children) return;
  if (rel->relshardid != InvalidOid) add_append_paths(root, rel, children, Side::Remote);
  add_motions<CustomAppend>(rel);
  add_append_paths(root, rel, children, Side::Local);
}

static void custom_append_add_path(PlannerInfo* root, RelOptInfo* rel, Index rti, RangeTblEntry* rte) {
  if (!enable_custom_append || is_dummy_rel(rel) || !rte->inh || !custom_support_restriction(rel->baserestrictinfo))
    return;
  List* children = NIL;
  for (AppendRelInfo* link : each<AppendRelInfo>(root->append_rel_list)) {
    RelOptInfo* child = root->simple_rel_array[link->child_relid];
    if (link->parent_relid != rti || is_dummy_rel(child)) continue;
    if (!has_custom_paths(child) || has_pseudo_constant(child)) return;
    children = lappend(children, child);
  }
  mark_has_pseudo_constant(root, rel, rel->baserestrictinfo);
  add_custom_paths_to_append_rel(root, rel, children);
}

void register_set_rel_append_pathlist_hook() { install_hook<custom_append_add_path>(set_rel_pathlist_hook); }

/// Where a query has but one partitioned table, the host makes its appends anew, above what it computes of each
/// partition's rows. That drops the engine's, and the host's own reads one partition after the other.
static void restore_appends(PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input_rel, RelOptInfo* rel, void*) {
  // At these stages the engine builds on the input's paths. A sort has its own copies of them.
  if (!enable_custom_append || (stage != UPPERREL_GROUP_AGG && stage != UPPERREL_FINAL)) return;
  if (!IS_PARTITIONED_REL(input_rel) || has_pseudo_constant(input_rel)) return;
  // Without a limit, the host has passed the input's own paths on as they are, and some may be freed by now.
  bool passed_on = stage == UPPERREL_FINAL && !root->parse->limitCount && !root->parse->limitOffset;
  RelOptInfo* target_rel = passed_on ? rel : input_rel;
  PathTarget* target = linitial_node(Path, target_rel->pathlist)->pathtarget;
  const CustomRemotePaths* remote = get_remote_custom_paths(input_rel);
  if (!remote || !target->exprs || !custom_support_targets(target)) return;  // a path that writes has no target
  for (Path* path : each<Path>(remote->kept)) {
    if (!can_build_on(root, path)) continue;
    Path* restored = retargeted(input_rel, path, target);
    restored->pathtarget = target;  // with its marks of keys
    if (passed_on)
      add_path(rel, restored);
    else  // the host has built on the paths that this might beat, and so free
      input_rel->pathlist = lappend(input_rel->pathlist, restored);
  }
  set_cheapest(target_rel);
}

void register_restore_appends_hook() { install_hook<restore_appends>(create_upper_paths_hook); }

RelOptInfo* make_internal_grouping_rel(PlannerInfo* root, const RelOptInfo* input_rel, PathTarget* target) {
  RelOptInfo* rel = makeNode(RelOptInfo);
  rel->reloptkind = RELOPT_UPPER_REL;
  rel->relids = bms_copy(input_rel->relids);
  rel->reltarget = target;
  rel->relshardid = input_rel->relshardid;
  rel->consider_startup = root->tuple_fraction > 0;
  return rel;
}

// ---- the plan ----

Plan* CustomAppend::create_plan(PlannerInfo* root, RelOptInfo* rel, CustomPath* path, List* tlist, List* clauses,
                                List* children) {
  Plan* append = only_subplan(path, children);
  Assert(IsA(append, Append));
  if (!custom_support_restriction(clauses)) elog(ERROR, "Bug! the custom append path contain unsupported clauses.");
  CustomScan* plan = Kind::new_plan(root, path, tlist, append);
  if (IS_SIMPLE_REL(rel) && rel->rtekind == RTE_RELATION) plan->scan.scanrelid = rel->relid;
  // The children apply the clauses, but pruning reads their parameters too.
  with_params_noted(with_nestloop_params(root, &path->path, extract_actual_clauses(clauses, false)), plan);
  return with_projection(plan);
}
