#include "testing/cluster/cluster.hpp"

#include <future>
#include <map>

using host::Cell;
using host::Partition;
using host::Partitioning;
using host::TableDefinition;

namespace {

template <class Items, class Text>
std::string joined(const Items& items, Text text, const char* between = ", ") {
  std::string all;
  for (const auto& item : items) all += (all.empty() ? "" : between) + text(item);
  return all;
}

std::string name(const std::string& column) { return '`' + column + '`'; }

std::string literal(const Cell& value) {
  if (!value) return "NULL";
  std::string text = "'";
  for (char c : *value) text.append(c == '\'' || c == '\\' ? 2 : 1, c);
  return text + "'";
}

std::string column_sql(const host::Column& column) {
  static const std::map<std::string, std::string> other_names = {
      {"int2", "SMALLINT"},    {"int4", "INT"},     {"int8", "BIGINT"},           {"float4", "FLOAT"},
      {"float8", "DOUBLE"},    {"time", "TIME(6)"}, {"timestamp", "DATETIME(6)"}, {"timestamptz", "TIMESTAMP(6) NULL"},
      {"text", "VARCHAR(255)"}};
  auto other = other_names.find(column.type);
  std::string type = other != other_names.end() ? other->second : column.type;
  if (type.starts_with("bpchar")) type.erase(0, 2);
  if (column.type == "text" || column.type.find("char") != std::string::npos)
    type += " COLLATE " + (column.collation.empty() ? "utf8mb4_nopad_bin" : column.collation);
  return name(column.name) + " " + type;
}

std::string create_sql(const TableDefinition& table, const std::string& piece) {
  std::string parts = joined(table.columns, column_sql);
  if (!table.primary_key.empty()) parts += ", PRIMARY KEY (" + joined(table.primary_key, name) + ")";
  for (const host::IndexDefinition& index : table.indexes)
    parts += (index.unique ? ", UNIQUE KEY " : ", KEY ") + name(index.name) + " (" + joined(index.columns, name) + ")";
  return "CREATE DATABASE IF NOT EXISTS " + piece.substr(0, piece.find('.')) + "; CREATE OR REPLACE TABLE " + piece +
         " (" + parts + ")";
}

/// Which rows belong to a partition. Never null, so that a default partition can have the others.
std::string condition(const Partitioning& level, const Partition& partition) {
  std::string key = name(level.column);
  if (level.by == Partitioning::Hash) return "only_the_server_can_hash(" + key + ")";
  if (partition.is_default) {
    auto other = [&](const Partition& p) { return p.is_default ? "FALSE" : condition(level, p); };
    return "NOT (" + joined(level.partitions, other, " OR ") + ")";
  }
  if (level.by == Partitioning::List)
    return "(" +
           joined(
               partition.values, [&](const Cell& value) { return key + " <=> " + literal(value); }, " OR ") +
           ")";
  return "(" + key + " IS NOT NULL" + (partition.from ? " AND " + key + " >= " + literal(partition.from) : "") +
         (partition.to ? " AND " + key + " < " + literal(partition.to) : "") + ")";
}

/// A table that holds rows: one without partitions, or a partition of the lowest level.
struct Piece {
  std::string name;
  unsigned shard;
  std::string condition = "TRUE";
};

std::vector<Piece> pieces_of(const Piece& whole, const Partitioning& level) {
  if (level.partitions.empty()) return {whole};
  std::vector<Piece> pieces;
  for (const Partition& partition : level.partitions) {
    Piece part{partition.name, partition.shard, whole.condition + " AND " + condition(level, partition)};
    for (Piece& piece : pieces_of(part, partition.partitioning)) pieces.push_back(std::move(piece));
  }
  return pieces;
}

std::vector<Piece> pieces_of(const TableDefinition& table) {
  return pieces_of({table.name, table.shard}, table.partitioning);
}

}  // namespace

Cluster::Cluster() {
  server.load(MODULE);
  for (unsigned number : {1, 2}) {
    const StorageNode& node = shard(number).node;
    server.add_shard(number, {node.host, shard(number).executor.relay_port(), node.user, node.password});
  }
}

void Cluster::run_on(unsigned number, const std::string& statements) {
  for (unsigned candidate : {1, 2})
    if (number == candidate || number == everywhere) shard(candidate).node.run(statements);
}

void Cluster::create_table(TableDefinition table) {
  std::vector<Piece> pieces = pieces_of(table);
  bool in_server = pieces[0].shard == 0;
  std::vector<std::vector<Cell>> rows;
  if (!in_server) rows.swap(table.contents);
  server.create_table(table);

  std::map<std::string, std::string> values;
  for (const auto& row : rows) {
    std::string& list = values[server.partition_of(table.name, row)];
    list += (list.empty() ? "(" : ", (") + joined(row, literal) + ")";
  }
  for (const Piece& piece : pieces) {
    run_on(piece.shard, create_sql(table, piece.name));
    if (values.contains(piece.name)) run_on(piece.shard, "INSERT INTO " + piece.name + " VALUES " + values[piece.name]);
  }
}

void Cluster::create_table(const TableDefinition& table, std::string select) {
  const std::string numbers = "{numbers}";
  if (size_t at = select.find(numbers); at != std::string::npos)
    select.replace(at, numbers.size(), "mysql.seq_1_to_" + std::to_string(uint64_t(table.rows)));
  std::string columns = joined(table.columns, [](const host::Column& column) { return name(column.name); });
  fill(table, [&](const std::string& piece, const std::string& condition) {
    return "INSERT INTO " + piece + " SELECT " + columns + " FROM (" + select + ") AS given WHERE " + condition;
  });
}

void Cluster::load_table(const TableDefinition& table, const std::filesystem::path& folder) {
  fill(table, [&](const std::string& piece, const std::string&) {
    return "LOAD DATA INFILE " + literal(std::filesystem::absolute(folder / piece)) + " INTO TABLE " + piece;
  });
}

void Cluster::fill(const TableDefinition& table, const FillingStatement& statement) {
  server.create_table(table);
  auto fill_shard = [&](unsigned number) {
    for (const Piece& piece : pieces_of(table)) {
      if (piece.shard != number && piece.shard != everywhere) continue;
      // These tables are written once. Without transactions, that takes a node a quarter of the work.
      shard(number).node.run(create_sql(table, piece.name) + " ENGINE = MyISAM; " +
                             statement(piece.name, piece.condition));
      shard(number).executor.read_table(piece.name);
    }
  };
  std::future<void> second = std::async(std::launch::async, fill_shard, 2);
  fill_shard(1);
  second.get();
}
