/*
 * Keeps a second list of paths for a relation in its fdw_private field and lets the host's own
 * functions work on it. New paths come in through add_custom_path, which sends them by side to the
 * host's list or to the remote one. The cheapest remote paths are picked on demand:
 * cheapest_remote_path calls set_remote_cheapest, which does nothing while cheapest_set holds, and
 * adding a path clears that flag.
 */
#include "cshim/planning/remote_paths.h"

CustomRemotePaths* get_remote_custom_paths(const RelOptInfo* rel) {
  return rel->fdwroutine ? nullptr : static_cast<CustomRemotePaths*>(rel->fdw_private);
}

List* remote_pathlist(const RelOptInfo* rel) {
  const CustomRemotePaths* remote = get_remote_custom_paths(rel);
  return remote ? remote->pathlists : NIL;
}

CustomRemotePaths* make_remote_custom_paths(RelOptInfo* rel) {
  if (!rel->fdwroutine && !rel->fdw_private) rel->fdw_private = palloc0(sizeof(CustomRemotePaths));
  return get_remote_custom_paths(rel);
}

void add_remote_custom_path(RelOptInfo* rel, Path* path) {
  CustomRemotePaths* remote = make_remote_custom_paths(rel);
  if (!remote) return;
  // add_path may free paths that the new one beats, so the earlier picks could point at freed
  // memory; they have to be made again.
  remote->cheapest_set = false;
  // add_path works on rel->pathlist, so the remote list stands in for it during the call. A losing
  // path may be freed there too: don't use it afterwards.
  List* own = rel->pathlist;
  rel->pathlist = remote->pathlists;
  add_path(rel, path);
  remote->pathlists = rel->pathlist;
  rel->pathlist = own;
}

void add_custom_path(RelOptInfo* rel, Path* path, Side side) {
  if (side == Side::Remote)
    add_remote_custom_path(rel, path);
  else
    add_path(rel, path);
}

List* custom_paths_among(List* paths) {
  List* custom = NIL;
  for (Path* path : each<Path>(paths))
    if (IsA(path, CustomPath)) custom = lappend(custom, path);
  return custom;
}

bool has_custom_paths(const RelOptInfo* rel) { return remote_pathlist(rel) || custom_paths_among(rel->pathlist); }

void set_remote_cheapest(CustomRemotePaths* remote) {
  if (remote->cheapest_set || !remote->pathlists) return;
  // The host's own rule, applied to a relation that has only these paths.
  RelOptInfo rel = {};
  rel.type = T_RelOptInfo;
  rel.pathlist = remote->pathlists;
  // set_cheapest allocates the list of parameterised paths, which must live as long as the paths
  // themselves.
  MemoryContext old_context = MemoryContextSwitchTo(GetMemoryChunkContext(remote->pathlists));
  set_cheapest(&rel);
  MemoryContextSwitchTo(old_context);
  remote->cheapest_startup_path = rel.cheapest_startup_path;
  remote->cheapest_total_path = rel.cheapest_total_path;
  remote->cheapest_parameterized_paths = rel.cheapest_parameterized_paths;
  remote->cheapest_set = true;
}

Path* cheapest_remote_path(const RelOptInfo* rel) {
  if (!remote_pathlist(rel)) return nullptr;
  set_remote_cheapest(get_remote_custom_paths(rel));
  return get_remote_custom_paths(rel)->cheapest_total_path;
}

// AnyShard goes with whatever the other one is: (AnyShard, 7) gives 7, (7, 7) gives 7, and (7, 8)
// gives InvalidOid.
Oid common_shard(Oid a, Oid b) { return a == AnyShard ? b : b == AnyShard || a == b ? a : InvalidOid; }

bool mark_has_pseudo_constant(PlannerInfo* root, RelOptInfo* rel, List* restrictions) {
  if (!has_pseudoconstant_clauses(root, restrictions)) return false;
  if (CustomRemotePaths* remote = make_remote_custom_paths(rel)) remote->has_pseudo_constant = true;
  return true;
}

bool has_pseudo_constant(const RelOptInfo* rel) {
  const CustomRemotePaths* remote = get_remote_custom_paths(rel);
  return remote && remote->has_pseudo_constant;
}

bool add_custom_path_precheck(const RelOptInfo* rel, Cost startup_cost, Cost total_cost, List* pathkeys,
                              Relids required_outer, Side side) {
  constexpr double fuzz = 1.01;  // as much as makes a difference to the host
  for (const Path* path : each<Path>(side == Side::Remote ? remote_pathlist(rel) : rel->pathlist)) {
    // With an existing total of 100, a new path of 100.5 still has a chance, since the limit is
    // 101; one of 102 has to win by startup cost, order or parameterisation.
    if (total_cost <= fuzz * path->total_cost) continue;
    if (rel->consider_startup && startup_cost <= fuzz * path->startup_cost) continue;
    PathKeysComparison keys = compare_pathkeys(pathkeys, path->pathkeys);
    if ((keys == PATHKEYS_EQUAL || keys == PATHKEYS_BETTER2) && bms_equal(required_outer, PATH_REQ_OUTER(path)))
      return false;
  }
  return true;
}
