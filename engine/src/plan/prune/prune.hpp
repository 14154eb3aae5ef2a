#pragma once
// Which children of an append can hold matching rows, once the values of the parameters are known. The records mirror
// how the host describes a partitioned table. Pruning may keep a child in vain, but never drops one with a match.
//
// A level is one partitioned table; each of its partitions is a child of the append (a subplan) or another level. The
// steps of a level find offsets into its sorted bounds, and `indexes` turns those into partitions.

#include "plan/key_order.hpp"
#include "plan/prune/comparator.hpp"
#include "plan/prune/hasher.hpp"
#include "scalar/constant.hpp"

namespace engine {

enum class PartitionStrategy : uint8_t { Hash, List, Range };
WIRE_NAMES(PartitionStrategy, "Hash", "List", "Range")

enum class PartitionRangeDatumKind : uint8_t { MINVALUE, MAXVALUE, VALUE };
WIRE_NAMES(PartitionRangeDatumKind, "MINVALUE", "MAXVALUE", "VALUE")

/// One bound: a value per key column, null where its kind is not VALUE. Of a hash level, modulus and remainder.
struct PartitionBoundInfo {
  std::vector<Constant> bound_datum;
  std::vector<PartitionRangeDatumKind> bound_kind;
  WIRE(PartitionBoundInfo, bound_datum, bound_kind)
};

/// The bounds of one level. Where a partition is named, -1 stands for none.
struct PartitionedSchema {
  uint64_t partattrs = 0;  // how many columns the key has
  PartitionStrategy strategy = PartitionStrategy::Hash;
  std::vector<PartitionBoundInfo> bound_info;  // ascending
  /// The partition of each offset. List: the one that takes the bound's value. Range: the one that ends at the bound,
  /// and one more entry for what lies above all. Hash: the one of each remainder of the greatest modulus.
  std::vector<int32_t> indexes;
  int32_t default_index = -1, null_index = -1;
  WIRE(PartitionedSchema, partattrs, strategy, bound_info, indexes, default_index, null_index)
};

/// A step that compares the key with values.
struct PartitionPruneStepOp {
  uint64_t step_id = 0;
  BTStrategy strategy = BTStrategy::BTEqual;
  std::vector<uint64_t> nullkeys;                                    // key columns that must be null, counted from 0
  ExprList exprs;                                                    // the values for the other columns
  std::vector<std::unique_ptr<PartitionKeyComparator>> comparators;  // one per value, for a list or range level
  std::vector<std::unique_ptr<PartitionKeyHasher>> hashers;          // one per value, for a hash level
  WIRE(PartitionPruneStepOp, step_id, strategy, nullkeys, exprs, comparators, hashers)
};

/// A step that unites or intersects what earlier steps found.
struct PartitionPruneStepCombine {
  uint64_t step_id = 0;
  bool union_ = false;
  std::vector<uint64_t> source_stepids;  // positions among the level's steps
  WIRE(PartitionPruneStepCombine, step_id, union_, source_stepids)
};

struct PartitionPruneStep : std::variant<PartitionPruneStepOp, PartitionPruneStepCombine> {
  using variant::variant;
};
WIRE_NAMES(PartitionPruneStep, "STEP", "COMBINE")

/// One level.
struct LocalPartitionPrune {
  std::optional<PartitionedSchema> schema;  // absent without steps
  uint64_t nparts = 0;
  std::vector<std::optional<uint64_t>> subplan_map;    // per partition: its child of the append
  std::vector<std::optional<uint64_t>> subpart_map;    // or the position of its own level
  std::vector<uint64_t> present_parts;                 // the partitions that have either
  std::vector<PartitionPruneStep> exec_pruning_steps;  // the last one decides
  WIRE(LocalPartitionPrune, schema, nparts, subplan_map, subpart_map, present_parts, exec_pruning_steps)
};

/// The levels of one partitioned table, its own first.
struct PartitionPruneState {
  std::vector<LocalPartitionPrune> levels;
  WIRE_BARE(PartitionPruneState, levels)
};

struct GlobalPartitionPruneState {
  std::vector<uint64_t> other_subplans;  // children that are no partitions
  std::vector<PartitionPruneState> multi_prune_state;
  WIRE(GlobalPartitionPruneState, other_subplans, multi_prune_state)

  /// The positions of the children to run, in no order. One may be named twice.
  std::vector<uint64_t> find_matching_subplans(const ScalarExecState& state) const;
};

}  // namespace engine
