// The bounds of partitions, and which partitions a key may be in.

#include <algorithm>
#include <bit>

#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/nodes/traversal.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

// Marks both an absent null or default partition and a stretch of keys that no range claims.
constexpr int no_partition = -1;

/// A row of the bounds against a value.
int compare_bound(const Partitions& partitions, int row, Oid type, Datum value) {
  const PartitionBoundInfoData& bounds = partitions.bounds;
  // An open end is its own answer: the enum's MINVALUE is -1 and MAXVALUE is 1, below and above
  // every value. Lists and hashes have no kinds at all. The result is negative when the bound lies
  // below the value.
  if (bounds.kind && *bounds.kind[row] != PARTITION_RANGE_DATUM_VALUE) return *bounds.kind[row];
  return compare_values(partitions.key->atttypid, *bounds.datums[row], type, value, partitions.key->attcollation);
}

// ---- making the bounds ----

Datum read_key(const Partitions& partitions, const std::string& text) {
  // The column's modifier is applied, so a bound is trimmed or rounded like the keys it will be
  // compared with.
  return input_value(partitions.key->atttypid, partitions.key->atttypmod, text.c_str());
}

[[noreturn]] void overlaps(const Partition& part) {
  elog(ERROR, "partition \"%s\" is empty, out of order or overlaps another", part.name.c_str());
}

void insert_bound(PartitionBoundInfoData& bounds, int row, Datum value, int partition) {
  // Moves the later rows up by one, from the back as source and target overlap. The caller must
  // have reserved the room. Kinds aren't moved, so ranges may only append.
  std::copy_backward(bounds.datums + row, bounds.datums + bounds.ndatums, bounds.datums + bounds.ndatums + 1);
  std::copy_backward(bounds.indexes + row, bounds.indexes + bounds.ndatums, bounds.indexes + bounds.ndatums + 1);
  bounds.ndatums++;
  // The second place is used by hash partitions alone, for the remainder.
  bounds.datums[row] = allocate<Datum>(2);
  bounds.datums[row][0] = value;
  bounds.indexes[row] = partition;
}

void add_list(Partitions& partitions, const Partition& part, int position) {
  PartitionBoundInfoData& bounds = partitions.bounds;
  for (const Cell& cell : part.values) {
    if (!cell) {
      bounds.null_index = position;
      continue;
    }
    Datum value = read_key(partitions, *cell);
    // Bounds stay in ascending order. With 1 and 5 present, 3 passes 1, stops at 5 and goes in
    // between; a second 3 stops with order 0, a duplicate. The initial -1 keeps an empty list from
    // looking like one.
    int row = 0, order = -1;
    while (row < bounds.ndatums && (order = compare_bound(partitions, row, partitions.key->atttypid, value)) < 0) row++;
    if (order == 0) overlaps(part);
    insert_bound(bounds, row, value, position);
  }
}

void add_range(Partitions& partitions, const Partition& part, int position) {
  PartitionBoundInfoData& bounds = partitions.bounds;
  // Both ends must lie above all bounds so far, but a range may begin where the last one ends.
  auto add = [&](const Cell& end, PartitionRangeDatumKind open, int partition) {
    // The 0 for an open end is never compared, as its kind is looked at first.
    Datum value = end ? read_key(partitions, *end) : 0;
    int row = bounds.ndatums;
    // Negative when the new end lies above the last bound. The first bound is always accepted;
    // later an open beginning gives 1 and is refused, while an open end gives -1.
    int order = row == 0 ? -1 : end ? compare_bound(partitions, row - 1, partitions.key->atttypid, value) : -open;
    // A range that begins where the last one ends shares its bound. From 1 to 10 and 10 to 20 come
    // the bounds 1, 10, 20 with the partitions -1, 0, 1: each entry tells who owns the keys below
    // its bound, down to the one before.
    if (order == 0 && partition == no_partition) return;
    if (order >= 0) overlaps(part);
    insert_bound(bounds, row, value, partition);
    *(bounds.kind[row] = allocate<PartitionRangeDatumKind>()) = end ? PARTITION_RANGE_DATUM_VALUE : open;
  };
  // The beginning must go in first, as the end is checked against it; a range from 5 to 5 fails
  // there.
  add(part.from, PARTITION_RANGE_DATUM_MINVALUE, no_partition);
  add(part.to, PARTITION_RANGE_DATUM_MAXVALUE, position);
}

