#include "plan/hashjoin/hashtable_prober.hpp"

#include "plan/evaluate.hpp"

namespace engine {

/// A batch ends with the outer row that takes it past this many pairs and unmatched rows.
static constexpr size_t batch_rows = 4096;

static SparseDataBlock as_sparse(const DataBlock& block) {
  return {{block.columns.begin(), block.columns.end()}, block.num_rows()};
}

static SparseDataBlock gather_columns(const SparseDataBlock& from, const std::vector<bool>& needed,
                                      std::span<const uint64_t> rows) {
  SparseDataBlock block{std::vector<std::optional<Column>>(needed.size()), rows.size()};
  for (size_t i = 0; i < needed.size(); i++)
    if (needed[i]) block.columns[i] = from.column(i)->permute(rows);
  return block;
}

HashTableProber::HashTableProber(PlanExecuteContext& ctx, const HashJoinState& join)
    : ctx_(ctx),
      join_(join),
      condition_needs_(NeededColumns::by_condition(join)),
      result_needs_(NeededColumns::by_result(join)) {}

Async<void> HashTableProber::probe(const HashTable& table, const Chunk& chunk) {
  SparseDataBlock outer = as_sparse(chunk.data);
  std::vector<uint32_t> found = table.lookup(chunk.keys);
  bool all_matches = table.has_duplicates() && (has_inner_columns(join_.jointype) || join_.join_clauses);
  for (size_t first = 0, end; first < found.size() && !ctx_.session->canceled(); first = end) {
    end = all_matches ? pair_all_matches(table, found, first) : pair_first_matches(found, first);
    if (join_.join_clauses) apply_condition(outer, table.rows());
    if (join_.jointype == JoinType::Semi && all_matches) keep_one_pair_per_outer_row();

    if (join_.jointype != JoinType::Anti) co_await send_pairs(outer, table.rows());
    if (keeps_unmatched(join_.jointype)) co_await send_unmatched(outer, unmatched_rows(first, end));
    co_await give_way(ctx_);
  }
}

Async<void> HashTableProber::send_keyless(const Chunk& chunk) {
  if (!keeps_unmatched(join_.jointype) || chunk.keys.null_count() == 0) co_return;
  Rows rows;
  for (size_t row = 0; row < chunk.keys.len(); row++)
    if (!chunk.keys.validity()[row]) rows.push_back(row);
  SparseDataBlock outer = as_sparse(chunk.data);
  co_await send_unmatched(outer, rows);
}

// Both make the pairs of the batch that starts at `row`, and return where it ends.

size_t HashTableProber::pair_first_matches(std::span<const uint32_t> found, size_t row) {
  // The pairs of an anti join without a condition only mark the rows that don't come out.
  size_t per_match = join_.jointype != JoinType::Anti || join_.join_clauses;
  size_t per_miss = keeps_unmatched(join_.jointype);
  size_t room = per_match ? std::min(found.size() - row, batch_rows + 1) : found.size() - row;
  outer_rows_.resize(room);
  inner_rows_.resize(room);
  uint64_t *outer = outer_rows_.data(), *inner = inner_rows_.data();
  size_t pairs = 0;
  for (size_t size = 0; row < found.size() && size <= batch_rows; row++) {
    bool match = found[row] != HashTable::none;
    outer[pairs] = row;
    inner[pairs] = found[row];
    pairs += match;
    size += match ? per_match : per_miss;
  }
  outer_rows_.resize(pairs);
  inner_rows_.resize(pairs);
  return row;
}

size_t HashTableProber::pair_all_matches(const HashTable& table, std::span<const uint32_t> found, size_t row) {
  outer_rows_.clear();
  inner_rows_.clear();
  for (size_t unmatched = 0; row < found.size() && outer_rows_.size() + unmatched <= batch_rows; row++) {
    unmatched += found[row] == HashTable::none && keeps_unmatched(join_.jointype);
    for (uint32_t match = found[row]; match != HashTable::none; match = table.older(match)) {
      outer_rows_.push_back(row);
      inner_rows_.push_back(match);
    }
  }
  return row;
}

void HashTableProber::apply_condition(const SparseDataBlock& outer, const SparseDataBlock& inner) {
  if (outer_rows_.empty()) return;
  SparseDataBlock outer_halves = gather_columns(outer, condition_needs_.outer, outer_rows_);
  SparseDataBlock inner_halves = gather_columns(inner, condition_needs_.inner, inner_rows_);
  Column truths =
      evaluate_quals(*join_.join_clauses, scalar_state(ctx_, SlotJoinSparseColumns{outer_halves, inner_halves}));
  const Bitmap& passed = truths.typed_array<bool>();
  if (!passed.all_set()) keep_pairs([&](size_t i) { return passed[i]; });
}

void HashTableProber::keep_one_pair_per_outer_row() {
  uint64_t previous = HashTable::none;
  keep_pairs([&](size_t i) { return std::exchange(previous, outer_rows_[i]) != outer_rows_[i]; });
}

/// Asks `keep` about the position of each pair in turn.
template <class Keep>
void HashTableProber::keep_pairs(Keep keep) {
  size_t kept = 0;
  for (size_t i = 0; i < outer_rows_.size(); i++) {
    outer_rows_[kept] = outer_rows_[i];
    inner_rows_[kept] = inner_rows_[i];
    kept += keep(i);
  }
  outer_rows_.resize(kept);
  inner_rows_.resize(kept);
}

/// The outer rows from `first` to before `end` that are in no pair.
HashTableProber::Rows HashTableProber::unmatched_rows(size_t first, size_t end) const {
  std::vector<uint8_t> matched(end - first);
  for (uint64_t row : outer_rows_) matched[row - first] = true;
  Rows rows(end - first);
  size_t count = 0;
  for (size_t row = first; row < end; row++) {
    rows[count] = row;
    count += !matched[row - first];
  }
  rows.resize(count);
  return rows;
}

Async<void> HashTableProber::send_pairs(const SparseDataBlock& outer, const SparseDataBlock& inner) {
  if (outer_rows_.empty()) co_return;
  DataBlock result = result_of(gather_columns(outer, result_needs_.outer, outer_rows_),
                               gather_columns(inner, result_needs_.inner, inner_rows_));
  co_await send(ctx_, std::move(result));
}

Async<void> HashTableProber::send_unmatched(const SparseDataBlock& outer, const Rows& rows) {
  if (rows.empty()) co_return;
  SparseDataBlock nulls{std::vector<std::optional<Column>>(result_needs_.inner.size()), rows.size()};
  for (size_t i = 0; i < nulls.columns.size(); i++)
    if (result_needs_.inner[i]) nulls.columns[i] = repeated((*join_.innerattrs)[i], std::nullopt, rows.size());
  DataBlock result = result_of(gather_columns(outer, result_needs_.outer, rows), std::move(nulls));
  co_await send(ctx_, std::move(result));
}

/// Semi and anti joins have an inner side here too: the planner makes an anti join of a left join whose inner key must
/// be null, and the query may still ask for the inner columns.
DataBlock HashTableProber::result_of(SparseDataBlock outer, SparseDataBlock inner) const {
  ScalarExecState state = scalar_state(ctx_, SlotJoinSparseColumns{outer, inner});
  if (join_.other_clauses) {
    Column passed = evaluate_quals(*join_.other_clauses, state);
    outer.shrink(passed);
    inner.shrink(passed);
  }
  if (join_.target_list) return DataBlock::from_columns(evaluate(*join_.target_list, state));
  if (has_inner_columns(join_.jointype))
    outer.columns.insert(outer.columns.end(), inner.columns.begin(), inner.columns.end());
  return DataBlock::from_columns(unwrap_sparse_columns(std::move(outer.columns)));
}

}  // namespace engine
