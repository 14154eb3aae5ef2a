#pragma once
// Another target list on top of a custom path, without leaving the engine.

#include "cshim/custom_node.h"
#include "cshim/planning/remote_paths.h"

/// Of the kinds that need to know nothing but what they deliver.
struct ProjectPrivate {
  List* targetlist;  // refers to the child's rows
  auto cells() { return std::tie(targetlist); }
};

struct CustomProjectState : CustomNodeState, ProjectPrivate {};

struct CustomProject {
  static constexpr const char* name = "Pipelined project";
  using Private = ProjectPrivate;
  using State = CustomProjectState;
  static PlanBuilder create_plan;
};

/// Finishes the plan of such a kind.
Plan* with_projection(CustomScan* plan);

// These make new paths, which the caller adds to a list or builds on.

Path* create_custom_project_path(RelOptInfo* rel, Path* child, PathTarget* target);
/// A copy of the path, under a projection if it delivers anything else than the target.
Path* projected(RelOptInfo* rel, Path* path, PathTarget* target);
/// Likewise, but where its kind can compute any target, the copy does so itself.
Path* retargeted(RelOptInfo* rel, Path* path, PathTarget* target);

/// Gives the parent the child's remote paths, each delivering the target.
void copy_remote_custom_path(RelOptInfo* parent, const RelOptInfo* child, PathTarget* target);

/// The custom path right below one of the host's projections, if the engine can compute what that delivers; or null.
Path* below_projection(Path* path);
/// Below another node of the engine, the host neither checks conditions above a plan nor computes what the engine
/// can't. It passes paths on from one relation to the next, so only the path can tell.
bool can_build_on(PlannerInfo* root, const Path* custom);
/// A path of the host's list as one that the engine can build on: itself, or the engine's projection in place of the
/// host's. Null for any other.
Path* engine_path(PlannerInfo* root, RelOptInfo* rel, Path* path);