// ---- hashing ----

/// Bob Jenkins' lookup3 of one word under the seed of hash partitioning. Equal integers of any width hash alike.
uint64 hash_integer(int64 value) {
  constexpr uint64 seed = 0x7A5B22367996DCFD;
  constexpr uint32 start = 0x9E3779B9 + sizeof(uint32) + 3923095;
  uint32 state[] = {start + static_cast<uint32>(seed >> 32), start + static_cast<uint32>(seed), start};
  // Counts on through both loops, so that the three words keep taking turns in the right roles.
  // After six rounds of mixing it is 6, and the last loop starts with the third word.
  int step = 0;
  for (int rotation : {4, 6, 8, 16, 19, 4}) {  // mix
    uint32 &x = state[step % 3], &y = state[(step + 1) % 3], &z = state[(step + 2) % 3];
    x = (x - z) ^ std::rotl(z, rotation);
    z += y;
    step++;
  }
  auto high = static_cast<uint32>(value >> 32);
  // The high half is folded so that it vanishes for values that fit an int4: it is 0 for 5, and
  // for -1 its complement is 0. That is what makes widths irrelevant.
  state[0] += static_cast<uint32>(value) ^ (value < 0 ? ~high : high);
  for (int rotation : {14, 11, 25, 16, 4, 14, 24}) {  // final
    uint32 &x = state[(step + 2) % 3], &y = state[(step + 1) % 3];
    x = (x ^ y) - std::rotl(y, rotation);
    step++;
  }
  return uint64{state[1]} << 32 | state[2];
}

int hash_partition(const Partitions& partitions, int64 key) {
  constexpr uint64 combined_with_no_other_column = 0x49A0F4DD15E5A8E3;
  // There is one bound for each hash partition, so ndatums is the modulus and the remainder is the
  // partition's position.
  return static_cast<int>((hash_integer(key) + combined_with_no_other_column) % partitions.bounds.ndatums);
}

// ---- finding ----

bool satisfies(int order, int strategy) {
  switch (strategy) {
    case BTLessStrategyNumber:
      return order < 0;
    case BTLessEqualStrategyNumber:
      return order <= 0;
    case BTEqualStrategyNumber:
      return order == 0;
    case BTGreaterEqualStrategyNumber:
      return order >= 0;
    case BTGreaterStrategyNumber:
      return order > 0;
    default:
      return order != 0;
  }
}

/// What no partition claims goes to the default one, if there is one.
Bitmapset* with(Bitmapset* found, const Partitions& partitions, int partition) {
  if (partition == no_partition) partition = partitions.bounds.default_index;
  return partition == no_partition ? found : bms_add_member(found, partition);
}

Bitmapset* matching_lists(const Partitions& partitions, int strategy, Oid type, Datum value) {
  Bitmapset* found = nullptr;
  for (int row = 0; row < partitions.bounds.ndatums; row++)
    if (satisfies(compare_bound(partitions, row, type, value), strategy))
      found = with(found, partitions, partitions.bounds.indexes[row]);
  // A listed value has its partition to itself, so a hit for equality needs no other. Any other
  // comparison may also hold for keys that nobody listed: for keys below 5 the default partition
  // must be searched even if 1 is listed.
  return strategy == BTEqualStrategyNumber && found ? found : with(found, partitions, no_partition);
}

Bitmapset* matching_ranges(const Partitions& partitions, int strategy, Oid type, Datum value) {
  Bitmapset* found = nullptr;
  int rows = partitions.bounds.ndatums;
  // There is one stretch more than there are bounds, as the keys above the last one count too;
  // their entry in indexes is the extra one that make_partitions sets at the end.
  for (int row = 0; row <= rows; row++) {  // the keys from the bound before up to this one
    int first = row > 0 ? compare_bound(partitions, row - 1, type, value) : -1;
    int end = row < rows ? compare_bound(partitions, row, type, value) : 1;
    bool begins_early_enough = strategy > BTEqualStrategyNumber || first < (strategy == BTLessStrategyNumber ? 0 : 1);
    // Upper ends are exclusive. With the bounds 1, 10, 20 and key = 10, the stretch up to 10 drops
    // out because its end isn't above 10, and the one from 10 to 20 stays.
    bool ends_late_enough = strategy < BTEqualStrategyNumber || end > 0;
    if (begins_early_enough && ends_late_enough) found = with(found, partitions, partitions.bounds.indexes[row]);
  }
  return found;
}

}  // namespace

