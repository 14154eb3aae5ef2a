/*
 * Makes columns over finished memory and hands out views of them. The factories fill an Array and
 * pass it to the private constructor, which checks the validity and freezes the rows behind a
 * shared pointer. Slices and relabelled columns point into the same buffers, and array_ is kept
 * non-null so that accessors can follow it unchecked.
 */
#include "column/column.hpp"

#include <array>

#include "error.hpp"

namespace engine {

/// The rows of all columns without rows.
static const std::shared_ptr<const Array>& no_rows(Kind kind) {
  // Made at the first call and never destroyed, so a column that outlives other static objects can
  // still use it.
  static const auto& arrays = *new auto([] {
    std::array<std::shared_ptr<const Array>, 8> empty;
    for (size_t kind = 0; kind < empty.size(); kind++) {
      Array array;
      // Text has one more offset than rows, so even no rows need a single 0. The other kinds get
      // an empty buffer rather than none, since elements() follows the pointer.
      Buffer values(kind == size_t(Kind::Bytes) ? 4 : 0);
      if (values.size() > 0) *values.as<int32_t>() = 0;
      array.values = share(std::move(values));
      empty[kind] = std::make_shared<Array>(std::move(array));
    }
    return empty;
  }());
  return arrays[size_t(kind)];
}

Column::Column(ColumnType type) : atttype(type), array_(no_rows(kind_of(type))) {}

Column::Column(ColumnType type, Array array) : atttype(type) {
  if (array.validity && array.validity.size() != array.len)
    fault("validity mask length must match the number of values");
  // A mask without zeros is dropped, so that loops can take the path without nulls. A slice that
  // happens to hold no null loses its mask here too.
  if (array.validity.all_set()) array.validity = {};
  array_ = std::make_shared<Array>(std::move(array));
}

Column Column::of_bits(Bitmap values, Bitmap validity) {
  Array array;
  array.len = values.size();
  array.bits = std::move(values);
  array.validity = std::move(validity);
  return Column(ColumnType::BOOL, std::move(array));
}

static void check_label(bool fits) {
  if (!fits) fault("assertion failed: array_type.eq(array.data_type())");
}

Column Column::of_values(ColumnType type, Buffer values, Bitmap validity) {
  check_label(width_of(type) > 0);
  Array array;
  array.len = values.size() / width_of(type);
  array.values = share(std::move(values));
  array.validity = std::move(validity);
  return Column(type, std::move(array));
}

Column Column::of_bytes(ColumnType type, Buffer offsets, Buffer data, Bitmap validity) {
  check_label(kind_of(type) == Kind::Bytes);
  Array array;
  // 16 bytes are 4 offsets and so 3 rows. At least one offset must be there, or the subtraction
  // wraps around.
  array.len = offsets.size() / 4 - 1;
  array.values = share(std::move(offsets));
  array.data = share(std::move(data));
  array.validity = std::move(validity);
  return Column(type, std::move(array));
}

Column Column::as_type(ColumnType type) const {
  check_label(kind_of(type) == kind_of(atttype));
  Column column = *this;
  column.atttype = type;
  return column;
}

void Column::wrong_kind(Kind expected) const {
  constexpr std::string_view names[] = {"bits",          "16-bit integers", "32-bit integers", "64-bit integers",
                                        "32-bit floats", "64-bit floats",   "intervals",       "bytes"};
  fault("a column of type " + std::string(name_of(atttype)) + " holds no " + std::string(names[size_t(expected)]));
}

const void* Column::elements(ColumnType expected) const {
  check_kind(kind_of(expected));
  return array_->values->data() + array_->start * width_of(atttype);
}

std::optional<Value> Column::row(size_t i) const {
  if (i >= len()) fault("row " + std::to_string(i) + " of a column with " + std::to_string(len()) + " rows");
  if (!set_or_absent(validity(), i)) return std::nullopt;
  return visit(kind_of(atttype), [&]<class T>() { return Value{atttype, T(typed_array<T>()[i])}; });
}

Column Column::slice(size_t offset, size_t len) const {
  // Compares with what is left behind `offset` instead of adding, as a huge `len` could make the
  // sum wrap to a small number.
  if (offset > this->len() || len > this->len() - offset)
    fault("rows " + std::to_string(offset) + " to " + std::to_string(offset + len) + " of a column with " +
          std::to_string(this->len()) + " rows");
  Array part = *array_;
  part.len = len;
  // Adds up over slices of slices: from row 10 and then from row 5 is element 15. The bitmaps keep
  // their own offsets, so they are sliced separately.
  part.start += offset;
  part.validity = part.validity.slice(offset, len);
  part.bits = part.bits.slice(offset, len);
  return Column(atttype, std::move(part));
}

Column Column::take() {
  // The move leaves array_ null, which len() would follow; the empty column assigned next restores
  // it.
  Column taken = std::move(*this);
  *this = Column(taken.atttype);
  return taken;
}

std::string Column::debug_text() const {
  std::string text = "Column { atttype: " + std::string(name_of(atttype)) + ", array: Some([";
  for (size_t i = 0; i < len(); i++) {
    if (i > 0) text += ", ";
    auto value = row(i);
    text += value ? engine::debug_text(*value) : "None";
  }
  return text + "]) }";
}

}  // namespace engine
