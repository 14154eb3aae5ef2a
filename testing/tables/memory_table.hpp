#pragma once
// Tables in memory behind the engine's cursors: what tests and the stand-in executor scan.
//
//   auto table = std::make_shared<MemoryTable>(columns, blocks, indexes);
//   serve_tables([=](std::string schema, std::string name) -> Async<SharedTable> { co_return table; });

#include <map>

#include "plan/cursor.hpp"
#include "testing/tables/sorted_index.hpp"

struct TableColumn {
  std::string name;
  engine::ColumnType type;
  std::string collation = "";  // of text; without one, it is ordered by its bytes
};

/// The names of the key columns of each index. The primary key is called "PRIMARY".
using TableIndexes = std::map<std::string, std::vector<std::string>>;

/// Rows that never change. Any number of cursors may read them at once. A scan is not split up, whatever its
/// parallelism, so it keeps the order of the table or the index.
class MemoryTable : public std::enable_shared_from_this<MemoryTable> {
 public:
  /// Each block has all the columns.
  MemoryTable(std::vector<TableColumn> columns, std::vector<engine::DataBlock> blocks,
              const TableIndexes& indexes = {});

  std::unique_ptr<engine::SeqScanCursor> open_scan() const;
  /// Sorts the index if nobody has opened it before. An unknown name is an `Error`.
  std::unique_ptr<engine::IndexCursor> open_index(const std::string& name) const;
  void sort_indexes() const;

  size_t num_rows() const { return rows_.num_rows(); }
  /// An unknown name is an `Error`, and so is a type that lies differently in memory than the column's.
  std::vector<engine::Column> read(const engine::ReadFields& fields) const;

 private:
  struct Index {
    std::vector<std::string> columns;
    mutable std::once_flag first_use;
    mutable std::optional<SortedIndex> sorted;
  };

  size_t position_of(const std::string& column) const;
  SortedIndex sort_by(const std::vector<std::string>& columns) const;

  std::vector<TableColumn> columns_;
  engine::DataBlock rows_;
  std::map<std::string, Index> indexes_;
};

using SharedTable = std::shared_ptr<const MemoryTable>;

/// Fills the engine's two openers of cursors. `find` throws an `Error` for a table that isn't there.
void serve_tables(std::function<engine::Async<SharedTable>(std::string schema, std::string table)> find);
