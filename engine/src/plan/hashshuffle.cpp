#include "plan/hashshuffle.hpp"

#include "column/block_text.hpp"
#include "column/mutable_column.hpp"
#include "column/row_keys.hpp"
#include "plan/evaluate.hpp"

namespace engine {

namespace {

constexpr uint64_t hash_seed = 258;
/// Rows wait until they make a block that is worth a worker's while.
constexpr size_t flush_rows = 2000;

/// The rows that wait for one output.
class Pending {
 public:
  Pending(const std::vector<ColumnType>& types, const Sender<TaskOutput>& output)
      : columns_(types.begin(), types.end()), output_(output) {}

  /// Whether so many rows wait, or fewer that are long.
  bool has(size_t rows) const { return rows_ >= rows || full_of_text(columns_); }

  void add(const DataBlock& block, std::span<const uint64_t> rows) {
    for (size_t j = 0; j < columns_.size(); j++) {
      if (rows_ == 0) columns_[j].reserve(flush_rows + rows.size());
      columns_[j].extend_indexed_column(block.column(j), rows);
    }
    rows_ += rows.size();
  }

  Async<bool> send() {
    rows_ = 0;
    return output_.send(DATABLOCK(0, DataBlock::from_builders(columns_)));
  }

 private:
  std::vector<MutableColumn> columns_;
  size_t rows_ = 0;
  const Sender<TaskOutput>& output_;
};

/// Sends wherever so many rows wait. False if a worker takes no more: it has failed, and has said why.
Async<bool> flush(std::span<Pending> outputs, size_t least_rows) {
  for (Pending& pending : outputs) {
    if (!pending.has(least_rows)) continue;
    bool sent = co_await pending.send();
    if (!sent) co_return false;
  }
  co_return true;
}

/// Splits the rows of a block by the hash of their keys.
class Router {
 public:
  Router(Collations collations, size_t outputs) : collations_(std::move(collations)), rows_(outputs) {}

  void route(std::span<const Column> keys) {
    hash(keys);
    for (auto& rows : rows_) rows.clear();
    size_t outputs = rows_.size();
    bool can_mask = std::has_single_bit(outputs);  // a division would take longer than all the rest
    for (uint64_t row = 0; uint64_t hash : hashes_)
      rows_[can_mask ? hash & (outputs - 1) : hash % outputs].emplace_back(row++);
  }

  std::span<const uint64_t> rows_for(size_t output) const { return rows_[output]; }

 private:
  /// A null undoes the keys before it.
  void hash(std::span<const Column> keys) {
    if (keys.empty()) fault("a shuffle has no keys");
    hashes_.assign(keys[0].len(), hash_seed);
    for (size_t j = 0; j < keys.size(); j++) {
      keys[j].into_hashes(j < collations_.size() ? collations_[j] : nullptr, hashes_);
      if (const Bitmap& valid = keys[j].validity())
        for (size_t i = 0; i < hashes_.size(); i++) hashes_[i] = valid[i] ? hashes_[i] : 0;
    }
  }

  Collations collations_;
  std::vector<uint64_t> hashes_;
  std::vector<std::vector<uint64_t>> rows_;  // for each output
};

}  // namespace

HashShuffle::HashShuffle(ExprList group_columns, std::vector<std::optional<std::string>> collations,
                         ColumnTypes column_types, Outputs outputs)
    : group_columns(std::move(group_columns)),
      collations(std::move(collations)),
      column_types(std::move(column_types)),
      outputs(std::move(outputs)) {}

Async<void> HashShuffle::execute(PlanExecuteContext& ctx) const {
  if (!ctx.input || outputs->empty()) fault("a shuffle needs an input and an output");
  Router router(lookup_collations(collations), outputs->size());
  std::vector<Pending> pending;
  for (const auto& output : *outputs) pending.emplace_back(*column_types, output);

  while (auto item = co_await next_output(ctx, *ctx.input)) {
    DataBlock block = block_of(std::move(*item)).block;
    router.route(evaluate(group_columns, scalar_state(ctx, SlotColumns{block})));
    for (size_t i = 0; i < pending.size(); i++) pending[i].add(block, router.rows_for(i));
    bool sent = co_await flush(pending, flush_rows);
    if (!sent) co_return;
  }
  co_await flush(pending, 1);
}

wire::View HashShuffle::wire_view() const {
  fault(
      "internal error: entered unreachable code: HashShuffle operator is only used internally and cannot be "
      "serialized/deserialized");
}

}  // namespace engine
