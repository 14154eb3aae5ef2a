// From the restrictions of a partitioned table to the steps that find the partitions worth reading.

#include <algorithm>

#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/executor/pruning.hpp"
#include "host/nodes/own_plans.hpp"
#include "host/planner/stages.hpp"

namespace host {
namespace {

/// From when on a value is known.
enum Moment { Planning, Start, Execution, Never };

// The latest moment among all parts of the value: a constant alone gives Planning, an external
// parameter added to an executor parameter gives Execution. Never is the greatest, so no parameter
// met later can lower it.
Moment known_from(const Expr* value) {
  Moment moment = Planning;
  walk(value, [&moment](Node* node) {
    if (IsA(node, Var) || IsA(node, SubPlan)) moment = Never;
    if (auto param = if_is(Param, node))
      moment = std::max(moment, param->paramkind == PARAM_EXTERN ? Start : Execution);
    return true;
  });
  return moment;
}

/// The steps of one level, with the values that are known at some moment. Each function returns the id of the step
/// that it has added last, or `no_step` where a clause says nothing about the key.
struct StepBuilder {
  static constexpr int no_step = -1;

  const Partitions& partitions;
  Index relid;
  Moment moment;
  List* steps = NIL;
  bool learns = false;  // some value wasn't known before

  // The id is the position in the list. A step is added after its sources, so ids always point
  // backwards and the steps can run in list order.
  int add(PartitionPruneStep* step) {
    step->step_id = list_length(steps);
    steps = lappend(steps, step);
    return step->step_id;
  }

  int combine(PartitionPruneCombineOp op, List* sources) {
    PartitionPruneStepCombine* step = makeNode(PartitionPruneStepCombine);
    step->combineOp = op;
    step->source_stepids = sources;
    return add(&step->step);
  }

  // A clause that says nothing may be left out of an AND, since the others still hold and the
  // result only gets wider. A single source needs no combining step.
  int all_of(List* clauses) {
    List* sources = NIL;
    for (Expr* clause : each<Expr>(clauses))
      if (int step = one(clause); step != no_step) sources = lappend_int(sources, step);
    if (list_length(sources) > 1) return combine(PARTPRUNE_COMBINE_INTERSECT, sources);
    return sources ? linitial_int(sources) : no_step;
  }

  int any_of(List* clauses) {
    List* sources = NIL;
    for (Expr* clause : each<Expr>(clauses)) {
      int step = one(clause);
      // In an OR a silent clause must not be dropped: for `key = 1 OR other = 2`, keeping only the
      // first part would lose rows. A combining step without sources stands in for it.
      sources = lappend_int(sources, step == no_step ? combine(PARTPRUNE_COMBINE_UNION, NIL) : step);
    }
    return combine(PARTPRUNE_COMBINE_UNION, sources);
  }

  int null_test(const NullTest* test) {
    const Var* var = if_is(Var, test->arg);
    // Only IS NULL on the key column itself is used; the key is a single column, hence position 0
    // below.
    if (test->nulltesttype != IS_NULL || !var || var->varno != relid || var->varattno != partitions.key->attnum)
      return no_step;
    PartitionPruneStepOp* step = makeNode(PartitionPruneStepOp);
    step->nullkeys = bms_make_singleton(0);
    return add(&step->step);
  }

  int comparison(const Expr* clause) {
    const PartitionSchemeData& scheme = partitions.scheme;
    auto found = as_comparison(clause, relid, partitions.key->attnum, *scheme.partcollation);
    // A value known too late for this moment gives no step now; a builder for a later moment can
    // still use the clause.
    if (!found || known_from(found->value) > moment) return no_step;
    const OperatorRow* op = operator_row(found->opno);
    int strategy = get_op_opfamily_strategy(op->oid, *scheme.partopfamily);
    // Strategy 0 means that the operator isn't in the key's family. That is accepted only for `<>`
    // on list partitions.
    if (!strategy && (scheme.strategy != PARTITION_STRATEGY_LIST || strcmp(NameStr(op->oprname), "<>") != 0))
      return no_step;
    // Earlier values build steps as well, but don't count as news. With moment Start, `key = 5`
    // leaves this false and `key = $1` with an external parameter sets it.
    learns |= known_from(found->value) == moment;
    PartitionPruneStepOp* step = makeNode(PartitionPruneStepOp);
    step->opstrategy = static_cast<StrategyNumber>(strategy);
    step->exprs = list_make1(found->value);
    // Chosen by the operator's own argument types, as the value's type may differ from the key's.
    step->cmpfns = list_make1_oid(partition_support_function(scheme.strategy, op->oprleft, op->oprright));
    return add(&step->step);
  }

