/*
 * Makes, cuts and prints blocks, which are lists of columns beside a list of their types. Builders
 * and joined sides are first turned into a plain list of columns, and from_columns then derives
 * the types from it, so that both lists agree. Rows are made by MutableColumn and cut by
 * Column::slice. Equal lengths of the columns are up to the caller.
 */
#include "column/data_block.hpp"

#include "column/mutable_column.hpp"

namespace engine {

// Made once and never freed, so that default blocks share one list, which stays valid even while
// other statics are destroyed.
static const ColumnTypes& no_types() {
  static const auto& none = *new ColumnTypes(std::make_shared<std::vector<ColumnType>>());
  return none;
}

DataBlock::DataBlock() : meta(no_types()) {}

DataBlock::DataBlock(ColumnTypes types) : meta(std::move(types)) {
  for (ColumnType type : *meta) columns.emplace_back(type);
}

DataBlock DataBlock::from_columns(std::vector<Column> columns) {
  std::vector<ColumnType> types;
  types.reserve(columns.size());
  // The types are read before the columns are moved into the block.
  for (const Column& column : columns) types.push_back(column.atttype);
  DataBlock block;
  block.meta = std::make_shared<std::vector<ColumnType>>(std::move(types));
  block.columns = std::move(columns);
  return block;
}

DataBlock DataBlock::from_builders(std::span<MutableColumn> builders) {
  std::vector<Column> columns;
  columns.reserve(builders.size());
  for (MutableColumn& builder : builders) columns.push_back(builder.task_as_column());
  return from_columns(std::move(columns));
}

DataBlock DataBlock::from_join(const DataBlock& left, const DataBlock& right) {
  std::vector<Column> columns = left.columns;
  columns.insert(columns.end(), right.columns.begin(), right.columns.end());
  return from_columns(std::move(columns));
}

// Serves both kinds of block, with plain and with optional columns.
template <class List>
static auto& checked(List& columns, size_t i) {
  if (i >= columns.size())
    fault("column " + std::to_string(i) + " of a block with " + std::to_string(columns.size()) + " columns");
  return columns[i];
}

DataBlock DataBlock::slice(size_t offset, size_t len) const {
  DataBlock part = *this;
  // Asking for the whole block leaves the columns as copied above; any other range goes through
  // Column::slice.
  if (offset > 0 || len != num_rows()) part.columns = slice_columns(columns, offset, len);
  return part;
}

const Column& DataBlock::column(size_t i) const { return checked(columns, i); }
const std::optional<Column>& SparseDataBlock::column(size_t i) const { return checked(columns, i); }

// The text for an INT4 and a BOOL column starts with DataBlock { meta: [INT4, BOOL], columns: [
std::string DataBlock::debug_text() const {
  std::string types, texts;
  for (ColumnType type : *meta) types += (types.empty() ? "" : ", ") + std::string(name_of(type));
  for (const Column& column : columns) texts += (texts.empty() ? "" : ", ") + column.debug_text();
  return "DataBlock { meta: [" + types + "], columns: [" + texts + "] }";
}

std::string SparseDataBlock::debug_text() const {
  std::string texts;
  for (const auto& column : columns)
    texts += (texts.empty() ? "" : ", ") + (column ? "Some(" + column->debug_text() + ")" : std::string("None"));
  return "SparseDataBlock { columns: [" + texts + "], tuples: " + std::to_string(tuples) + " }";
}

std::vector<Column> unwrap_sparse_columns(std::vector<std::optional<Column>> columns) {
  std::vector<Column> present;
  present.reserve(columns.size());
  for (auto& column : columns) {
    if (!column) fault("a column that nobody made is needed");
    // The list was taken by value, so its columns can be moved out.
    present.push_back(std::move(*column));
  }
  return present;
}

Column repeated(ColumnType type, const std::optional<Value>& value, size_t count) {
  MutableColumn builder(type);
  // No value gives nulls, and a count of 0 gives a column without rows.
  fill_builder_with_value(builder, value, count);
  return builder.task_as_column();
}

std::vector<Column> repeat_row_as_columns(std::span<const Column> columns, size_t row, size_t count) {
  std::vector<Column> rows;
  for (const Column& column : columns) rows.push_back(repeated(column.atttype, column.row(row), count));
  return rows;
}

std::vector<Column> slice_columns(std::span<const Column> columns, size_t offset, size_t len) {
  std::vector<Column> slices;
  for (const Column& column : columns) slices.push_back(column.slice(offset, len));
  return slices;
}

}  // namespace engine
