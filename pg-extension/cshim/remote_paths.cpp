/*
 * Keeps a relation's second list of paths in fdw_private, creating the structure at the first
 * need. It borrows the host's add_path and set_cheapest by showing them the second list as if it
 * were a relation's own. copy_remote_custom_path hands a child's list up to its parent and picks
 * the cheapest there at once. The picks are made once for a structure, after its paths are in
 * place.
 */
#include "cshim/remote_paths.h"

#include "cshim/custom_project.h"

CustomRemotePaths* get_remote_custom_paths(const RelOptInfo* rel) {
  return static_cast<CustomRemotePaths*>(rel->fdw_private);
}

static CustomRemotePaths* make_remote_custom_paths(RelOptInfo* rel) {
  if (!rel->fdw_private) rel->fdw_private = palloc0(sizeof(CustomRemotePaths));
  return get_remote_custom_paths(rel);
}

void add_remote_custom_path(RelOptInfo* rel, Path* path) {
  CustomRemotePaths* remote = make_remote_custom_paths(rel);
  // add_path reads and writes rel->pathlist, so the lists change places for the call. It may
  // replace the list's head, which is why the result is stored back.
  List* own = rel->pathlist;
  rel->pathlist = remote->pathlists;
  add_path(rel, path);
  remote->pathlists = rel->pathlist;
  rel->pathlist = own;
}

bool has_custom_paths(const RelOptInfo* rel) {
  const CustomRemotePaths* remote = get_remote_custom_paths(rel);
  if (remote && remote->pathlists) return true;
  ListCell* cell;
  foreach (cell, rel->pathlist) {
    if (IsA(lfirst(cell), CustomPath)) return true;
  }
  return false;
}

void set_remote_cheapest(CustomRemotePaths* remote) {
  // set_cheapest raises an error for a relation without paths, so an empty list has to stop here.
  if (remote->cheapest_set || !remote->pathlists) return;
  // The host's own rule, applied to a relation that has only these paths.
  RelOptInfo rel = {};
  rel.type = T_RelOptInfo;
  rel.pathlist = remote->pathlists;
  // The list that set_cheapest builds has to outlive a shorter-lived current context, so it goes
  // where the paths' list is.
  MemoryContext old_context = MemoryContextSwitchTo(GetMemoryChunkContext(remote->pathlists));
  set_cheapest(&rel);
  MemoryContextSwitchTo(old_context);
  remote->cheapest_startup_path = rel.cheapest_startup_path;
  remote->cheapest_total_path = rel.cheapest_total_path;
  remote->cheapest_parameterized_paths = rel.cheapest_parameterized_paths;
  remote->cheapest_set = true;
}

void mark_has_pseudo_constant(RelOptInfo* rel) { make_remote_custom_paths(rel)->has_pseudo_constant = true; }

bool has_pseudo_constant(const RelOptInfo* rel) {
  const CustomRemotePaths* remote = get_remote_custom_paths(rel);
  return remote && remote->has_pseudo_constant;
}

void copy_remote_custom_path(RelOptInfo* parent, const RelOptInfo* child, PathTarget* target) {
  const CustomRemotePaths* source = get_remote_custom_paths(child);
  if (!source || !source->pathlists) return;
  CustomRemotePaths* copy = static_cast<CustomRemotePaths*>(palloc0(sizeof(CustomRemotePaths)));
  // Decided once for the list: the first path's target stands for those of the others.
  bool same_target = equal(static_cast<Path*>(linitial(source->pathlists))->pathtarget->exprs, target->exprs);
  ListCell* cell;
  foreach (cell, source->pathlists) {
    Assert(IsA(lfirst(cell), CustomPath));
    // A flat copy: the parent gets a node of its own, while what the node points to is shared with
    // the child's path. Freeing the copy leaves the child's list intact.
    CustomPath* path = static_cast<CustomPath*>(memcpy(palloc(sizeof(CustomPath)), lfirst(cell), sizeof(CustomPath)));
    // Appended without add_path, so the paths keep the child's order and none is dropped.
    copy->pathlists = lappend(copy->pathlists, same_target ? path : create_custom_project_path(parent, path, target));
  }
  // The parent's field is replaced, not merged with what it held.
  parent->fdw_private = copy;
  set_remote_cheapest(copy);
}

bool add_custom_path_precheck(const RelOptInfo* rel, Cost startup_cost, Cost total_cost, List* pathkeys,
                              Relids required_outer, bool remote) {
  constexpr double fuzz = 1.01;  // as much as makes a difference to the host
  const CustomRemotePaths* second = get_remote_custom_paths(rel);
  ListCell* cell;
  foreach (cell, remote ? (second ? second->pathlists : NIL) : rel->pathlist) {
    const Path* path = static_cast<Path*>(lfirst(cell));
    // A path at most 1% dearer than the existing one still counts as having a chance: against a
    // total of 200, 201 passes and 203 doesn't pass on this test.
    if (total_cost <= fuzz * path->total_cost) continue;
    if (rel->consider_startup && startup_cost <= fuzz * path->startup_cost) continue;
    PathKeysComparison keys = compare_pathkeys(pathkeys, path->pathkeys);
    // The existing path rules the new one out only if its order is as good or better and it needs
    // the same outer relations.
    if ((keys == PATHKEYS_EQUAL || keys == PATHKEYS_BETTER2) && bms_equal(required_outer, PATH_REQ_OUTER(path)))
      return false;
  }
  return true;
}
