/*
 * Runs one worker's aggregates over a hash table whose groups are plain bytes, one state behind
 * another at offsets fixed on construction. Blocks go in through put, which turns the keys into
 * group addresses and hands these to each aggregate with its offset. After the last block,
 * next_groups takes groups out of the table, and get makes columns of them; merge_and_get does
 * both and pairs the groups with those of the DISTINCT accumulators. The table can be read out
 * just once, so groups that don't fit a block wait in a list that both paths share.
 */
#include "plan/aggregate/hash_accumulator.hpp"

#include "column/block_text.hpp"
#include "plan/evaluate.hpp"

namespace engine {

// Works for an alignment that is no power of two as well. 13 aligned to 8 gives 20 / 8 * 8 = 16.
static size_t round_up(size_t size, size_t align) { return (size + align - 1) / align * align; }

// A state of 4 bytes aligned to 4, then one of 8 aligned to 8, give 0, 8 and 16. The last entry is
// the size of a group, rounded up because the table copies whole words.
static std::vector<size_t> stats_layout(const AggState& aggstate) {
  std::vector<size_t> offsets;
  size_t end = 0;
  for (const auto& aggregate : aggstate.aggregates()) {
    StateLayout layout = aggregate->state_layout();
    offsets.push_back(round_up(end, layout.align));
    end = offsets.back() + layout.size;
  }
  offsets.push_back(round_up(end, sizeof(uint64_t)));
  return offsets;
}

// The vector zeroes its bytes, so the gaps between states have a defined value too when the table
// copies them.
static std::vector<std::byte> fresh_states(const AggState& aggstate, std::span<const size_t> offsets) {
  std::vector<std::byte> states(offsets.back());
  for (size_t j = 0; const auto& aggregate : aggstate.aggregates()) aggregate->init_state(&states[offsets[j++]]);
  return states;
}

// Members are initialized in the order of their declaration: offsets_ reads aggstate_, and table_
// reads both, so they must stay in this order in the class.
Accumulator::Accumulator(std::shared_ptr<const AggState> aggstate, std::stop_token reader_gone)
    : aggstate_(std::move(aggstate)),
      collations_(aggstate_->collations ? lookup_collations(*aggstate_->collations) : Collations()),
      offsets_(stats_layout(*aggstate_)),
      table_(fresh_states(*aggstate_, offsets_), aggstate_->numGroups, std::move(reader_gone)) {}

void Accumulator::put(const ScalarExecState& input) {
  // A partial phase sends the groups that it has. One without rows would pass its null off as the first any-value.
  if (input.tuples() == 0) return;
  StateAddress single;
  // The span refers to the variable itself, so setting `single` below is enough to fill this list
  // of one.
  std::span<const StateAddress> groups(&single, 1);
  if (aggstate_->group_columns) {
    Column keys = encode_keys(evaluate(*aggstate_->group_columns, input), collations_, NullInKey::IsAValue);
    // Each row might be a new group, and add_groupkeys counts on having room, so this must come
    // first.
    table_.resize_hashtable(table_.used(), keys.len());
    groups = table_.add_groupkeys(keys).groups;
  } else {
    single = table_.keyless_group();
  }
  for (size_t j = 0; const auto& aggregate : aggstate_->aggregates()) {
    States states{groups, offsets_[j++], table_.memory()};
    // The offset is stepped over before this check. Skipping earlier would give the later
    // aggregates their neighbours' states.
    if (aggregate->aggref().distinct) continue;
    if (aggstate_->aggkind == AggSplitKind::Final)
      aggregate->combinefn(input, states);
    else
      aggregate->transfn(input, states);
  }
}

std::vector<StateAddress> Accumulator::next_groups() {
  if (!aggstate_->group_columns && aggstate_->aggkind != AggSplitKind::Initial) table_.keyless_group();
  table_.list_more_groups(listed_, groups_per_block);
  // The table may list more than it was asked for, hence the minimum.
  size_t count = rows_that_fit(std::min(listed_.size(), groups_per_block),
                               [&](size_t first) { return text_bytes(std::span(listed_).first(first)); });
  std::vector<StateAddress> groups(listed_.begin(), listed_.begin() + count);
  listed_.erase(listed_.begin(), listed_.begin() + count);
  return groups;
}

size_t Accumulator::text_bytes(std::span<const StateAddress> groups) {
  size_t bytes = 0;
  for (size_t j = 0; const auto& aggregate : aggstate_->aggregates())
    bytes += aggregate->text_bytes({groups, offsets_[j++], table_.memory()});
  return bytes;
}

std::vector<Column> Accumulator::get(std::span<const StateAddress> groups) {
  std::vector<Column> columns;
  for (size_t j = 0; const auto& aggregate : aggstate_->aggregates()) {
    States states{groups, offsets_[j++], table_.memory()};
    // The state here was never fed. The nulls hold the column's place until merge_and_get replaces
    // them.
    if (aggregate->aggref().distinct)
      columns.push_back(repeated(aggregate->aggref().typ_, std::nullopt, groups.size()));
    else if (aggstate_->aggkind == AggSplitKind::Initial)
      columns.push_back(aggregate->serializefn(states));
    else
      columns.push_back(aggregate->finalfn(states));
  }
  return columns;
}

std::vector<Column> Accumulator::merge_and_get(const AggState& aggstate, Accumulator* first,
                                               std::span<const std::unique_ptr<Accumulator>> others) {
  // The leader's groups set the order of the output, and the others look them up by key. Without
  // `first` there must be at least one other.
  Accumulator& leader = first ? *first : *others.front();
  std::vector<StateAddress> groups = leader.next_groups();
  if (groups.empty()) return {};

  // The texts of DISTINCT aggregates fill the block too. Groups that don't fit then are the first of the next one.
  std::vector<std::vector<StateAddress>> alike;
  for (const auto& other : others)
    alike.push_back(other.get() == &leader ? groups : other->table_.groups_like(leader.table_, groups));
  size_t count = rows_that_fit(groups.size(), [&](size_t rows) {
    size_t bytes = 0;
    for (size_t i = 0; i < others.size(); i++) bytes += others[i]->text_bytes(std::span(alike[i]).first(rows));
    return bytes;
  });
  // Put back in front, the surplus keeps its order. If 4096 groups were taken and 3000 fit, the
  // last 1096 open the next block.
  leader.listed_.insert(leader.listed_.begin(), groups.begin() + count, groups.end());

  std::vector<Column> columns = leader.get(std::span(groups).first(count));
  auto aggregates = aggstate.aggregates();
  columns.resize(aggregates.size(), Column(ColumnType::BOOL));
  for (size_t j = 0, next = 0; j < aggregates.size(); j++) {
    if (!aggregates[j]->aggref().distinct) continue;
    Accumulator& other = *others[next];
    // A leader from `others` means that all aggregates are DISTINCT, so its column is already in
    // its place, the first.
    if (&other != &leader) columns[j] = other.get(std::span(alike[next]).first(count)).front();
    next++;
  }
  return columns;
}

}  // namespace engine
