/*
 * Drains an inner bucket into hash tables. Chunks are appended to one set of growing columns,
 * which becomes a table whenever the next chunk would take it past the byte limit. Rows are linked
 * after the bucket is empty, in steps between which the task gives way.
 */
#include "plan/hashjoin/bucket_tables.hpp"

#include "column/mutable_column.hpp"
#include "log.hpp"
#include "plan/hashjoin/needed_columns.hpp"

namespace engine {

namespace {

/// The rows of one table while they are collected.
class TableRows {
 public:
  TableRows(const HashJoinState& join, const ChunkTypes& types, size_t most_rows)
      : keys_(types.key, most_rows), columns_(types.data->size()) {
    NeededColumns by_condition = NeededColumns::by_condition(join), by_result = NeededColumns::by_result(join);
    // A column that neither reads gets no storage but keeps its place, so column numbers still
    // fit.
    for (size_t i = 0; i < columns_.size(); i++)
      if (by_condition.inner[i] || by_result.inner[i]) columns_[i].emplace((*types.data)[i], most_rows);
  }

  size_t bytes() const {
    size_t bytes = keys_.bytes();
    for (const auto& column : columns_) bytes += column ? column->bytes() : 0;
    return bytes;
  }

  void add(const Chunk& chunk) {
    keys_.extend_column(chunk.keys);
    for (size_t i = 0; i < columns_.size(); i++)
      if (columns_[i]) columns_[i]->extend_column(chunk.data.column(i));
  }

  HashTable take_table() {
    SparseDataBlock rows{{}, keys_.len()};
    for (auto& column : columns_)
      rows.columns.push_back(column ? std::optional(column->task_as_column()) : std::nullopt);
    return HashTable(keys_.task_as_column(), std::move(rows));
  }

 private:
  MutableColumn keys_;
  std::vector<std::optional<MutableColumn>> columns_;
};

}  // namespace

Async<HashTables> build_hashtable(PlanExecuteContext& ctx, const HashJoinState& join, Bucket& bucket,
                                  size_t max_bytes) {
  bucket.mark_readonly();
  HashTables tables;
  // The row count is taken before the loop because take_chunk lowers it.
  TableRows rows(join, bucket.types(), bucket.rows());
  while (auto chunk = bucket.take_chunk()) {
    log_line(Level::Debug, "build hash table for bucket0: ", [&] { return chunk->data.debug_text(); });
    if (rows.bytes() + chunk->estimate_mem_size() > max_bytes) tables.push_front(rows.take_table());
    rows.add(*chunk);
    co_await give_way(ctx);
  }
  // Even an empty bucket yields a table: the prober sends unmatched outer rows when it reaches the
  // last one.
  tables.push_front(rows.take_table());

  // One call of link_more enters up to 65,536 rows, so 100,000 rows take two calls with one pause
  // between.
  for (HashTable& table : tables)
    while (table.link_more()) co_await give_way(ctx);
  co_return tables;
}

}  // namespace engine
