#pragma once
// A column is one logical type and its rows. Rows never change once a column holds them, so that columns share
// their memory: a copy or a slice of a column copies no row. The memory is laid out as Apache Arrow lays it out.

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "column/bitmap.hpp"
#include "column/column_type.hpp"
#include "column/value.hpp"

namespace collation {
struct CHARSET_INFO;
}

namespace engine {

/// The rows behind a column. Which members are used depends on the kind.
struct Array {
  size_t len = 0;
  Bitmap validity;      // absent if no row is null; what lies under a null means nothing
  Bitmap bits;          // BOOL
  SharedBuffer values;  // elements of fixed width, or for DECIMAL and BINARY one more 32-bit offset than rows
  size_t start = 0;     // the element of `values` that is row 0
  SharedBuffer data;    // the bytes that the offsets point into
};

/// The rows of a DECIMAL or BINARY column.
struct ByteRows {
  const int32_t* offsets;
  const char* data;
  size_t rows;

  size_t size() const { return rows; }
  std::string_view operator[](size_t i) const { return {data + offsets[i], uint32_t(offsets[i + 1] - offsets[i])}; }
};

/// Row `row` of source column `source`.
struct IndexPair {
  uint32_t source, row;
};

class ByteSink;
class ByteSource;

class Column {
 public:
  ColumnType atttype;

  /// A column without rows.
  explicit Column(ColumnType type);

  /// Columns over finished memory. The length is that of the values; the validity must fit it.
  static Column of_bits(Bitmap values, Bitmap validity);
  static Column of_values(ColumnType type, Buffer values, Bitmap validity);
  static Column of_bytes(ColumnType type, Buffer offsets, Buffer data, Bitmap validity);

  size_t len() const { return array_->len; }
  const Bitmap& validity() const { return array_->validity; }
  size_t null_count() const { return array_->validity ? array_->validity.unset() : 0; }

  /// Raises a fault if the rows are of another kind. INT4 and DATE, say, are of one kind.
  void check_kind(Kind expected) const {
    if (expected != kind_of(atttype)) wrong_kind(expected);
  }
  /// The rows as values of a C++ type, which must be of their kind: a `Bitmap` for bool, `ByteRows` for
  /// std::string_view, otherwise a span.
  template <class T>
  decltype(auto) typed_array() const {
    check_kind(kind_for<T>);
    if constexpr (std::is_same_v<T, bool>)
      return static_cast<const Bitmap&>(
          array_->bits);  // a copy would count its holders up and down, for single rows too
    else if constexpr (std::is_same_v<T, std::string_view>)
      return ByteRows{array_->values->as<int32_t>() + array_->start, array_->data ? array_->data->as<char>() : nullptr,
                      array_->len};
    else
      return std::span<const T>(array_->values->as<T>() + array_->start, array_->len);
  }

  /// The rows of fixed width as they lie in memory, for loops that are picked by type from a table.
  const void* elements(ColumnType expected) const;

  /// The value of a row, null if absent.
  std::optional<Value> row(size_t i) const;
  /// Rows `offset` to `offset + len - 1`, over the same memory.
  Column slice(size_t offset, size_t len) const;
  /// The same rows as values of another type of their kind.
  Column as_type(ColumnType type) const;
  /// Moves the rows out and leaves a column without rows.
  Column take();

  /// Keeps the rows for which the BOOL column `filter` is valid and true.
  void shrink(const Column& filter);
  /// Row k of the result is row `rows[k]` of this column.
  Column permute(std::span<const uint64_t> rows) const;
  /// Appends one row per pair. The sources may be of any type of this column's kind.
  void merge(std::span<const IndexPair> pairs, std::span<const Column* const> sources);

  /// Chains the hash of each row's bytes onto the row's entry in `hashes`. Text that a collation calls equal has
  /// equal hashes; no collation compares the bytes.
  void into_hashes(const collation::CHARSET_INFO* collation, std::span<uint64_t> hashes) const;

  /// How much memory the rows take.
  size_t estimate_mem_size() const;

  /// The binary stream. Writing returns the number of bytes.
  size_t generic_write(ByteSink& out) const;
  /// Replaces the rows by those of the next record, which must be of this column's type. Nothing changes at the end
  /// of the input.
  void generic_read(ByteSource& in);
  /// The next record as a new column, absent at the end of the input. Another type than the expected one is an error.
  static std::optional<Column> from_reader(ByteSource& in, std::optional<ColumnType> expected = std::nullopt);

  std::string debug_text() const;

 private:
  friend class MutableColumn;
  Column(ColumnType type, Array array);

  [[noreturn]] void wrong_kind(Kind expected) const;

  std::shared_ptr<const Array> array_;
};

/// Calls `f(i)` for each row that isn't null.
template <class F>
void for_each_valid(const Column& column, F f) {
  if (column.validity()) return for_each_set(column.validity(), f);
  for (size_t i = 0, rows = column.len(); i < rows; i++) f(i);
}

}  // namespace engine
