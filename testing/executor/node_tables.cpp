/*
 * Serves the tables of a storage node to the engine from memory. The first request for a table
 * reads its columns and indexes from the node's catalogue, then all its rows, over one connection.
 * The result is kept for later requests, which therefore don't see what changes on the node
 * afterwards. The engine's lookups and the function for reading ahead share one cache.
 */
#include "testing/executor/node_tables.hpp"

#include "storage/block_reader.hpp"
#include "storage/statement_values.hpp"
#include "testing/tables/memory_table.hpp"

using namespace engine;

namespace {

struct TableName {
  std::string schema, table;
  auto operator<=>(const TableName&) const = default;
};

// Backticks within a name are doubled: a`b becomes `a``b`.
std::string quoted(const std::string& name) {
  std::string text = "`";
  for (char c : name) text.append(c == '`' ? 2 : 1, c);
  return text + "`";
}

/// What a column is read as, by the name that the node gives its type.
ColumnType type_called(const std::string& name) {
  using enum ColumnType;
  // The names come from the select in read_columns, which leaves the width on tinyint(1) alone. A
  // varchar(20) arrives as "varchar", isn't found here, and is read as BINARY.
  static const std::map<std::string, ColumnType> types = {
      {"tinyint(1)", BOOL}, {"tinyint", INT2},       {"smallint", INT2},        {"mediumint", INT4},  {"int", INT4},
      {"bigint", INT8},     {"float", FLOAT4},       {"double", FLOAT8},        {"decimal", DECIMAL}, {"date", DATE},
      {"time", TIME},       {"datetime", TIMESTAMP}, {"timestamp", TIMESTAMPTZ}};
  auto found = types.find(name);
  return found == types.end() ? BINARY : found->second;
}

/// The node has a name of its own for the order of bytes.
std::string collation_called(const std::string& name) {
  return name == "utf8mb4_nopad_bin" ? "utf8mb4_0900_bin" : name;
}

// The coroutine keeps its own copies of the text, types and parameters, but only a reference to
// the node: the caller must keep that connection until this has finished.
Async<std::vector<DataBlock>> query(StorageConnection& node, std::string sql, std::vector<ColumnType> types,
                                    std::vector<std::optional<MatValue>> params) {
  StatementValues values(std::move(params));
  co_await node.execute(sql, values.buffers());
  std::vector<DataBlock> blocks;
  BlockReader rows(node, types);
  while (auto block = co_await rows.next()) blocks.push_back(std::move(*block));
  co_return blocks;
}

using Texts = std::vector<std::vector<std::string>>;

/// What the node's catalogue says of a table: rows of texts, none of them null.
Async<Texts> describe(StorageConnection& node, const TableName& name, std::string select, std::string order) {
  // read_columns selects three fields and read_indexes two; both pass three types. A select with
  // more fields needs a higher number.
  constexpr size_t most_fields = 3;
  std::vector<std::optional<MatValue>> params;
  for (std::string_view text : {name.schema, name.table})
    params.push_back(materialize(Value{ColumnType::BINARY, text}));
  std::vector<DataBlock> blocks =
      co_await query(node, select + " WHERE table_schema = ? AND table_name = ? ORDER BY " + order,
                     std::vector(most_fields, ColumnType::BINARY), std::move(params));
  Texts rows;
  for (const DataBlock& block : blocks) {
    for (size_t row = 0; row < block.num_rows(); row++) {
      auto& texts = rows.emplace_back();
      // Nothing checks for nulls here, which is why read_columns wraps the collation in IFNULL.
      // The texts are copied because the blocks end with this function.
      for (const Column& column : block.columns) texts.emplace_back(column.typed_array<std::string_view>()[row]);
    }
  }
  co_return rows;
}

Async<std::vector<TableColumn>> read_columns(StorageConnection& node, const TableName& name) {
  Texts rows = co_await describe(node, name,
                                 "SELECT column_name, IF(column_type = 'tinyint(1)', column_type, data_type), "
                                 "IFNULL(collation_name, '') FROM information_schema.columns",
                                 "ordinal_position");
  if (rows.empty()) throw Error::internal("the storage node has no table " + name.schema + "." + name.table);
  std::vector<TableColumn> columns;
  for (const auto& row : rows) columns.push_back({row[0], type_called(row[1]), collation_called(row[2])});
  co_return columns;
}

Async<TableIndexes> read_indexes(StorageConnection& node, const TableName& name) {
  // Rows of several indexes may mix, but each index gets its columns in order. With i on (a, b)
  // and j on (c), the rows i a, j c, i b give i: a, b and j: c.
  Texts rows = co_await describe(node, name, "SELECT index_name, column_name FROM information_schema.statistics",
                                 "seq_in_index");
  TableIndexes indexes;
  for (const auto& row : rows) indexes[row[0]].push_back(row[1]);
  co_return indexes;
}

Async<SharedTable> read_table(const std::string& url, const TableName& name) {
  StorageConnection node = co_await StorageConnection::open(url);
  std::vector<TableColumn> columns = co_await read_columns(node, name);
  TableIndexes indexes = co_await read_indexes(node, name);
  std::string fields;
  std::vector<ColumnType> types;
  for (const TableColumn& column : columns) {
    // Columns are selected by name, in the order of the catalogue's answer, so that the blocks,
    // `types` and `columns` agree by position.
    fields += (fields.empty() ? "" : ", ") + quoted(column.name);
    types.push_back(column.type);
  }
  std::string sql = "SELECT " + fields + " FROM " + quoted(name.schema) + "." + quoted(name.table);
  std::vector<DataBlock> blocks = co_await query(node, sql, types, {});
  co_return std::make_shared<MemoryTable>(std::move(columns), std::move(blocks), indexes);
}

// The mutex guards the entries and the count of reads, but isn't held during a read. An entry has
// a table, is being read, or is free for the next caller to try.
class NodeTables {
 public:
  explicit NodeTables(std::string url) : url_(std::move(url)) {}

