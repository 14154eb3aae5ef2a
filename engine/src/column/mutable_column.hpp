#pragma once
// A column that grows. Everything that makes new rows appends to one of these and freezes it.

#include "column/column.hpp"
#include "error.hpp"

namespace engine {

/// Offsets have 32 bits. It is a query's data that outgrows them, so this is an `Error`, not a fault.
void check_column_bytes(size_t bytes);

class MutableColumn {
 public:
  explicit MutableColumn(ColumnType type, size_t capacity = 0);
  /// Goes on where the column ends. Takes its memory over if nobody else holds it, and copies the rows otherwise.
  explicit MutableColumn(Column column);

  ColumnType type() const { return type_; }
  size_t len() const { return len_; }
  /// About how much memory the rows take.
  size_t bytes() const { return values_.size() + data_.size() + bits_.size() / 8; }
  /// The bytes of DECIMAL and BINARY rows.
  size_t text_bytes() const { return data_.size(); }
  /// Makes room for more rows; only bytes of DECIMAL and BINARY rows may still have to grow.
  void reserve(size_t more);

  void push_null() { push_nulls(1); }
  void push_nulls(size_t count);
  /// `T` is the C++ type of this column's rows.
  template <class T>
  void push(const T& value) {
    if (kind_for<T> != kind_) wrong_kind();
    push_element(value);
    if (has_validity_) validity_.push(true);
  }

  // The sources below may be of any type of this column's kind.

  void extend_column(const Column& column) { extend_column_range(column, 0, column.len()); }
  /// Appends `count` rows from `start` on, or as many as there are.
  void extend_column_range(const Column& column, size_t start, size_t count);
  /// Appends the rows with the given numbers, in the order of the list.
  void extend_indexed_column(const Column& column, std::span<const uint64_t> rows);
  /// Appends the rows whose bit is set. The bitmap must be as long as the column.
  void extend_filtered_column(const Column& column, const Bitmap& keep);
  /// Merges two columns: each choice takes the next row of the left one (not 0) or of the right one (0).
  void merge_column(const Column& left, size_t left_start, const Column& right, size_t right_start,
                    std::span<const uint8_t> choices);
  /// Appends one row per pair.
  void extend_pairs(std::span<const IndexPair> pairs, std::span<const Column* const> sources);

  /// Read "take": moves the rows out into a column and leaves the builder empty, ready to be filled again.
  Column task_as_column();

 private:
  friend void fill_builder_with_value(MutableColumn& builder, const std::optional<Value>& value, size_t count);
  template <class T>
  void push_element(const T& value);
  template <class T>
  void repeat_element(const T& value, size_t count);
  template <class T>
  struct Source;
  template <class T, class Each>
  void gather(size_t count, bool nulls, Each each, std::optional<size_t> most_bytes = {});
  template <class Each>
  void gather_from(const Column& column, size_t count, Each each);
  BitmapBuilder& validity();
  [[noreturn]] void wrong_kind() const;

  ColumnType type_;
  Kind kind_;
  bool has_validity_ = false;  // from the first null on
  size_t len_ = 0;
  BitmapBuilder validity_, bits_;
  Buffer values_, data_;
};

/// Appends a value `count` times, or as many nulls. The value must be of the builder's own type, not just look alike.
void fill_builder_with_value(MutableColumn& builder, const std::optional<Value>& value, size_t count = 1);

template <class T>
void MutableColumn::push_element(const T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    bits_.push(value);
  } else if constexpr (std::is_same_v<T, std::string_view>) {
    data_.append(value.data(), value.size());
    check_column_bytes(data_.size());
    int32_t end = int32_t(data_.size());
    std::memcpy(values_.extend(4), &end, 4);
  } else {
    std::memcpy(values_.extend(sizeof(T)), &value, sizeof(T));
  }
  len_++;
}

}  // namespace engine
