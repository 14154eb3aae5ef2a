#include "plan/hashjoin/hashtable_prober.hpp"

#include "column/block_text.hpp"
#include "plan/evaluate.hpp"

namespace engine {

/// A batch ends with the outer row that takes it past this many pairs and unmatched rows.
static constexpr size_t batch_rows = 4096;
/// Only at this many is a batch cut amid the pairs of one outer row. Millions would not fit in a block.
static constexpr size_t max_batch_pairs = 16 * batch_rows;

static SparseDataBlock gather_columns(const SparseDataBlock& from, const std::vector<bool>& needed,
                                      std::span<const uint64_t> rows) {
  SparseDataBlock block{std::vector<std::optional<Column>>(needed.size()), rows.size()};
  for (size_t i = 0; i < needed.size(); i++)
    if (needed[i]) block.columns[i] = from.column(i)->permute(rows);
  return block;
}

/// The text in the needed columns of these rows.
static size_t text_bytes(const SparseDataBlock& from, const std::vector<bool>& needed, std::span<const uint64_t> rows) {
  size_t bytes = 0;
  for (size_t i = 0; i < needed.size(); i++)
    if (needed[i]) bytes += text_bytes(*from.column(i), rows);
  return bytes;
}

HashTableProber::HashTableProber(PlanExecuteContext& ctx, const HashJoinState& join)
    : ctx_(ctx),
      join_(join),
      condition_needs_(NeededColumns::by_condition(join)),
      result_needs_(NeededColumns::by_result(join)) {}

Async<void> HashTableProber::probe(const HashTables& tables, const Chunk& chunk) {
  SparseDataBlock outer = as_sparse(chunk.data);
  MatchedRows matched(chunk.keys.len());
  for (const HashTable& table : tables) {
    std::vector<uint32_t> found = table.lookup(chunk.keys);
    const bool all_matches = table.has_duplicates() && has_inner_columns(join_.jointype);
    const bool one_passing = table.has_duplicates() && !all_matches && join_.join_clauses;
    for (size_t first = 0, end; first < found.size() && !ctx_.session->canceled(); first = end) {
      end = all_matches ? pair_all_matches(table, found, first) : pair_first_matches(found, first);
      if (one_passing) {
        co_await find_passing(outer, table, found);
        if (ctx_.session->canceled()) co_return;  // some rows are undecided
      } else if (join_.join_clauses) {
        co_await apply_condition(outer, table.rows());
      }
      if (join_.jointype == JoinType::Semi) keep_pairs([&](size_t i) { return matched.mark(outer_rows_[i]); });

      if (join_.jointype != JoinType::Anti) co_await send_pairs(outer, table.rows());
      if (keeps_unmatched(join_.jointype)) {
        matched.mark(outer_rows_);
        if (&table == &tables.back()) co_await send_unmatched(outer, matched.unmatched(first, end));
      }
      co_await give_way(ctx_);
    }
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

// Both make the pairs of the batch that starts at `row`, and return where the next one starts.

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

size_t HashTableProber::pair_all_matches(const HashTable& table, std::span<uint32_t> found, size_t row) {
  outer_rows_.clear();
  inner_rows_.clear();
  for (size_t unmatched = 0; row < found.size() && outer_rows_.size() + unmatched <= batch_rows; row++) {
    unmatched += found[row] == HashTable::none && keeps_unmatched(join_.jointype);
    for (uint32_t match = found[row]; match != HashTable::none; match = table.older(match)) {
      if (outer_rows_.size() == max_batch_pairs) {
        found[row] = match;  // the next batch goes on here
        return row;
      }
      outer_rows_.push_back(row);
      inner_rows_.push_back(match);
    }
  }
  return row;
}

/// Pairs each row of the batch with its newest match that also meets the condition, or drops it. Only some matches are
/// tried at a time: a frequent key may have millions, and mostly one of the first will do.
Async<void> HashTableProber::find_passing(const SparseDataBlock& outer, const HashTable& table,
                                          std::span<uint32_t> found) {
  const Rows rows = outer_rows_;
  struct Search {
    uint64_t row;
    uint32_t tried;  // the oldest match that was
  };
  std::vector<Search> open;
  for (uint64_t row : rows) open.push_back({row, std::exchange(found[row], HashTable::none)});
  while (!outer_rows_.empty() && !ctx_.session->canceled()) {
    co_await apply_condition(outer, table.rows());
    for (size_t i = outer_rows_.size(); i-- > 0;) found[outer_rows_[i]] = inner_rows_[i];  // the newest last
    std::erase_if(open, [&](const Search& search) {
      return found[search.row] != HashTable::none || table.older(search.tried) == HashTable::none;
    });

    outer_rows_.clear();
    inner_rows_.clear();
    for (Search& search : open)
      for (size_t tries = batch_rows / open.size() + 1; tries > 0; tries--) {
        uint32_t match = table.older(search.tried);
        if (match == HashTable::none) break;
        outer_rows_.push_back(search.row);
        inner_rows_.push_back(search.tried = match);
      }
    co_await give_way(ctx_);
  }
  for (uint64_t row : rows) {
    if (found[row] == HashTable::none) continue;
    outer_rows_.push_back(row);
    inner_rows_.push_back(found[row]);
  }
}

/// Gathers these columns of the pairs from `first` on, or of as many as fit in a block: the same long text may be in
/// all.
HashTableProber::Halves HashTableProber::gather_pairs(const SparseDataBlock& outer, const SparseDataBlock& inner,
                                                      const NeededColumns& needed, size_t first) const {
  std::span outer_rows = std::span(outer_rows_).subspan(first), inner_rows = std::span(inner_rows_).subspan(first);
  size_t count = rows_that_fit(outer_rows.size(), [&](size_t rows) {
    return text_bytes(outer, needed.outer, outer_rows.first(rows)) +
           text_bytes(inner, needed.inner, inner_rows.first(rows));
  });
  return {gather_columns(outer, needed.outer, outer_rows.first(count)),
          gather_columns(inner, needed.inner, inner_rows.first(count))};
}

Async<void> HashTableProber::apply_condition(const SparseDataBlock& outer, const SparseDataBlock& inner) {
  BitmapBuilder truths;
  while (truths.size() < outer_rows_.size()) {
    if (truths.size() > 0) co_await give_way(ctx_);
    Halves pairs = gather_pairs(outer, inner, condition_needs_, truths.size());
    Column part =
        evaluate_quals(*join_.join_clauses, scalar_state(ctx_, SlotJoinSparseColumns{pairs.outer, pairs.inner}));
    truths.append(part.typed_array<bool>(), 0, part.len());
  }
  Bitmap passed = truths.finish();
  if (!passed.all_set()) keep_pairs([&](size_t i) { return passed[i]; });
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

Async<void> HashTableProber::send_pairs(const SparseDataBlock& outer, const SparseDataBlock& inner) {
  for (size_t sent = 0; sent < outer_rows_.size();) {
    Halves pairs = gather_pairs(outer, inner, result_needs_, sent);
    sent += pairs.outer.tuples;
    co_await send_joined(std::move(pairs.outer), std::move(pairs.inner));
  }
}

Async<void> HashTableProber::send_unmatched(const SparseDataBlock& outer, std::span<const uint64_t> rows) {
  for (size_t count; !rows.empty(); rows = rows.subspan(count)) {
    count = rows_that_fit(rows.size(),
                          [&](size_t first) { return text_bytes(outer, result_needs_.outer, rows.first(first)); });
    SparseDataBlock nulls{std::vector<std::optional<Column>>(result_needs_.inner.size()), count};
    for (size_t i = 0; i < nulls.columns.size(); i++)
      if (result_needs_.inner[i]) nulls.columns[i] = repeated((*join_.innerattrs)[i], std::nullopt, count);
    co_await send_joined(gather_columns(outer, result_needs_.outer, rows.first(count)), std::move(nulls));
  }
}

Async<void> HashTableProber::send_joined(SparseDataBlock outer, SparseDataBlock inner) {
  return send_join_result(ctx_, join_.jointype, join_.other_clauses, join_.target_list, std::move(outer),
                          std::move(inner));
}

}  // namespace engine
