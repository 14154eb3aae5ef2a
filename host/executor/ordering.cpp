// Sort, Unique and Agg. Each reads its whole input into memory and orders it; the last two then go through the groups
// of equal rows.

#include <algorithm>

#include "host/catalog/entries.hpp"
#include "host/executor/node_kind.hpp"
#include "host/nodes/own_plans.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

// Shared by all three node kinds, with `ps` first because of the casts. `next` is the index of the
// first row not yet handed out.
struct OrderingState {
  PlanState ps;
  TupleDesc input;
  MemoryContext memory;   // of the rows
  TupleTableSlot** rows;  // null until they are read
  int count, next;
};

/// The order of a node's keys.
struct RowOrder {
  // `column` counts from 0. `direction` is -1 for descending keys, and `null_side` is -1 where
  // nulls come first.
  struct Key {
    int column, direction, null_side;
  };

  explicit RowOrder(const PlanState* node) : keys(allocate<Key>(list_length(as<OrderingPlan>(node->plan)->keys))) {
    // The key's reference number is used as the column's position in the input, so the plan must
    // number them alike.
    for (SortGroupClause* key : each<SortGroupClause>(as<OrderingPlan>(node->plan)->keys))
      keys[count++] = {static_cast<int>(key->tleSortGroupRef) - 1,
                       order_strategy(key->sortop) == BTLessStrategyNumber ? 1 : -1, key->nulls_first ? -1 : 1};
  }

  /// Whether `a` comes before `b`.
  bool operator()(const TupleTableSlot* a, const TupleTableSlot* b) const {
    for (auto [i, direction, null_side] : std::span(keys, count)) {
      const FormData_pg_attribute* column = TupleDescAttr(a->tts_tupleDescriptor, i);
      // Nulls are placed by `null_side` alone and don't turn with the direction. If only `a` is
      // null, it comes later with `null_side` 1 and earlier with -1; two nulls are equal and leave
      // the decision to the next key.
      int order = a->tts_isnull[i] || b->tts_isnull[i]
                      ? null_side * compare(a->tts_isnull[i], b->tts_isnull[i])
                      : direction * compare_values(column->atttypid, a->tts_values[i], column->atttypid,
                                                   b->tts_values[i], column->attcollation);
      if (order) return order < 0;
    }
    // Equal rows come before each other in neither direction. `std::sort` requires this, and
    // `next_group` recognizes equal rows by it.
    return false;
  }

  Key* keys;
  int count = 0;
};

// A deep copy, since the input may reuse its slot and the memory behind it for the next row. Slot
// and values are allocated in the current context, so the caller has to switch to the one that
// keeps the rows.
TupleTableSlot* copy_row(const TupleTableSlot* row, TupleDesc columns) {
  TupleTableSlot* copy = ExecAllocTableSlot(columns);
  for (int i = 0; i < columns->natts; i++) {
    const FormData_pg_attribute* column = TupleDescAttr(columns, i);
    copy->tts_isnull[i] = row->tts_isnull[i];
    if (!row->tts_isnull[i]) copy->tts_values[i] = datumCopy(row->tts_values[i], column->attbyval, column->attlen);
  }
  return ExecStoreVirtualTuple(copy);
}

void read_input(OrderingState* state) {
  List* rows = NIL;
  // The input runs in the caller's memory context; only the copies go to `state->memory`.
  for (TupleTableSlot* row; !TupIsNull(row = ExecProcNode(state->ps.lefttree));) {
    MemoryContext old_context = MemoryContextSwitchTo(state->memory);
    rows = lappend(rows, copy_row(row, state->input));
    MemoryContextSwitchTo(old_context);
  }
  MemoryContext old_context = MemoryContextSwitchTo(state->memory);
  state->rows = allocate<TupleTableSlot*>(list_length(rows));
  for (TupleTableSlot* row : each<TupleTableSlot>(rows)) state->rows[state->count++] = row;
  // The sort isn't stable, so rows with equal keys may come in any order.
  std::sort(state->rows, state->rows + state->count, RowOrder(&state->ps));
  MemoryContextSwitchTo(old_context);
}

