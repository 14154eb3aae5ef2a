/*
 * Asks prune steps which partitions may hold matching keys and checks the answer. pruning() makes
 * a state from a schema and its steps, and children() turns the state's answer into a set. Fixed
 * layouts demand the exact set; hashes, float comparisons and a two-level state in wire form are
 * tested on their own. Random layouts bring a function that finds a key's partition without the
 * steps, and there the demand is weaker: a partition with a match must be kept, but others may be
 * kept too.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "fixtures/failure.hpp"
#include "fixtures/pruning.hpp"

using namespace engine;
using enum ColumnType;
using enum BTStrategy;
using enum PartitionStrategy;

namespace {

using Children = std::set<uint64_t>;

Children children(const GlobalPartitionPruneState& state) {
  std::vector<uint64_t> found = state.find_matching_subplans({});
  return {found.begin(), found.end()};
}

Expr int4(int value) { return literal(INT4, std::to_string(value)); }

TEST(Prune, KeepsNoMoreThanItMust) {
  // The default partition is the last one.
  const PartitionedSchema tens{1, Range, {bound({"0"}), bound({"10"}), bound({"20"})}, {-1, 0, 1, -1}, 2, -1};
  // Keys that begin with 5 lie in two partitions: 1 up to (5, 10) and 2 from there on. A condition
  // on the first column alone must keep both for = 5, but only 2 for > 5 and only 0 for < 5.
  const PartitionedSchema pairs{2,
                                Range,
                                {bound({"0", "min"}), bound({"5", "min"}), bound({"5", "10"}), bound({"10", "min"})},
                                {-1, 0, 1, 2, -1}};
  // Values 1 and 3 share partition 0, value 2 and null go to partition 1, and other values to the
  // default, 2.
  const PartitionedSchema lists{1, List, {bound({"1"}), bound({"2"}), bound({"3"})}, {0, 1, 0}, 2, 1};
  const struct {
    const PartitionedSchema& schema;
    BTStrategy strategy;
    std::string value;
    Children expected;
  } cases[] = {
      {tens, BTEqual, "0", {0}},        {tens, BTEqual, "20", {2}},      {tens, BTLess, "0", {2}},
      {tens, BTLessEqual, "0", {0, 2}}, {tens, BTGreater, "15", {1, 2}}, {tens, BTEqual, "null", {}},
      {pairs, BTEqual, "5", {1, 2}},    {pairs, BTLess, "5", {0}},       {pairs, BTLessEqual, "5", {0, 1, 2}},
      {pairs, BTGreater, "5", {2}},     {lists, BTEqual, "3", {0}},      {lists, BTEqual, "4", {2}},
      {lists, BTGreater, "2", {0, 2}},  {lists, BTLess, "1", {2}},
  };
  for (const auto& test : cases)
    EXPECT_EQ(children(pruning(test.schema, 3, compare_step(test.strategy, {literal(INT4, test.value)}))),
              test.expected)
        << "case " << &test - cases;

  // IS NULL: there is no value to compare, and column 0 is listed among the null keys.
  EXPECT_EQ(children(pruning(lists, 3, compare_step(BTEqual, {}, {0}))), Children{1});
  auto between = [&](bool unite) {
    return children(pruning(tens, 3, compare_step(BTLess, {int4(5)}), compare_step(BTGreater, {int4(2)}),
                            PartitionPruneStepCombine{2, unite, {0, 1}}));
  };
  // Below 5 needs partition 0 and, for keys under 0, the default 2; above 2 needs 0, 1 and, for
  // keys from 20 up, also 2. Intersecting these sets of partitions would keep 2, though no key
  // between 2 and 5 is there. So the ranges must be intersected before they are mapped to
  // partitions.
  EXPECT_EQ(between(false), Children{0});
  EXPECT_EQ(between(true), (Children{0, 1, 2}));
  EXPECT_EQ(failure([] {
              children(pruning({2, List, {}, {}}, 1, compare_step(BTEqual, {int4(1)})));
            }),
            "List partition strategy with more than one columns");
}

TEST(Prune, HashesAsTheHostDoes) {
  IntegerPartitionKeyHasher hasher;
  EXPECT_EQ(hasher.hash({INT4, 0}), 0xC2E34BDA39F0F0CD);
  EXPECT_EQ(hasher.hash({INT4, 1}), 0x52D621058124E6D5);
  // The upper half counts too: 2^32 has the halves 1 and 0 and hashes like 1. A negative number
  // must hash alike in all widths, as -7 does in the next line.
  EXPECT_EQ(hasher.hash({INT8, int64_t(1) << 32}), 0x52D621058124E6D5);
  EXPECT_EQ(hasher.hash({INT8, int64_t(-7)}), hasher.hash({INT2, int16_t(-7)}));
}

TEST(Prune, ComparesFloatsOfBothWidths) {
  FloatPartitionKeyComparator floats;
  EXPECT_TRUE(floats.cmp({FLOAT8, 0.1}, {FLOAT4, 0.1f}) < 0);  // the narrow one is widened
  EXPECT_TRUE(floats.cmp({FLOAT4, 0.1f}, {FLOAT8, 0.1}) > 0);
  EXPECT_TRUE(floats.cmp({FLOAT4, -0.f}, {FLOAT8, 0.0}) == 0);
  // NaN is neither less nor greater than a number, so the result is 0.
  EXPECT_TRUE(floats.cmp({FLOAT8, 1.0}, {FLOAT4, NAN}) == 0);
  EXPECT_THROW(floats.cmp({FLOAT8, 1.0}, {INT4, 1}), Fault);
}

TEST(Prune, GoesDownTheLevelsAndTravels) {
  const std::string level = R"("present_parts":[0,1],"exec_pruning_steps":)";
  const std::string text =
      R"({"other_subplans":[9],"multi_prune_state":[[{"schema":{"partattrs":1,"strategy":"List","bound_info":[)"
      R"({"bound_datum":[{"val":{"BINARY":[97]},"typ":"BINARY"}],"bound_kind":["VALUE"]}],"indexes":[1],)"
      R"("default_index":0,"null_index":-1},"nparts":2,"subplan_map":[4,null],"subpart_map":[null,1],)" +
      level +
      R"([{"STEP":{"step_id":0,"strategy":"BTEqual","nullkeys":[],"exprs":[{"type":"Constant","val":{"BINARY":[65]},)"
      R"("typ":"BINARY"}],"comparators":[{"type":"TextPartitionkeyComparator","collation":"utf8mb4_general_ci"}],)"
      R"("hashers":[{"type":"IntegerPartitionKeyHasher"}]}},{"COMBINE":{"step_id":1,"union":true,"source_stepids":[0]}}]},)"
      R"({"schema":null,"nparts":3,"subplan_map":[5,6,7],"subpart_map":[null,null,null],)" +
      level + "[]}]]}";
  auto state = wire::read<GlobalPartitionPruneState>(text);
  // 'A' equals the bound 'a' under this collation, which gives partition 1. That one has no
  // subplan but leads to level 1, where no steps prune, so its present parts 0 and 1 give 5 and 6;
  // part 2, with subplan 7, isn't present. Subplan 9 is outside the partitions and stays.
  EXPECT_EQ(children(state), (Children{5, 6, 9}));
  EXPECT_EQ(wire::write(state), text);
}

// Random layouts of small keys, of which every one is tried.

constexpr int key_values = 6, null = key_values;
using Key = std::array<int, 2>;

// partition_of is the model that pruning is measured against, so it must not use the prune steps.
struct Layout {
  PartitionedSchema schema;
  std::function<int(Key)> partition_of;  // -1 if the table can't hold the key
};
constexpr int partitions = 8, default_partition = partitions - 1;

Layout random_lists(std::mt19937_64& random) {
  PartitionedSchema schema{1, List, {}, {}, random() % 2 ? default_partition : -1, int(random() % 3) - 1};
  // Values that get no bound below stay with the default partition, and so does null if it has no
  // partition of its own. -1 then means that the table can't hold them.
  std::vector<int> owner(null + 1, schema.default_index);
  if (schema.null_index >= 0) owner[null] = schema.null_index;
  for (int value = 0; value < key_values; value++) {
    if (random() % 2) continue;
    schema.bound_info.push_back(bound({std::to_string(value)}));
    schema.indexes.push_back(owner[value] = random() % 4);
  }
  return {schema, [owner](Key key) { return owner[key[0]]; }};
}

Layout random_ranges(std::mt19937_64& random) {
  // These sort below and above the values 0 to 5, so plain integer order puts the bounds in the
  // right order. max is the same number as null, which is why partition_of has to test for null
  // separately.
  constexpr int min = -1, max = key_values;
  std::set<Key> bounds;
  for (size_t i = 2 + random() % 5; i > 0; i--) {
    Key key = {int(random() % (max + 2)) + min, int(random() % (max + 2)) + min};
    // After min or max in the first column the second one decides nothing. Making it the same lets
    // the set merge bounds that are equal in effect, such as (min, 2) and (min, 4).
    bounds.insert(key[0] == min || key[0] == max ? Key{key[0], key[0]} : key);
  }
  PartitionedSchema schema{2, Range, {}, {}, random() % 2 ? default_partition : -1, -1};
  auto text = [](int value) { return value == min ? "min" : value == max ? "max" : std::to_string(value); };
  for (Key key : bounds) {
    // An index belongs to the slot below its bound. The first slot lies below the lowest bound and
    // has no partition; a later one is a gap one time in four, or else gets its own position as
    // its partition.
    schema.indexes.push_back(schema.indexes.empty() || random() % 4 == 0 ? -1 : schema.indexes.size());
    schema.bound_info.push_back(bound({text(key[0]), text(key[1])}));
  }
  schema.indexes.push_back(-1);
  return {schema, [=](Key key) {
            // upper_bound counts the bounds that are not above the key, and that count is the
            // slot. A key equal to a bound thus belongs to the slot above it.
            int partition = schema.indexes[std::distance(bounds.begin(), bounds.upper_bound(key))];
            return partition < 0 || key[0] == null || key[1] == null ? schema.default_index : partition;
          }};
}

Layout random_hashes(std::mt19937_64& random) {
  PartitionedSchema schema{2, Hash, {}, {}};
  for (size_t i = 1 + random() % 7; i > 0; i--) schema.indexes.push_back(int(random() % partitions) - 1);
  return {
      schema, [=](Key key) {
        uint64_t hash = 0;
        // A null column leaves the hash as it is. The shifts mix in the columns before, so (1, 2)
        // and (2, 1) may land in different partitions.
        for (int value : key)
          if (value != null)
            hash ^= IntegerPartitionKeyHasher().hash({INT4, value}) + 0x49A0F4DD15E5A8E3 + (hash << 54) + (hash >> 7);
        return schema.indexes[hash % schema.indexes.size()];
      }};
}

/// The first `count` columns of the key are compared; all but the last of them are equal.
struct Condition {
  BTStrategy strategy;
  size_t count;
  Key values;  // null stands for IS NULL

  // Hash layouts can be asked for equality alone. strategy is set before the body runs, where it
  // lets equality draw one number more, which is null; the other comparisons get values from 0 to
  // 5.
  Condition(std::mt19937_64& random, const PartitionedSchema& schema)
      : strategy(schema.strategy == Hash ? BTEqual : BTStrategy(random() % 5)), count(1 + random() % schema.partattrs) {
    for (int& value : values) value = random() % (key_values + (strategy == BTEqual));
  }

  // For BTLess with count 2 and values (3, 4), the keys (3, 0) to (3, 3) match, but (2, 0)
  // doesn't, since the first column must be equal. A null matches nothing but IS NULL.
  bool operator()(Key key) const {
    int last = key[count - 1], value = values[count - 1];
    if (count == 2 && key[0] != values[0]) return false;
    if (last == null || value == null) return last == value;
    return last < value ? admits_less(strategy) : last > value ? admits_greater(strategy) : admits_equal(strategy);
  }

  PartitionPruneStepOp step() const {
    ExprList exprs;
    std::vector<uint64_t> nullkeys;
    for (size_t i = 0; i < count; i++) values[i] == null ? nullkeys.push_back(i) : exprs.push_back(int4(values[i]));
    return compare_step(strategy, exprs, nullkeys);
  }
};

TEST(Prune, NeverDropsAPartitionWithAMatch) {
  // The seed is fixed, so a failing round comes back in the next run.
  std::mt19937_64 random(1);
  for (auto random_layout : {random_lists, random_ranges, random_hashes})
    for (int round = 0; round < 5000; round++) {
      Layout layout = random_layout(random);
      Condition first(random, layout.schema), second(random, layout.schema);
      bool unite = random() % 2;
      auto state =
          pruning(layout.schema, partitions, first.step(), second.step(), PartitionPruneStepCombine{2, unite, {0, 1}});
      Children kept = children(state);
      for (int a = 0; a <= null; a++)
        for (int b = 0; b <= null; b++) {
          Key key = {a, b};
          int partition = layout.partition_of(key);
          bool matches = unite ? first(key) || second(key) : first(key) && second(key);
          // Keys without a partition can't be in the table and are passed over. A kept partition
          // without a match is no failure here.
          ASSERT_TRUE(!matches || partition < 0 || kept.contains(partition)) << a << ", " << b << wire::debug(state);
        }
    }
}

}  // namespace
