#pragma once
// A relation's second list of paths: those whose plans run next to a shard. They can't be planned here as they are;
// others are built on them.

#include "host/host.h"

struct CustomRemotePaths {
  List* pathlists;
  // The same roles as those of a relation's own paths.
  Path *cheapest_startup_path, *cheapest_total_path, *cheapest_unique_path;
  List* cheapest_parameterized_paths;
  bool cheapest_set;
  bool has_pseudo_constant;  // among the relation's restrictions
};

/// Null without a second list.
CustomRemotePaths* get_remote_custom_paths(const RelOptInfo* rel);
/// Lets the path compete with the others of the second list.
void add_remote_custom_path(RelOptInfo* rel, Path* path);
/// Whether the relation has a custom path in either list.
bool has_custom_paths(const RelOptInfo* rel);
void set_remote_cheapest(CustomRemotePaths* paths);

void mark_has_pseudo_constant(RelOptInfo* rel);
bool has_pseudo_constant(const RelOptInfo* rel);

/// Gives the parent the child's second list, with every path delivering the target.
void copy_remote_custom_path(RelOptInfo* parent, const RelOptInfo* child, PathTarget* target);

/// Whether a path with these properties has a chance in the second list (`remote`) or the relation's own.
bool add_custom_path_precheck(const RelOptInfo* rel, Cost startup_cost, Cost total_cost, List* pathkeys,
                              Relids required_outer, bool remote);
