/*
 * Keeps the rows of a stream whose keys occur for the first time, with a hash table that holds
 * keys but no states. For each block, put asks the table which rows were new, adds those with a
 * NaN, and stores just these rows. Calling values ends the work: it drops the table, so no put may
 * follow.
 */
#include "plan/aggregate/hash_deduplication.hpp"

#include <cmath>

#include "plan/evaluate.hpp"

namespace engine {

Deduplication::Deduplication(ExprList keys, std::span<const std::optional<std::string>> collations, uint64_t ndistinct,
                             std::stop_token reader_gone, size_t group_keys)
    : keys_(std::move(keys)),
      group_keys_(group_keys),
      collations_(lookup_collations(collations)),
      seen_(GroupTable({}, ndistinct, std::move(reader_gone))) {}

/// Adds the rows that hold a NaN to an ascending list: the table, which compares bytes, takes them for equal.
static void add_nan_rows(const Column& column, std::vector<uint64_t>& rows) {
  visit(kind_of(column.atttype), [&]<class T>() {
    if constexpr (std::is_floating_point_v<T>) {
      size_t before = rows.size();
      auto values = column.typed_array<T>();
      for_each_valid(column, [&](size_t i) {
        if (std::isnan(values[i])) rows.push_back(i);
      });
      // Both halves ascend, so merging sorts them. A row may be in both, or have two NaN columns:
      // 0, 4 and NaNs in 2, 4 become 0, 2, 4.
      std::inplace_merge(rows.begin(), rows.begin() + before, rows.end());
      rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    }
  });
}

void Deduplication::put(const ScalarExecState& input) {
  // Repeated NaN rows count here without being new groups, so this asks for enough room or more.
  seen_->resize_hashtable(used_, input.tuples());
  std::vector<Column> columns = evaluate(keys_, input);
  auto first_rows = seen_->add_groupkeys(encode_keys(columns, collations_, NullInKey::IsAValue)).new_rows;
  std::vector<uint64_t> new_rows(first_rows.begin(), first_rows.end());
  for (size_t j = 0; j < columns.size() - group_keys_; j++) add_nan_rows(columns[j], new_rows);
  if (new_rows.empty()) return;

  for (Column& column : columns) column = column.permute(new_rows);
  blocks_.push_back(DataBlock::from_columns(std::move(columns)));
  used_ += new_rows.size();
}

std::vector<DataBlock> Deduplication::values() && {
  seen_.reset();
  return std::move(blocks_);
}

}  // namespace engine
