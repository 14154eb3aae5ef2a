#include "cshim/kinds/custom_motion.h"

#include <cmath>

#include "cshim/kinds/plan_depth.h"
#include "cshim/planning/target_list.h"

using Kind = CustomNode<CustomMotion>;

/// One unit for each block, and one for each packet that it fills.
static Cost transfer_cost(const Path* rows) {
  constexpr int64 block_rows = 4096, packet_bytes = 1400;
  double blocks = std::ceil(rows->rows / block_rows);
  return blocks * double(1 + rows->pathtarget->width * block_rows / packet_bytes) + net_motion_penalty;
}

void create_custom_motion_path(RelOptInfo* rel, Path* child, Oid shard) {
  if (too_deep_to_ship(child)) return;
  CustomPath* path = Kind::path_over(rel, copy_custom_path(child));
  path->path.total_cost += transfer_cost(child);
  path->flags = as_custom(child)->flags;
  path->custom_private = encode_private(MotionPrivate{shard, NIL});
  add_path(rel, &path->path);
}

Oid get_custom_motion_source_shard(Path* motion) {
  Assert(Kind::is_path(motion));
  return decode_private<MotionPrivate>(as_custom(motion)->custom_private).shard;
}

Plan* CustomMotion::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List*, List* children) {
  Plan* child = only_subplan(path, children);
  Assert(IsA(child, CustomScan));
  CustomScan* plan = Kind::new_plan(root, path, tlist, child);
  plan->custom_private = encode_private(
      Private{get_custom_motion_source_shard(&path->path), over_children(plan->custom_scan_tlist, plan)});
  return &plan->scan.plan;
}
