// ORDER BY, LIMIT and OFFSET. A path that needs no node for them goes into the next relation as it is. If it loses
// there it is freed, although the list of its own relation still names it.

#include <algorithm>
#include <optional>

#include "host/planner/stages.hpp"

namespace host {
namespace {

constexpr double guessed_share = 0.1;  // of the rows, for a count that isn't known yet

/// What a LIMIT or OFFSET comes to for so many rows; `otherwise` when there is none.
double estimate_count(const Node* count, double rows, double otherwise) {
  if (count && !IsA(count, Const)) return clamp_row_est(guessed_share * rows);
  if (!count || as<Const>(count)->constisnull) return otherwise;
  return std::max(static_cast<double>(DatumGetInt64(as<Const>(count)->constvalue)), 0.0);
}

/// LIMIT ALL and OFFSET 0 change nothing.
bool needs_limit(const Query* query) {
  auto may_be_other_than = [](const Node* count, std::optional<int64> neutral) {
    if (!count || !IsA(count, Const)) return count != nullptr;
    return !as<Const>(count)->constisnull && DatumGetInt64(as<Const>(count)->constvalue) != neutral;
  };
  return may_be_other_than(query->limitCount, std::nullopt) || may_be_other_than(query->limitOffset, 0);
}

Path* create_limit_path(const Query* query, RelOptInfo* rel, Path* input) {
  Path* path = create_upper_path(T_Limit, rel, input);
  path->pathkeys = input->pathkeys;
  double skipped = std::min(estimate_count(query->limitOffset, input->rows, 0), input->rows);
  path->rows =
      clamp_row_est(std::min(estimate_count(query->limitCount, input->rows, input->rows), input->rows - skipped));
  Cost per_row = (input->total_cost - input->startup_cost) / clamp_row_est(input->rows);
  path->startup_cost += per_row * skipped;
  path->total_cost = path->startup_cost + per_row * path->rows;
  return path;
}

}  // namespace

double fraction_fetched(const Query* query) {
  for (const Node* count : {query->limitCount, query->limitOffset})
    if (query->limitCount && count && !IsA(count, Const)) return guessed_share;
  double count = estimate_count(query->limitCount, 0, -1);
  return count < 0 ? 0 : clamp_row_est(count) + estimate_count(query->limitOffset, 0, 0);
}

RelOptInfo* plan_order(PlannerInfo* root, RelOptInfo* input) {
  RelOptInfo* rel = fetch_upper_rel(root, UPPERREL_ORDERED, nullptr);
  for (Path* below : each<Path>(input->pathlist)) {
    if (pathkeys_contained_in(root->sort_pathkeys, below->pathkeys)) {
      add_path(rel, below);
    } else if (below == input->cheapest_total_path) {
      Path* path = create_upper_path(T_Sort, rel, below);
      path->pathkeys = root->sort_pathkeys;
      cost_sort(path, root, path->pathkeys, below->total_cost, below->rows, below->pathtarget->width, 0, work_mem,
                root->tuple_fraction >= 1 ? root->tuple_fraction : -1);
      add_own_path(rel, path);
    }
  }
  finish_stage(root, UPPERREL_ORDERED, input, rel);
  return rel;
}

void plan_limit(PlannerInfo* root, RelOptInfo* input) {
  const Query* query = root->parse;
  RelOptInfo* rel = final_relation(root);
  for (Path* below : each<Path>(input->pathlist)) {
    if (needs_limit(query))
      add_own_path(rel, create_limit_path(query, rel, below));
    else
      add_path(rel, below);
  }
  finish_stage(root, UPPERREL_FINAL, input, rel);
}

}  // namespace host
