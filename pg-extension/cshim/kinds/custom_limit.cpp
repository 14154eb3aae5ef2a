#include "cshim/kinds/custom_limit.h"

#include <algorithm>
#include <initializer_list>

#include "cshim/kinds/custom_motion.h"
#include "cshim/kinds/custom_project.h"
#include "cshim/planning/clauses.h"
#include "cshim/planning/hooks.h"
#include "cshim/planning/target_list.h"
#include "exports.h"

using Kind = CustomNode<CustomLimit>;

static int64 estimate_rows(PlannerInfo* root, Node* expr, int64 least) {
  if (!expr) return 0;
  const Const* value = reinterpret_cast<Const*>(estimate_expression_value(root, expr));
  if (!IsA(value, Const)) return -1;
  return value->constisnull ? 0 : std::max(DatumGetInt64(value->constvalue), least);
}

LimitEstimate estimate_limit(PlannerInfo* root) {
  return {estimate_rows(root, root->parse->limitCount, 1), estimate_rows(root, root->parse->limitOffset, 0)};
}

/// Skipping rows is paid before the first one comes; rows that are never fetched aren't paid.
static void add_custom_limit_path(const Query* query, RelOptInfo* rel, Path* input, PathTarget* target,
                                  LimitEstimate limit, Side side) {
  CustomPath* custom = Kind::path_over(rel, input);
  custom->custom_private = encode_private(LimitPrivate{query->limitOffset, query->limitCount, NIL});
  Path* path = &custom->path;
  path->pathtarget = target;
  auto rows_by = [&](int64 estimate) {
    constexpr double guessed_share = 0.10;
    return std::min(estimate > 0 ? double(estimate) : clamp_row_est(guessed_share * input->rows), path->rows);
  };
  auto cost_of = [&](double rows) { return (input->total_cost - input->startup_cost) * rows / input->rows; };
  if (limit.offset != 0) {
    double skipped = rows_by(limit.offset);
    if (input->rows > 0) path->startup_cost += cost_of(skipped);
    path->rows = std::max(1.0, path->rows - skipped);
  }
  if (limit.count != 0) {
    double fetched = rows_by(limit.count);
    if (input->rows > 0) path->total_cost = path->startup_cost + cost_of(fetched);
    path->rows = std::max(1.0, fetched);
  }
  add_custom_path(rel, path, side);
}

/// Such a LIMIT or OFFSET is an error, which the host's own node reports.
static bool is_negative(PlannerInfo* root, Node* rows) {
  const Const* value = reinterpret_cast<Const*>(estimate_expression_value(root, rows));
  return IsA(value, Const) && !value->constisnull && DatumGetInt64(value->constvalue) < 0;
}

/// The host's own limit costs the same, and it was first. But the engine's lets a sort below it keep only the first
/// rows.
static void drop_host_limit(RelOptInfo* final_rel, const Path* input) {
  for (LimitPath* path : each<LimitPath>(final_rel->pathlist)) {
    if (!IsA(path, LimitPath) || path->subpath != input) continue;
    final_rel->pathlist = list_delete_ptr(final_rel->pathlist, path);
    return;
  }
}

static void custom_add_limit_paths(PlannerInfo* root, UpperRelationKind stage, RelOptInfo* input_rel,
                                   RelOptInfo* final_rel, void*) {
  if (stage != UPPERREL_FINAL || !enable_custom_limit || has_pseudo_constant(input_rel)) return;
  PathTarget* target = linitial_node(Path, final_rel->pathlist)->pathtarget;
  if (!target->exprs || !custom_support_targets(target)) return;
  const Query* query = root->parse;
  if (limit_has_ties(query)) return;
  for (Node* rows : {query->limitCount, query->limitOffset})
    if (rows && (!custom_support_expr(rows) || is_negative(root, rows))) return;
  final_rel->relshardid = input_rel->relshardid;
  if (!query->limitCount && !query->limitOffset) return copy_remote_custom_path(final_rel, input_rel, target);

  LimitEstimate limit = estimate_limit(root);
  for (Path* input : each<Path>(remote_pathlist(input_rel)))
    add_custom_limit_path(query, final_rel, input, target, limit, Side::Remote);
  add_motions<CustomLimit>(final_rel);
  // For LIMIT ALL or OFFSET 0 the host has passed the input's own paths on as they are, and some may be freed by now.
  if (limit.count == 0 && limit.offset == 0) return;
  for (Path* input : each<Path>(custom_paths_among(input_rel->pathlist))) {
    if (!can_build_on(root, input)) continue;
    drop_host_limit(final_rel, input);
    add_custom_limit_path(query, final_rel, input, target, limit, Side::Local);
  }
}

void register_create_limit_paths_hook() { install_hook<custom_add_limit_paths>(create_upper_paths_hook); }

Plan* CustomLimit::create_plan(PlannerInfo* root, RelOptInfo*, CustomPath* path, List* tlist, List*, List* children) {
  CustomScan* plan = Kind::new_plan(root, path, tlist, only_subplan(path, children));
  auto range = decode_private<Private>(path->custom_private);
  // The two numbers are needed before there are rows, even where the rows have them as columns.
  plan->custom_private =
      encode_private(Private{with_params_noted(range.offset, plan), with_params_noted(range.limit, plan),
                             over_children(plan->custom_scan_tlist, plan)});
  return &plan->scan.plan;
}
