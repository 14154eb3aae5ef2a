// How many rows a clause leaves and how many values an expression has, from the tables' counts of distinct values.

#include <algorithm>
#include <cmath>

#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/planner/stages.hpp"

using namespace host;

namespace {

// Estimates rows from the number of distinct values per column. distinct_values finds that number
// for one column, distinct_combinations multiplies it over the columns of an expression, and the
// selectivity, grouping and hash bucket estimates build on the product. Where nothing is known,
// the constants here stand in.
constexpr double guessed_distinct = 200;
constexpr Selectivity range_selectivity = 1.0 / 3, guessed_selectivity = 0.5;

double distinct_values(PlannerInfo* root, const Var* var) {
  const RelOptInfo* rel = find_base_rel(root, var->varno);
  double distinct = guessed_distinct;
  if (rel->rtekind == RTE_RELATION) {
    const Table* relation = table(planner_rt_fetch(var->varno, root)->relid);
    // A count of zero means that none is declared, and the guess stays.
    if (double declared = relation->distinct[var->varattno - 1]) distinct = declared;
    for (Relation index : each<RelationData>(relation->indexes)) {
      // Only a unique index on this one column makes its values distinct; one on (a, b) may still
      // repeat a.
      const FormData_pg_index* form = index->rd_index;
      if (form->indisunique && form->indnkeyatts == 1 && form->indkey.values[0] == var->varattno)
        distinct = rel->tuples;
    }
  }
  return clamp_row_est(std::min(distinct, rel->tuples));
}

/// As many as the combinations of its columns. With a `relid`, only that relation's count.
double distinct_combinations(PlannerInfo* root, const void* expr, Index relid = 0) {
  double combinations = 1;
  List* seen = NIL;
  for (Var* var : each<Var>(pull_var_clause(as<Node>(expr), PVC_RECURSE_AGGREGATES))) {
    // A column used twice counts once. With 10 values of a and 20 of b, a + b * a has 200
    // combinations; an expression with no columns has 1.
    if ((relid && var->varno != relid) || list_member(seen, var)) continue;
    seen = lappend(seen, var);
    combinations *= distinct_values(root, var);
  }
  return combinations;
}

}  // namespace

// At least one row is assumed, which keeps later products and divisions away from zero.
double clamp_row_est(double rows) { return rows <= 1 ? 1 : std::rint(rows); }

Selectivity clause_selectivity(PlannerInfo* root, Node* clause, int varRelid, JoinType, SpecialJoinInfo*) {
  if (auto restriction = if_is(RestrictInfo, clause)) {
    if (restriction->pseudoconstant) return 1;  // all rows or none
    clause = as<Node>(restriction->clause);
  }
  const OpExpr* op = if_is(OpExpr, clause);
  int strategy = op ? order_strategy(op->opno) : InvalidStrategy;
  if (strategy != BTEqualStrategyNumber) return strategy ? range_selectivity : guessed_selectivity;
  // The side with more distinct values decides: 50 against 200 gives 1/200. With a varRelid,
  // columns of other relations count as constants, so just that relation's side matters.
  return 1 / std::max(distinct_combinations(root, linitial(op->args), varRelid),
                      distinct_combinations(root, lsecond(op->args), varRelid));
}

Selectivity clauselist_selectivity(PlannerInfo* root, List* clauses, int varRelid, JoinType jointype,
                                   SpecialJoinInfo* sjinfo) {
  Selectivity result = 1;
  // Clauses are treated as independent: two that keep a tenth each leave a hundredth, and an empty
  // list keeps everything.
  for (Node* clause : each<Node>(clauses)) result *= clause_selectivity(root, clause, varRelid, jointype, sjinfo);
  return result;
}

double estimate_num_groups(PlannerInfo* root, List* groupExprs, double input_rows, List**) {
  return clamp_row_est(std::min(distinct_combinations(root, groupExprs), input_rows));
}

void estimate_hash_bucket_stats(PlannerInfo* root, Node* hashkey, double nbuckets, Selectivity* mcv_freq,
                                Selectivity* bucketsize_frac) {
  double distinct = distinct_combinations(root, hashkey);
  *mcv_freq = 1 / distinct;
  *bucketsize_frac = 1 / std::min(distinct, nbuckets);
}