/// The rows that come next and are equal, in the memory of the node's present row. None at the end.
List* next_group(OrderingState* state) {
  CHECK_FOR_INTERRUPTS();
  if (!state->rows) read_input(state);
  // Frees the group before this one. It has to come before the new list and the keys are allocated
  // in the same memory.
  ResetExprContext(state->ps.ps_ExprContext);
  MemoryContext old_context = MemoryContextSwitchTo(state->ps.ps_ExprContext->ecxt_per_tuple_memory);
  RowOrder before(&state->ps);
  List* group = NIL;
  // As the rows are sorted, one that the first doesn't come before is equal to it. Keys 1, 1, 2
  // give a group of two and leave `next` at 2. Without keys no row comes before another, and the
  // whole input is one group.
  for (int first = state->next; state->next < state->count && !before(state->rows[first], state->rows[state->next]);)
    group = lappend(group, state->rows[state->next++]);
  MemoryContextSwitchTo(old_context);
  return group;
}

TupleTableSlot* next_sorted(PlanState* node) {
  auto state = as<OrderingState>(node);
  CHECK_FOR_INTERRUPTS();
  if (!state->rows) read_input(state);
  // Hands out the stored slot itself; it stays valid until a rescan.
  return state->next < state->count ? state->rows[state->next++] : nullptr;
}

TupleTableSlot* next_unique(PlanState* node) {
  List* group = next_group(as<OrderingState>(node));
  return group ? linitial_node(TupleTableSlot, group) : nullptr;
}

/// Columns outside of aggregates are those of the group's first row.
TupleTableSlot* next_aggregated(PlanState* node) {
  ExprContext* context = node->ps_ExprContext;
  for (;;) {
    // Aggregates without keys give one row even for empty input, such as a count of 0. This must
    // be asked before `next_group` fills `rows`, and it holds for the first call only, so the next
    // one can end.
    bool may_be_empty = !as<OrderingState>(node)->rows && !as<Agg>(node->plan)->keys;
    List* group = context->ecxt_group = next_group(as<OrderingState>(node));
    if (!group && !may_be_empty) return nullptr;
    context->ecxt_outertuple = group ? linitial_node(TupleTableSlot, group) : nullptr;
    // A group that fails the quals is skipped, and the loop goes on to the next.
    if (ExecQual(node->qual, context)) return project(node, nullptr);
  }
}

PlanState* init(Plan* plan, EState* estate, int eflags) {
  OrderingState* state = makeNode(OrderingState);
  init_plan_state(&state->ps, plan, estate);
  state->ps.lefttree = ExecInitNode(plan->lefttree, estate, eflags);
  state->input = ExecTypeFromTL(plan->lefttree->targetlist, false);
  // A context of its own lets a rescan drop all rows at once.
  state->memory = AllocSetContextCreate(estate->es_query_cxt, "ordered rows", ALLOCSET_DEFAULT_SIZES);
  // Sort and Unique return input rows as they are; only Agg computes new ones.
  if (IsA(plan, Agg)) init_projection(&state->ps, nullptr);
  return &state->ps;
}

void rescan(PlanState* node) {
  auto state = as<OrderingState>(node);
  // The rows die here, so the pointer to them must be cleared too. That also makes the next call
  // read and sort the input again.
  MemoryContextReset(state->memory);
  state->rows = nullptr;
  state->count = state->next = 0;
  rescan_child(node, node->lefttree);
}

}  // namespace

const NodeKind sort_kind = {init, next_sorted, rescan, end_children};
const NodeKind unique_kind = {init, next_unique, rescan, end_children};
const NodeKind aggregate_kind = {init, next_aggregated, rescan, end_children};

}  // namespace host
