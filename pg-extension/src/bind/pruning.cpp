/*
 * Translates the host's pruning of partitions at run time into the engine's form. bind_pruning
 * goes through the partitioned tables and their levels; bind_level takes over the maps of a level,
 * then its bounds through bind_schema, then its steps in order. What the engine can't evaluate or
 * compare as the host does gives nullopt, which passes up through all of them, so the append is
 * bound without any pruning. Input that makes no sense, such as a table without bounds, is a fault
 * instead.
 */
#include "src/bind/pruning.hpp"

#include "cshim/planning/signatures.h"
#include "src/comparator.hpp"
#include "src/sys/setjump.hpp"
#include "src/types.hpp"

namespace engine {

// The search returns the next member after the given number, hence the start at -1, and something
// negative at the end. The numbers come out in rising order; a null set has none.
static std::vector<uint64_t> members(const Bitmapset* set) {
  std::vector<uint64_t> numbers;
  for (int number = -1; (number = bms_next_member(set, number)) >= 0;) numbers.push_back(number);
  return numbers;
}

/// The host says -1 for none.
static std::vector<std::optional<uint64_t>> positions(const int* numbers, int count) {
  // All entries start as none, and 0 is a real position: -1, 0, 3 becomes none, 0, 3.
  std::vector<std::optional<uint64_t>> result(count);
  for (int i = 0; i < count; i++)
    if (numbers[i] >= 0) result[i] = numbers[i];
  return result;
}

/// A function that compares or hashes keys.
static FunctionHead head_of(Oid function) {
  // A function that doesn't exist comes back without a name.
  FunctionHead head = host_call([&] { return function_head(function); });
  if (!head.name) fault("the host has no function " + std::to_string(function) + " of a partition key");
  return head;
}

// ---- bounds ----

static PartitionStrategy strategy_of(char letter) {
  if (letter == PARTITION_STRATEGY_HASH) return PartitionStrategy::Hash;
  if (letter == PARTITION_STRATEGY_LIST) return PartitionStrategy::List;
  if (letter == PARTITION_STRATEGY_RANGE) return PartitionStrategy::Range;
  fault(std::string("no partitions are made by '") + letter + "'");
}

static PartitionRangeDatumKind kind_of_bound(::PartitionRangeDatumKind kind) {
  if (kind == PARTITION_RANGE_DATUM_VALUE) return PartitionRangeDatumKind::VALUE;
  return kind == PARTITION_RANGE_DATUM_MINVALUE ? PartitionRangeDatumKind::MINVALUE : PartitionRangeDatumKind::MAXVALUE;
}

static std::optional<PartitionBoundInfo> bind_bound(const PartitionBoundInfoData& bounds, int row,
                                                    const std::vector<Oid>& types) {
  PartitionBoundInfo bound;
  for (size_t i = 0; i < types.size(); i++) {
    // The host keeps kinds for range partitions only; without them each bound is a plain value.
    auto kind = bounds.kind ? kind_of_bound(bounds.kind[row][i]) : PartitionRangeDatumKind::VALUE;
    // MINVALUE and MAXVALUE have no datum to read, so it is passed as null and the kind alone
    // counts.
    std::optional<Constant> value =
        transform_datum(bounds.datums[row][i], kind != PartitionRangeDatumKind::VALUE, types[i]);
    // A bound that isn't finite has no wire form, and the comparator finds NaN equal to every key.
    if (!value || !value->has_wire_form()) return std::nullopt;
    bound.bound_datum.push_back(std::move(*value));
    bound.bound_kind.push_back(kind);
  }
  return bound;
}

static std::optional<PartitionedSchema> bind_schema(const PartitionPruneContext& context) {
  if (!context.boundinfo) fault("a partitioned table has no bounds");
  const PartitionBoundInfoData& bounds = *context.boundinfo;
  PartitionedSchema schema;
  schema.partattrs = context.partnatts;
  schema.strategy = strategy_of(context.strategy);
  schema.default_index = bounds.default_index;
  schema.null_index = bounds.null_index;

  std::vector<Oid> types;
  // Ranges have one place more than bounds: 10, 20 and 30 make four, below 10, from 10, from 20,
  // and from 30 up. Lists have one for each bound.
  int offsets = bounds.ndatums + (schema.strategy == PartitionStrategy::Range);
  if (schema.strategy == PartitionStrategy::Hash) {
    if (bounds.ndatums == 0) fault("a table that is partitioned by hash has no partitions");
    types = {INT4OID, INT4OID};                                     // modulus and remainder
    // The host sorts these bounds by modulus, so the last row has the greatest, and there is one
    // index for each remainder of it. Moduli 2, 4 and 4 give 4 indexes, two of them for the first
    // partition.
    offsets = DatumGetInt32(bounds.datums[bounds.ndatums - 1][0]);  // the greatest modulus
  } else {
    // A key counts as the type that its support function takes, which may differ from the
    // column's: a varchar key compared by bttextcmp has bounds of type text.
    for (int i = 0; i < context.partnatts; i++) types.push_back(head_of(context.partsupfunc[i].fn_oid).first_argument);
  }
  schema.indexes.assign(bounds.indexes, bounds.indexes + offsets);
  for (int row = 0; row < bounds.ndatums; row++) {
    std::optional<PartitionBoundInfo> bound = bind_bound(bounds, row, types);
    // Leaving out a single row would shift the later ones against the indexes, so the whole schema
    // is given up.
    if (!bound) return std::nullopt;
    schema.bound_info.push_back(std::move(*bound));
  }
  return schema;
}

// ---- steps ----

static std::unique_ptr<PartitionKeyHasher> to_partition_hasher(std::string_view function, ColumnType key) {
  // Function and type must both fit. For other keys the null makes bind_comparison give up.
  bool of_integers = function == "hashint2extended" || function == "hashint4extended" || function == "hashint8extended";
  bool integer = key == ColumnType::INT2 || key == ColumnType::INT4 || key == ColumnType::INT8;  // a date isn't
  return of_integers && integer ? std::make_unique<IntegerPartitionKeyHasher>() : nullptr;
}

static std::optional<PartitionPruneStep> bind_comparison(const ::PartitionPruneStepOp& host,
                                                         const PartitionPruneContext& context, TaskBuilder& task) {
  // An expression that the engine lacks should cost no more than the pruning; expressions would
  // raise a fault here.
  std::optional<ExprList> values = task.try_expressions(host.exprs);
  // The host marks <> with a strategy of 0, which is outside the range and so ends here.
  if (!values || host.opstrategy < BTLessStrategyNumber || host.opstrategy > BTGreaterStrategyNumber)
    return std::nullopt;
  bool hashed = context.strategy == PARTITION_STRATEGY_HASH;
  PartitionPruneStepOp step;
  step.step_id = host.step.step_id;
  // Hash operators have their own numbering, in which equality is 1. Read as a btree strategy,
  // that would mean "less than".
  step.strategy = hashed ? BTStrategy::BTEqual : numbered_strategy(host.opstrategy);
  step.nullkeys = members(host.nullkeys);
  step.exprs = std::move(*values);
  // Function i belongs to value i. For hash partitions the list holds hash functions, not
  // comparisons.
  for (int i = 0; i < list_length(host.cmpfns); i++) {
    FunctionHead function = head_of(list_nth_oid(host.cmpfns, i));
    if (hashed) {
      step.hashers.push_back(to_partition_hasher(function.name, step.exprs.at(i)->typ()));
      if (!step.hashers.back()) return std::nullopt;
    } else {
      if (!context.partcollation) fault("partcollation is null");
      step.comparators.push_back(to_partition_comparator(function.first_argument, context.partcollation[i]));
      if (!step.comparators.back()) return std::nullopt;
    }
  }
  return step;
}

static PartitionPruneStep bind_combination(const ::PartitionPruneStepCombine& host) {
  PartitionPruneStepCombine step;
  step.step_id = host.step.step_id;
  // The host knows only unions and intersections, so false stands for an intersection.
  step.union_ = host.combineOp == PARTPRUNE_COMBINE_UNION;
  for (int source : each_int(host.source_stepids)) step.source_stepids.push_back(source);
  return step;
}

static std::optional<LocalPartitionPrune> bind_level(const PartitionedRelPruningData& host, TaskBuilder& task) {
  LocalPartitionPrune level;
  level.nparts = host.nparts;
  // For each partition, one map names a plan of the append and the other a level further down. The
  // numbers mean the same here only because plans and levels keep the host's order.
  level.subplan_map = positions(host.subplan_map, host.nparts);
  level.subpart_map = positions(host.subpart_map, host.nparts);
  level.present_parts = members(host.present_parts);
  // Without steps there is nothing to compare, and the host fills in exec_context only for levels
  // that have some, so it mustn't be read before this.
  if (!host.exec_pruning_steps) return level;
  // The engine has the order and the hashes of the server's own functions, not those that users define.
  const PartitionPruneContext& keys = host.exec_context;
  // Objects that are created after the server's setup, by users or extensions, have numbers from
  // FirstNormalObjectId on.
  for (const FmgrInfo& function : std::span(keys.partsupfunc, keys.partnatts))
    if (function.fn_oid >= FirstNormalObjectId) return std::nullopt;

  level.schema = bind_schema(host.exec_context);
  if (!level.schema) return std::nullopt;
  // The order matters: a combination refers to the results of steps before it.
  for (const ::Node* node : each<::Node>(host.exec_pruning_steps)) {
    std::optional<PartitionPruneStep> step;
    if (IsA(node, PartitionPruneStepCombine))
      step = bind_combination(*reinterpret_cast<const ::PartitionPruneStepCombine*>(node));
    else if (IsA(node, PartitionPruneStepOp))
      step = bind_comparison(*reinterpret_cast<const ::PartitionPruneStepOp*>(node), host.exec_context, task);
    // Also reached with a node of neither kind, which leaves the step empty.
    if (!step) return std::nullopt;
    level.exec_pruning_steps.push_back(std::move(*step));
  }
  return level;
}

std::optional<GlobalPartitionPruneState> bind_pruning(const ::PartitionPruneState& pruning, TaskBuilder& task) {
  GlobalPartitionPruneState result;
  // Plans that belong to none of the partitioned tables below and so always run.
  result.other_subplans = members(pruning.other_subplans);
  for (const PartitionPruningData* table : std::span(pruning.partprunedata, pruning.num_partprunedata)) {
    auto& levels = result.multi_prune_state.emplace_back().levels;
    for (const auto& host_level : std::span(table->partrelprunedata, table->num_partrelprunedata)) {
      std::optional<LocalPartitionPrune> level = bind_level(host_level, task);
      if (!level) return std::nullopt;
      // Appended in the host's order, since subpart_map names levels by their position.
      levels.push_back(std::move(*level));
    }
  }
  return result;
}

}  // namespace engine
