#pragma once
// The batches that plan nodes pass on: columns of equal length.

#include "column/column.hpp"

namespace engine {

class MutableColumn;

using ColumnTypes = std::shared_ptr<const std::vector<ColumnType>>;

class DataBlock {
 public:
  ColumnTypes meta;  // blocks of one shape share it
  std::vector<Column> columns;

  DataBlock();
  /// A block without rows.
  explicit DataBlock(ColumnTypes types);
  static DataBlock from_columns(std::vector<Column> columns);
  /// Freezes the builders' rows, and leaves the builders empty.
  static DataBlock from_builders(std::span<MutableColumn> builders);
  /// The columns of both sides, which must be of equal length.
  static DataBlock from_join(const DataBlock& left, const DataBlock& right);

  /// The length of the first column; 0 without columns.
  size_t num_rows() const { return columns.empty() ? 0 : columns[0].len(); }
  const Column& column(size_t i) const;

  /// Keeps the rows for which the BOOL column is valid and true, and despite its name keeps their order. If that is
  /// every row, nothing is touched.
  void shrink_unordered(const Column& filter);
  /// Shares the rows' memory.
  DataBlock slice(size_t offset, size_t len) const;
  /// Row k of the result is row `rows[k]` of this block.
  DataBlock permute(std::span<const uint64_t> rows) const;

  size_t generic_write(ByteSink& out) const;
  /// Replaces the rows of all columns by those of the next record. Nothing changes at the end of the input.
  void generic_read(ByteSource& in);
  /// The next record as a new block, absent at the end of the input.
  static std::optional<DataBlock> from_reader(ByteSource& in);

  std::string debug_text() const;
};

/// A block of which some columns were not made, because nobody reads them.
class SparseDataBlock {
 public:
  std::vector<std::optional<Column>> columns;
  size_t tuples = 0;

  const std::optional<Column>& column(size_t i) const;
  void shrink(const Column& filter);
  std::string debug_text() const;
};

/// The columns of a list in which none may be absent.
std::vector<Column> unwrap_sparse_columns(std::vector<std::optional<Column>> columns);

/// A column of equal values, or of nulls.
Column repeated(ColumnType type, const std::optional<Value>& value, size_t count);

// Whole lists of columns at once, for joins and limits.

/// Row `row` of each column, `count` times.
std::vector<Column> repeat_row_as_columns(std::span<const Column> columns, size_t row, size_t count);
std::vector<Column> slice_columns(std::span<const Column> columns, size_t offset, size_t len);

}  // namespace engine