Partitions* make_partitions(const FormData_pg_attribute* key, const Partitioning& partitioning) {
  Partitions* partitions = allocate<Partitions>();
  // Has to be set before any bound is added, as reading and comparing bounds depend on it.
  partitions->key = key;
  char strategy = static_cast<char>(partitioning.by);
  Oid type = operand_type(key->atttypid);
  PartitionSchemeData& scheme = partitions->scheme;
  scheme = {strategy, 1, allocate<Oid>(), allocate<Oid>(), allocate<FmgrInfo>()};
  *scheme.partopfamily = operator_family(strategy == PARTITION_STRATEGY_HASH ? HASH_AM_OID : BTREE_AM_OID, type);
  *scheme.partcollation = key->attcollation;
  scheme.partsupfunc->fn_oid = partition_support_function(strategy, type, type);

  // Two bounds for each partition cover a range, the listed values come on top, and the 1 is for
  // the extra entry in indexes. Three ranges reserve 7.
  size_t room = 1;
  for (const Partition& part : partitioning.partitions) room += 2 + part.values.size();
  PartitionBoundInfoData& bounds = partitions->bounds;
  bounds = {0, allocate<Datum*>(room), nullptr, allocate<int>(room), no_partition, no_partition};
  if (strategy == PARTITION_STRATEGY_RANGE) bounds.kind = allocate<PartitionRangeDatumKind*>(room);
  int count = static_cast<int>(partitioning.partitions.size());
  for (int position = 0; position < count; position++) {
    const Partition& part = partitioning.partitions[position];
    if (strategy == PARTITION_STRATEGY_HASH) {
      // Modulus and remainder: with three partitions these are (3, 0), (3, 1) and (3, 2).
      insert_bound(bounds, position, Int32GetDatum(count), position);
      bounds.datums[position][1] = Int32GetDatum(position);
    } else if (part.is_default) {
      // Adds no bound; its position is only used where the others leave a gap.
      bounds.default_index = position;
    } else {
      (strategy == PARTITION_STRATEGY_LIST ? add_list : add_range)(*partitions, part, position);
    }
  }
  bounds.indexes[bounds.ndatums] = no_partition;
  return partitions;
}

Bitmapset* all_partitions(const Partitions& partitions) { return first_numbers(list_length(partitions.tables)); }

Bitmapset* matching_partitions(const Partitions& partitions, int strategy, Oid type, Datum value) {
  switch (partitions.scheme.strategy) {
    case PARTITION_STRATEGY_HASH:
      // The strategy isn't looked at, so only equality may be asked of hash partitions.
      return bms_make_singleton(hash_partition(partitions, integer(type, value)));
    case PARTITION_STRATEGY_LIST:
      return matching_lists(partitions, strategy, type, value);
    default:
      return matching_ranges(partitions, strategy, type, value);
  }
}

Bitmapset* partitions_with_null(const Partitions& partitions) {
  if (partitions.scheme.strategy == PARTITION_STRATEGY_HASH) return bms_make_singleton(0);
  // Ranges never set null_index, so their nulls go to the default partition if there is one.
  return with(nullptr, partitions, partitions.bounds.null_index);
}

Table* leaf_for(Table* table, const LocalRow& row) {
  const Partitions* partitions = table->partitions;
  if (!partitions) return table;
  // Attribute numbers start at 1, the arrays of the row at 0.
  int column = partitions->key->attnum - 1;
  Bitmapset* found = row.nulls[column] ? partitions_with_null(*partitions)
                                       : matching_partitions(*partitions, BTEqualStrategyNumber,
                                                             partitions->key->atttypid, row.values[column]);
  if (!found) elog(ERROR, "no partition of relation \"%s\" found for row", RelationGetRelationName(table));
  // Equality finds one partition at most, so the first member is the only one. Its number is a
  // place in tables, which must keep the order of the bounds' partitions. The partition may be
  // divided again, hence the recursion.
  return leaf_for(list_nth_node(Table, partitions->tables, bms_next_member(found, -1)), row);
}

}  // namespace host
