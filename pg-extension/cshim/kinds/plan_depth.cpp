#include "cshim/kinds/plan_depth.h"

#include "cshim/kinds/custom_sort.h"

/// Executors read 127 arrays and objects inside one another, and a node of a plan or of an expression takes two. The
/// margin is for what only binding adds: the AND around a filter, the cast of a join key, the records that hold
/// aggregates and steps of pruning, the parts of a constant.
static constexpr int readable_levels = 127, levels_per_node = 2, margin = 17;
static constexpr int deepest_shipped = (readable_levels - margin) / levels_per_node;

/// Whether an expression, or one in a private list, nests deeper than the `int` at `context` says.
static bool expression_exceeds(Node* node, void* context) {
  if (!node || IsA(node, Integer) || IsA(node, IntList)) return false;
  if (IsA(node, RestrictInfo))
    return expression_exceeds(as_node(reinterpret_cast<RestrictInfo*>(node)->clause), context);
  bool leaves_no_node = IsA(node, List) || IsA(node, TargetEntry) || IsA(node, RelabelType);
  int room = *static_cast<int*>(context) - (leaves_no_node ? 0 : 1);
  return room < 0 || expression_tree_walker(node, expression_exceeds, &room);
}

/// Whether anything that the path's own node may have to evaluate does.
static bool expressions_exceed(Path* path, int room) {
  auto exceeds = [&](auto* exprs) { return expression_exceeds(as_node(exprs), &room); };
  if (exceeds(path->pathtarget->exprs) || exceeds(path->parent->baserestrictinfo)) return true;
  if (path->param_info && exceeds(path->param_info->ppi_clauses)) return true;
  if (IsA(path, NestPath)) return exceeds(reinterpret_cast<JoinPath*>(path)->joinrestrictinfo);
  if (CustomNode<CustomSort>::is_path(path))
    for (PathKey* key : each<PathKey>(path->pathkeys))
      for (EquivalenceMember* member : each<EquivalenceMember>(key->pk_eclass->ec_members))
        if (exceeds(member->em_expr)) return true;
  return IsA(path, CustomPath) && exceeds(as_custom(path)->custom_private);
}

static bool path_exceeds(Path* path, int room) {
  if (IsA(path, CustomPath)) room--;  // the host's paths in between only lend their parts to the one above
  if (room < 0 || expressions_exceed(path, room)) return true;
  if (IsA(path, SubqueryScanPath)) return path_exceeds(reinterpret_cast<SubqueryScanPath*>(path)->subpath, room);
  if (IsA(path, NestPath)) {
    const JoinPath* loop = reinterpret_cast<JoinPath*>(path);
    return path_exceeds(loop->outerjoinpath, room) || path_exceeds(loop->innerjoinpath, room);
  }
  List* children = IsA(path, CustomPath)   ? as_custom(path)->custom_paths
                   : IsA(path, AppendPath) ? reinterpret_cast<AppendPath*>(path)->subpaths
                                           : NIL;
  for (Path* child : each<Path>(children))
    if (path_exceeds(child, room)) return true;
  return false;
}

bool too_deep_to_ship(Path* path) { return path_exceeds(path, deepest_shipped); }
