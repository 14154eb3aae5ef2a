#pragma once
// A relation's remote paths: those whose plans run next to a shard. The host doesn't know this list and never picks
// from it. Other remote paths are built on them, and a motion over one makes it a local path, in the host's own list.

#include "cshim/lists.h"

/// Where the plan of a path runs, and so whether it is in the host's list or among the remote paths.
enum class Side { Local, Remote };

struct CustomRemotePaths {
  List* pathlists;
  // The same roles as those of a relation's own paths.
  Path *cheapest_startup_path, *cheapest_total_path, *cheapest_unique_path;
  List* cheapest_parameterized_paths;
  bool cheapest_set;
  bool has_pseudo_constant;  // among the relation's restrictions
  List* kept;                // copies of the custom paths in the relation's own list (custom_sort.cpp)
};

/// Null if nothing is kept for the relation.
CustomRemotePaths* get_remote_custom_paths(const RelOptInfo* rel);
/// Null for a relation of a foreign wrapper, which has its own use for the field.
CustomRemotePaths* make_remote_custom_paths(RelOptInfo* rel);
List* remote_pathlist(const RelOptInfo* rel);
/// Lets the path compete with the other remote paths.
void add_remote_custom_path(RelOptInfo* rel, Path* path);
void add_custom_path(RelOptInfo* rel, Path* path, Side side);
List* custom_paths_among(List* paths);
/// Whether the relation has a custom path, local or remote.
bool has_custom_paths(const RelOptInfo* rel);
void set_remote_cheapest(CustomRemotePaths* paths);
/// By total cost; null if there is none.
Path* cheapest_remote_path(const RelOptInfo* rel);

/// The shard that has the rows of both; 0 if none has.
Oid common_shard(Oid a, Oid b);

/// Conditions that are the same for every row are checked by the host, above a path's plan: nothing of the engine can
/// be built on such a path. Marks the relation, and answers true, if its restrictions have one.
bool mark_has_pseudo_constant(PlannerInfo* root, RelOptInfo* rel, List* restrictions);
bool has_pseudo_constant(const RelOptInfo* rel);

/// Whether a path with these properties has a chance among those of its side.
bool add_custom_path_precheck(const RelOptInfo* rel, Cost startup_cost, Cost total_cost, List* pathkeys,
                              Relids required_outer, Side side);
