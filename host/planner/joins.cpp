// The search for the best order of joins. The server's own method is the nested loop.

#include <algorithm>
#include <bit>

#include "host/planner/stages.hpp"

namespace host {
namespace {

/// More are joined in the order in which the query names them.
constexpr int most_relations_searched = 6;

/// Two relations that may be joined. Of a special join, `left` is its left side.
struct Pair {
  RelOptInfo *left, *right;
  SpecialJoinInfo* join;
};

/// Nothing where a special join forbids it: its right side meets other relations only as a whole, and only in that
/// join.
std::optional<Pair> legal_pair(const PlannerInfo* root, RelOptInfo* a, RelOptInfo* b) {
  Relids both = bms_union(a->relids, b->relids);
  Pair pair = {a, b, nullptr};
  for (SpecialJoinInfo* join : each<SpecialJoinInfo>(root->join_info_list)) {
    Relids right = join->min_righthand;
    if (!bms_overlap(right, both) || bms_is_subset(both, right)) continue;
    auto made_in = [right](const RelOptInfo* rel) { return bms_subset_compare(right, rel->relids) == BMS_SUBSET1; };
    if (made_in(a) || made_in(b)) continue;
    if (pair.join) return std::nullopt;
    pair = bms_equal(b->relids, right) ? Pair{a, b, join} : Pair{b, a, join};
    if (!bms_equal(pair.right->relids, right) || !bms_is_subset(join->min_lefthand, pair.left->relids))
      return std::nullopt;
  }
  // A lateral subquery must be on the inner side of what it refers to.
  bool left_can_be_outer = !bms_overlap(pair.left->lateral_relids, pair.right->relids);
  bool right_can_be_outer = !pair.join && !bms_overlap(pair.right->lateral_relids, pair.left->relids);
  if (!left_can_be_outer && !right_can_be_outer) return std::nullopt;
  if (!pair.join) {
    pair.join = makeNode(SpecialJoinInfo);
    *pair.join = {T_SpecialJoinInfo, a->relids, b->relids, a->relids, b->relids, JOIN_INNER};
  }
  return pair;
}

/// The pair's join clauses: those that can be checked now, or those that need yet more relations.
List* join_clauses(const Pair& pair, Relids relids, bool checked_here) {
  List* clauses = NIL;
  for (RestrictInfo* clause : each<RestrictInfo>(joined(pair.left->joininfo, pair.right->joininfo)))
    if (bms_is_subset(clause->required_relids, relids) == checked_here && !list_member_ptr(clauses, clause))
      clauses = lappend(clauses, clause);
  return clauses;
}

// ---- estimates ----

SemiAntiJoinFactors estimate_matches(PlannerInfo* root, const Pair& pair, List* restrictions) {
  List* conditions = NIL;
  for (RestrictInfo* restriction : each<RestrictInfo>(restrictions))
    if (!IS_OUTER_JOIN(pair.join->jointype) || !restriction->is_pushed_down)
      conditions = lappend(conditions, restriction);
  double matches = pair.right->rows * selectivity(root, conditions);
  return {std::min(matches, 1.0), std::max(matches, 1.0)};
}

double estimate_rows(const Pair& pair, const SemiAntiJoinFactors& matches) {
  constexpr double least_unmatched = 0.1;  // whoever asks for such rows expects some
  JoinType type = pair.join->jointype;
  double matched = type == JOIN_ANTI ? 0 : matches.outer_match_frac * (type == JOIN_SEMI ? 1 : matches.match_count);
  double unmatched = IS_OUTER_JOIN(type) ? std::max(1 - matches.outer_match_frac, least_unmatched) : 0;
  return clamp_row_est(pair.left->rows * (matched + unmatched));
}

// ---- paths ----

/// A join within the right side of a special join may take parameters from outside: nothing else can get there.
Relids parameter_sources(const PlannerInfo* root, const RelOptInfo* joinrel) {
  Relids sources = bms_copy(joinrel->lateral_relids);
  for (SpecialJoinInfo* join : each<SpecialJoinInfo>(root->join_info_list))
    if (bms_is_subset(joinrel->relids, join->min_righthand))
      sources = bms_add_members(sources, bms_difference(root->all_baserels, join->min_righthand));
  return sources;
}

void add_nested_loops(PlannerInfo* root, RelOptInfo* joinrel, RelOptInfo* outer_rel, RelOptInfo* inner_rel,
                      JoinType type, JoinPathExtraData* extra) {
  for (Path* outer : each<Path>(outer_rel->pathlist)) {
    if (bms_overlap(PATH_REQ_OUTER(outer), inner_rel->relids)) continue;
    List* keys = build_join_pathkeys(root, joinrel, type, outer->pathkeys);
    for (Path* inner : each<Path>(inner_rel->cheapest_parameterized_paths)) {
      Relids required = calc_nestloop_required_outer(outer_rel->relids, PATH_REQ_OUTER(outer), inner_rel->relids,
                                                     PATH_REQ_OUTER(inner));
      if (required && !bms_overlap(required, extra->param_source_rels)) continue;
      JoinCostWorkspace costs;
      initial_cost_nestloop(root, &costs, type, outer, inner, extra);
      add_own_path(joinrel, &create_nestloop_path(root, joinrel, type, &costs, extra, outer, inner, extra->restrictlist,
                                                  keys, required)
                                 ->path);
    }
  }
}

void add_paths(PlannerInfo* root, RelOptInfo* joinrel, RelOptInfo* outer, RelOptInfo* inner, JoinType type,
               JoinPathExtraData extra) {
  if (type != JOIN_RIGHT) add_nested_loops(root, joinrel, outer, inner, type, &extra);
  if (set_join_pathlist_hook) set_join_pathlist_hook(root, joinrel, outer, inner, type, &extra);
}

RelOptInfo* make_join_relation(PlannerInfo* root, const Pair& pair, Relids relids) {
  RelOptInfo* joinrel = makeNode(RelOptInfo);
  joinrel->reloptkind = RELOPT_JOINREL;
  joinrel->relids = relids;
  joinrel->consider_startup = root->tuple_fraction > 0;
  joinrel->reltarget = needed_target(root, relids);
  joinrel->lateral_relids = bms_difference(bms_union(pair.left->lateral_relids, pair.right->lateral_relids), relids);
  joinrel->joininfo = join_clauses(pair, relids, false);
  return joinrel;
}

/// Adds the ways to join the two, if there are any, to the relation of both, which is made when there is none yet.
void join(PlannerInfo* root, RelOptInfo* a, RelOptInfo* b, RelOptInfo*& joinrel) {
  std::optional<Pair> pair = legal_pair(root, a, b);
  if (!pair) return;
  auto [left, right, special] = *pair;
  JoinType type = special->jointype;
  Relids relids = bms_union(a->relids, b->relids);
  List* restrictions = join_clauses(*pair, relids, true);
  SemiAntiJoinFactors matches = estimate_matches(root, *pair, restrictions);
  if (!joinrel) {
    joinrel = make_join_relation(root, *pair, relids);
    joinrel->rows = estimate_rows(*pair, matches);
  }
  if (is_dummy_rel(joinrel) || is_dummy_rel(left) || (is_dummy_rel(right) && !IS_OUTER_JOIN(type)))
    return mark_dummy(joinrel);
  JoinPathExtraData extra = {restrictions, false, special, matches, parameter_sources(root, joinrel)};
  add_paths(root, joinrel, left, right, type, extra);
  if (type == JOIN_INNER || type == JOIN_LEFT)
    add_paths(root, joinrel, right, left, type == JOIN_LEFT ? JOIN_RIGHT : type, extra);
}

// ---- orders ----

RelOptInfo* join_as_written(PlannerInfo* root, const Node* tree) {
  if (auto reference = if_is(RangeTblRef, tree)) return find_base_rel(root, reference->rtindex);
  RelOptInfo *left = join_as_written(root, as<JoinExpr>(tree)->larg), *joinrel = nullptr;
  join(root, left, join_as_written(root, as<JoinExpr>(tree)->rarg), joinrel);
  set_cheapest(joinrel);
  return joinrel;
}

/// Every set of relations from every two parts of it. Sets are bit masks, so the parts come first.
RelOptInfo* join_in_every_order(PlannerInfo* root, int count) {
  RelOptInfo* made[1 << most_relations_searched] = {};
  unsigned all = (1u << count) - 1;
  for (unsigned set = 1; set <= all; set++) {
    if (std::has_single_bit(set)) {
      made[set] = find_base_rel(root, std::bit_width(set));
      continue;
    }
    for (unsigned part = 1; part < std::bit_floor(set); part++)
      if ((part & set) == part && made[part] && made[set - part]) join(root, made[part], made[set - part], made[set]);
    if (made[set]) set_cheapest(made[set]);
  }
  return made[all];
}

}  // namespace

RelOptInfo* plan_joins(PlannerInfo* root) {
  int count = bms_num_members(root->all_baserels);
  return count <= most_relations_searched ? join_in_every_order(root, count)
                                          : join_as_written(root, root->parse->jointree);
}

}  // namespace host
