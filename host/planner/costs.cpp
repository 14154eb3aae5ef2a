// What expressions and nodes cost, in time and in memory.

#include <algorithm>
#include <bit>
#include <cmath>

#include "host/planner/stages.hpp"

using namespace host;

// Puts estimated costs on expressions and on aggregate, sort and append paths, and sizes hash
// tables. Expression costs come from a walk that counts operators, functions and subplans but
// stops at aggregates, which get_agg_clause_costs charges separately. The path functions build on
// these and on the row counts and costs of their input, and write the result into the path they
// are given.
void cost_qual_eval(QualCost* cost, List* quals, PlannerInfo* root) {
  cost_qual_eval_node(cost, as<Node>(quals), root);
}

void cost_qual_eval_node(QualCost* cost, Node* qual, PlannerInfo*) {
  *cost = {0, 0};
  walk(qual, [cost](Node* node) {
    if (IsA(node, OpExpr) || IsA(node, FuncExpr)) cost->per_tuple += cpu_operator_cost;
    if (auto subplan = if_is(SubPlan, node)) cost->per_tuple += subplan->per_call_cost;
    return !IsA(node, Aggref);  // has a cost of its own
  });
}

void get_tablespace_page_costs(Oid, double* random, double* sequential) {
  if (random) *random = random_page_cost;
  if (sequential) *sequential = seq_page_cost;
}

// Adds to what is in costs, so the caller has to zero it first.
void get_agg_clause_costs(PlannerInfo* root, Node* clause, AggSplit, AggClauseCosts* costs) {
  constexpr Size state_bytes = 32;
  walk(clause, [=](Node* node) {
    if (!IsA(node, Aggref)) return true;
    QualCost arguments;
    cost_qual_eval(&arguments, as<Aggref>(node)->args, root);
    costs->numAggs++;
    costs->transCost.per_tuple += cpu_operator_cost + arguments.per_tuple;
    costs->finalCost += cpu_operator_cost;
    costs->transitionSpace += state_bytes;
    return false;
  });
}

void cost_agg(Path* path, PlannerInfo* root, AggStrategy aggstrategy, const AggClauseCosts* aggcosts, int numGroupCols,
              double numGroups, List* quals, Cost, Cost input_total_cost, double input_tuples) {
  double groups = aggstrategy == AGG_PLAIN ? 1 : numGroups;
  QualCost having;
  cost_qual_eval(&having, quals, root);
  // HAVING reduces the rows that come out but not the groups that are finished: of 200 groups with
  // a selectivity of 0.5, 100 rows are left, while the total cost below covers 200.
  path->rows = clamp_row_est(groups * selectivity(root, quals));
  // No group is complete until the whole input is read, so the input's total cost is part of the
  // startup cost.
  path->startup_cost =
      input_total_cost + (aggcosts->transCost.per_tuple + cpu_operator_cost * numGroupCols) * input_tuples;
  path->total_cost = path->startup_cost + (aggcosts->finalCost + cpu_tuple_cost + having.per_tuple) * groups;
}

void cost_sort(Path* path, PlannerInfo*, List*, Cost input_cost, double tuples, int width, Cost comparison_cost,
               int sort_mem, double limit_tuples) {
  // With a limit, at most twice that many tuples are held at once. For 10 out of 10000, that is
  // 20, so a tuple costs about 4.3 comparisons instead of 13.3. A limit of zero or less means
  // none.
  double kept = limit_tuples > 0 ? std::min(2 * limit_tuples, tuples) : tuples;
  // sort_mem is in kilobytes. Once the kept tuples exceed it, the whole input counts as spilled,
  // and each page is charged twice below, for writing and reading.
  double spilled_pages = kept * width > sort_mem * 1024.0 ? tuples * width / BLCKSZ : 0;
  path->rows = tuples;
  path->startup_cost = input_cost +
                       (comparison_cost + 2 * cpu_operator_cost) * tuples * std::log2(std::max(kept, 2.0)) +
                       2 * seq_page_cost * spilled_pages;
  path->total_cost = path->startup_cost + cpu_operator_cost * tuples;
}

void cost_append(AppendPath* append) {
  Path* path = &append->path;
  path->rows = path->total_cost = 0;
  // The first row needs just the first child to have started; an append without children costs
  // nothing.
  path->startup_cost = append->subpaths ? linitial_node(Path, append->subpaths)->startup_cost : 0;
  for (Path* child : each<Path>(append->subpaths)) {
    path->rows += child->rows;
    path->total_cost += child->total_cost + cpu_tuple_cost / 2 * child->rows;
  }
}

void ExecChooseHashTableSize(double ntuples, int tupwidth, bool, bool, int, size_t* space_allowed, int* numbuckets,
                             int* numbatches, int* num_skew_mcvs) {
  constexpr double fewest_buckets = 1024, most = 1 << 24;
  // Rounds up to a power of two, at most 2^24, and gives 1 for an empty input. With 100000 tuples
  // of 100 bytes and a work_mem of 4096 kB, the ratio 2.4 becomes 4 batches, and the 25000 tuples
  // in each batch get 32768 buckets.
  auto power_of_two = [=](double count) {
    return static_cast<int>(std::bit_ceil(static_cast<unsigned>(std::ceil(std::min(count, most)))));
  };
  *space_allowed = static_cast<size_t>(work_mem) * 1024;
  *numbatches = power_of_two(ntuples * tupwidth / static_cast<double>(*space_allowed));
  *numbuckets = power_of_two(std::max(ntuples / *numbatches, fewest_buckets));
  *num_skew_mcvs = 0;
}

Size hash_agg_entry_size(int numAggs) {
  constexpr Size entry_bytes = 24, bytes_per_aggregate = 16;
  return entry_bytes + numAggs * bytes_per_aggregate;
}
