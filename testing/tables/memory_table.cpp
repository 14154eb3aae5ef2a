#include "testing/tables/memory_table.hpp"

#include "collation/ctype_lib.hpp"

using namespace engine;

namespace {

constexpr size_t rows_per_block = 4096;

/// Sends `count` rows; `cut(column, first, rows)` gives a block's part of a column.
template <class Cut>
Async<void> send_rows(Sender<TaskOutput> output, const std::vector<Column>& columns, size_t count, Cut cut) {
  for (size_t first = 0; first < count; first += rows_per_block) {
    std::vector<Column> parts;
    for (const Column& column : columns) parts.push_back(cut(column, first, std::min(rows_per_block, count - first)));
    bool sent = co_await output.send(DATABLOCK(0, DataBlock::from_columns(std::move(parts))));
    if (!sent) break;
  }
}

Async<void> send_slices(Sender<TaskOutput> output, const std::vector<Column>& columns, size_t begin, size_t end) {
  return send_rows(std::move(output), columns, end - begin, [begin](const Column& column, size_t first, size_t rows) {
    return column.slice(begin + first, rows);
  });
}

class TableCursor final : public SeqScanCursor {
 public:
  explicit TableCursor(SharedTable table) : table_(std::move(table)) {}

  void set_read_fields(const ReadFields& fields) override { read_ = table_->read(fields); }

  Async<void> scan(uint64_t, Sender<TaskOutput> output) override {
    return send_slices(std::move(output), read_, 0, table_->num_rows());
  }

 private:
  SharedTable table_;
  std::vector<Column> read_;
};

class SortedIndexCursor final : public IndexCursor {
 public:
  SortedIndexCursor(SharedTable table, const SortedIndex& index, std::vector<std::string> key_columns)
      : table_(std::move(table)), index_(index), key_columns_(std::move(key_columns)), range_(index.all()) {}

  size_t key_count() const override { return index_.key_count(); }
  std::vector<std::string> key_columns() const override { return key_columns_; }

  void set_read_fields(const ReadFields& fields) override {
    read_ = table_->read(fields);
    for (const auto& [name, type] : fields) {
      size_t position = std::ranges::find(key_columns_, name) - key_columns_.begin();
      in_key_.push_back(position < key_count() ? &index_.key_values(position) : nullptr);
    }
  }

  void reset_range() override { range_ = index_.all(); }
  void set_lower_bound(Key key, bool inclusive) override {
    SortedIndex::Entries equal = index_.find(key, range_);
    range_.begin = inclusive ? equal.begin : equal.end;
  }
  void set_upper_bound(Key key, bool inclusive) override {
    SortedIndex::Entries equal = index_.find(key, range_);
    range_.end = inclusive ? equal.end : equal.begin;
  }

  size_t fetch(std::span<MutableColumn> builders, size_t max_rows) override {
    size_t first = range_.begin, count = std::min(max_rows, range_.end - first);
    if (count == 0) return 0;
    range_.begin += count;
    for (size_t i = 0; i < read_.size(); i++) {
      if (in_key_[i])
        builders[i].extend_column_range(*in_key_[i], first, count);
      else
        builders[i].extend_indexed_column(read_[i], index_.rows({first, first + count}));
    }
    return count;
  }

  Async<void> scan(uint64_t, Sender<TaskOutput> output) override {
    if (index_.in_table_order()) return send_slices(std::move(output), read_, range_.begin, range_.end);
    std::span<const uint64_t> all = index_.rows(range_);
    return send_rows(std::move(output), read_, all.size(), [all](const Column& column, size_t first, size_t rows) {
      return column.permute(all.subspan(first, rows));
    });
  }

 private:
  SharedTable table_;  // owns the index
  const SortedIndex& index_;
  std::vector<std::string> key_columns_;
  std::vector<Column> read_;
  std::vector<const Column*> in_key_;  // for a field that the index has too: the search has just read it there
  SortedIndex::Entries range_;
};

}  // namespace

MemoryTable::MemoryTable(std::vector<TableColumn> columns, std::vector<DataBlock> blocks, const TableIndexes& indexes)
    : columns_(std::move(columns)) {
  size_t rows = 0;
  for (const DataBlock& block : blocks) rows += block.num_rows();
  std::vector<Column> whole;
  for (size_t i = 0; i < columns_.size(); i++) {
    MutableColumn column(columns_[i].type, rows);
    for (DataBlock& block : blocks) column.extend_column(block.columns.at(i).take());
    whole.push_back(column.task_as_column());
  }
  rows_ = DataBlock::from_columns(std::move(whole));
  for (const auto& [name, key] : indexes) indexes_[name].columns = key;
}

std::unique_ptr<SeqScanCursor> MemoryTable::open_scan() const {
  return std::make_unique<TableCursor>(shared_from_this());
}

std::unique_ptr<IndexCursor> MemoryTable::open_index(const std::string& name) const {
  auto found = indexes_.find(name);
  if (found == indexes_.end()) throw Error::internal("the table has no index " + name);
  const Index& index = found->second;
  std::call_once(index.first_use, [&] { index.sorted = sort_by(index.columns); });

  std::vector<std::string> key_columns = index.columns;
  if (auto primary = indexes_.find("PRIMARY"); primary != indexes_.end())
    for (const std::string& column : primary->second.columns)
      if (std::ranges::count(index.columns, column) == 0) key_columns.push_back(column);
  return std::make_unique<SortedIndexCursor>(shared_from_this(), *index.sorted, std::move(key_columns));
}

void MemoryTable::sort_indexes() const {
  for (const auto& [name, index] : indexes_) open_index(name);
}

std::vector<Column> MemoryTable::read(const ReadFields& fields) const {
  std::vector<Column> columns;
  for (const auto& [name, type] : fields) {
    const Column& column = rows_.column(position_of(name));
    if (kind_of(column.atttype) != kind_of(type))
      throw Error::internal("column " + name + " is " + std::string(name_of(column.atttype)) + ", not " +
                            std::string(name_of(type)));
    columns.push_back(column.as_type(type));
  }
  return columns;
}

size_t MemoryTable::position_of(const std::string& column) const {
  auto found = std::ranges::find(columns_, column, &TableColumn::name);
  if (found == columns_.end()) throw Error::internal("the table has no column " + column);
  return found - columns_.begin();
}

SortedIndex MemoryTable::sort_by(const std::vector<std::string>& columns) const {
  std::vector<SortedIndex::KeyColumn> key;
  for (const std::string& name : columns) {
    size_t position = position_of(name);
    const std::string& collation_name = columns_[position].collation;
    const auto* collation = collation::get_collation_by_name(collation_name);
    if (!collation && !collation_name.empty()) throw Error::internal("Invalid collation " + collation_name);
    key.push_back({rows_.column(position), collation});
  }
  return SortedIndex(std::move(key));
}

void serve_tables(std::function<Async<SharedTable>(std::string schema, std::string table)> find) {
  SEQSCAN_CURSOR_OPEN = [find](std::shared_ptr<Session>, std::string schema, std::string name,
                               uint32_t) -> Async<std::unique_ptr<SeqScanCursor>> {
    SharedTable table = co_await find(schema, name);
    co_return table->open_scan();
  };
  INDEX_CURSOR_OPEN = [find](std::shared_ptr<Session>, std::string schema, std::string name, std::string index, bool,
                             uint32_t) -> Async<std::unique_ptr<IndexCursor>> {
    SharedTable table = co_await find(schema, name);
    co_return table->open_index(index);
  };
}