  /// Who comes while the table is being read waits for that, and tries again if it has failed. Only a few
  /// tables are read at a time: each takes a connection, and many shipped appends may ask at once.
  Async<SharedTable> find(TableName name) {
    std::unique_lock lock(mutex_);
    // This reference outlives the unlocking below: a std::map leaves its elements in place when
    // others are added, and none is erased.
    Entry& entry = entries_[name];
    while (!entry.table && (entry.being_read || reading_ == most_scans_at_once)) co_await read_ended_.wait(lock);
    if (entry.table) co_return entry.table;
    entry.being_read = true;
    reading_++;
    lock.unlock();

    SharedTable table;
    std::exception_ptr failure;
    // The failure is kept for later because the bookkeeping below must happen either way.
    // Otherwise the entry would stay marked as being read, and its waiters would never go on.
    try {
      table = co_await read_table(url_, name);
    } catch (...) {
      failure = std::current_exception();
    }

    lock.lock();
    // Null after a failure, which leaves the entry as if it had never been read.
    entry.table = table;
    entry.being_read = false;
    reading_--;
    // All are woken, since some wait for this table and others for a free place among the reads.
    read_ended_.notify_all(lock);
    if (failure) std::rethrow_exception(failure);
    co_return table;
  }

 private:
  struct Entry {
    SharedTable table;
    bool being_read = false;
  };

  const std::string url_;
  std::mutex mutex_;
  Condvar read_ended_;
  size_t reading_ = 0;
  std::map<TableName, Entry> entries_;
};

}  // namespace

std::function<void(std::string, std::string)> serve_tables_of_node(std::string url) {
  // Both copies of this function share one NodeTables, and keep it alive between them.
  auto find = [tables = std::make_shared<NodeTables>(std::move(url))](std::string schema, std::string table) {
    return tables->find({std::move(schema), std::move(table)});
  };
  serve_tables(find);
  // Blocks the calling thread until the table is there and its indexes are sorted. A failed read
  // throws here.
  return [find](std::string schema, std::string table) { block_on(find(schema, table))->sort_indexes(); };
}