  int one(const Expr* clause) {
    if (auto test = if_is(NullTest, clause)) return null_test(test);
    const BoolExpr* boolean = if_is(BoolExpr, clause);
    if (!boolean) return comparison(clause);
    // NOT says nothing about the key here.
    return boolean->boolop == AND_EXPR  ? all_of(boolean->args)
           : boolean->boolop == OR_EXPR ? any_of(boolean->args)
                                        : no_step;
  }
};

const Partitions& partitions_of(PlannerInfo* root, const RelOptInfo* rel) {
  return *table(planner_rt_fetch(rel->relid, root)->relid)->partitions;
}

/// None where they could prune no more than those of an earlier moment.
List* make_steps(PlannerInfo* root, const RelOptInfo* rel, List* clauses, Moment moment) {
  StepBuilder builder = {partitions_of(root, rel), rel->relid, moment};
  builder.all_of(clauses);
  // At planning time there is no earlier moment to compare with, so the steps are returned in any
  // case.
  return builder.learns || moment == Planning ? builder.steps : NIL;
}

// The position of the child path made for that very relation, or -1 if the append has none.
int subplan_of(const RelOptInfo* rel, List* subpaths) {
  for (int i = 0; i < list_length(subpaths); i++)
    if (list_nth_node(Path, subpaths, i)->parent == rel) return i;
  return -1;
}

/// Adds the record of this level and of those below whose partitions are children of the append; returns its position.
int add_level(PlannerInfo* root, const RelOptInfo* rel, List* clauses, List* subpaths, List** levels) {
  PartitionedRelPruneInfo* level = makeNode(PartitionedRelPruneInfo);
  // Taken before the append and before the recursion, which adds further levels behind this one.
  int position = list_length(*levels);
  *levels = lappend(*levels, level);
  level->reloid = planner_rt_fetch(rel->relid, root)->relid;
  level->initial_pruning_steps = make_steps(root, rel, clauses, Start);
  level->exec_pruning_steps = make_steps(root, rel, clauses, Execution);
  for (RelOptInfo* partition : std::span(rel->part_rels, rel->nparts)) {
    // A partition has either a child of the append or a level of its own. With -1 in both maps
    // there is nothing to read for it, for example after pruning at planning time.
    int subplan = subplan_of(partition, subpaths), sublevel = -1;
    if (subplan < 0 && IS_PARTITIONED_REL(partition))
      sublevel = add_level(root, partition, as<List>(for_partition(root, partition, clauses)), subpaths, levels);
    // Both maps get one entry per partition, so their positions match those in part_rels.
    level->subplan_map = lappend_int(level->subplan_map, subplan);
    level->subpart_map = lappend_int(level->subpart_map, sublevel);
  }
  return position;
}

}  // namespace

Bitmapset* unpruned_partitions(PlannerInfo* root, const RelOptInfo* rel) {
  List* steps = make_steps(root, rel, extract_actual_clauses(rel->baserestrictinfo, false), Planning);
  return run_pruning_steps(partitions_of(root, rel), steps, nullptr);
}

List* plan_run_time_pruning(PlannerInfo* root, const AppendPath* path) {
  if (!path->partitioned_rels) return NIL;
  const RelOptInfo* rel = path->path.parent;
  List* clauses = extract_actual_clauses(scan_restrictions(rel, path->path.param_info), false);
  List* levels = NIL;
  // Outer variables must become parameters first: as Vars they would count as never known, as
  // executor parameters they are known during execution.
  add_level(root, rel, replace_nestloop_params(root, clauses), path->subpaths, &levels);
  // One level with steps is enough to keep all of them, because subpart_map refers to positions in
  // the whole list.
  for (PartitionedRelPruneInfo* level : each<PartitionedRelPruneInfo>(levels))
    if (level->initial_pruning_steps || level->exec_pruning_steps) return levels;
  return NIL;
}

}  // namespace host
