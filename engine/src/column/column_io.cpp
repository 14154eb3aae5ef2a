/*
 * Writes columns and blocks as a binary stream and reads them back. A column is a type code
 * followed by counts, each with its elements; a block is a number of columns and then the columns.
 * Writer and reader must keep the same order: text has its validity last, the other kinds have it
 * first. Input that ends before a type code or a block's count gives nothing, while an end further
 * on is an error.
 */
#include "column/column_io.hpp"

#include <cstring>

#include "clones.hpp"
#include "column/data_block.hpp"
#include "error.hpp"

namespace engine {

bool MemorySource::read(void* bytes, size_t count) {
  // All or nothing: asked for 8 bytes with 5 left, it takes none, and `bytes` stays untouched.
  if (count > rest_.size()) return false;
  if (count > 0) std::memcpy(bytes, rest_.data(), count);
  rest_ = rest_.subspan(count);
  return true;
}

// Writing. Every function returns the number of bytes it wrote.

static size_t write_bytes(ByteSink& out, const void* bytes, size_t count) {
  if (count > 0) out.write(bytes, count);
  return count;
}

static size_t write_shared(ByteSink& out, const SharedBuffer& holder, const void* bytes, size_t count) {
  if (count > 0) out.write_shared(holder, bytes, count);
  return count;
}

static size_t write_count(ByteSink& out, uint64_t count) { return write_bytes(out, &count, 8); }

static size_t write_bits(ByteSink& out, const Bitmap& bits) {
  size_t written = write_count(out, bits.size());
  // An absent bitmap is just a count of 0, which read_bits turns into an absent one again.
  if (bits.size() == 0) return written;
  size_t bytes = (bits.size() + 7) / 8;
  // The stream can only start at a whole byte. An offset of 16 skips 2 bytes and writes the memory
  // as it lies, with whatever follows the end in the last byte; an offset of 5 needs the bits
  // shifted into a new bitmap first.
  if (bits.offset() % 8 == 0) return written + write_bytes(out, bits.bytes() + bits.offset() / 8, bytes);
  Bitmap aligned = make_bitmap(bits.size(), [&](size_t i) { return bits.word(i); });
  return written + write_bytes(out, aligned.bytes(), bytes);
}

size_t Column::generic_write(ByteSink& out) const {
  // Codes start at 1, so read_type can reject a 0.
  uint8_t type = uint8_t(atttype) + 1;
  size_t written = write_bytes(out, &type, 1);
  visit(kind_of(atttype), [&]<class T>() {
    auto rows = typed_array<T>();
    if constexpr (std::is_same_v<T, std::string_view>) {
      // The offsets of a slice stay as they are, so all bytes go with them.
      size_t bytes = array_->data ? array_->data->size() : 0;
      // Rows 2 and 3 of a longer column go out as 3 offsets, the first of which may be above 0.
      // The reader accepts that, as the bytes before it are sent as well.
      written += write_count(out, len() + 1);
      written += write_shared(out, array_->values, rows.offsets, (len() + 1) * 4);
      written += write_count(out, bytes);
      written += write_shared(out, array_->data, rows.data, bytes);
      written += write_bits(out, validity());
    } else {
      written += write_bits(out, validity());
      if constexpr (std::is_same_v<T, bool>) {
        written += write_bits(out, rows);
      } else {
        written += write_count(out, len());
        written += write_shared(out, array_->values, rows.data(), rows.size_bytes());
      }
    }
  });
  return written;
}

size_t DataBlock::generic_write(ByteSink& out) const {
  size_t written = write_count(out, columns.size());
  for (const Column& column : columns) written += column.generic_write(out);
  return written;
}

// Reading. The bytes may be wrong in any way: nothing is used before it is checked.

[[noreturn]] static void ends_early() { throw Error::internal("failed to fill whole buffer"); }

static uint64_t read_count(ByteSource& in) {
  uint64_t count;
  if (!in.read(&count, 8)) ends_early();
  return count;
}

/// Reads `count` elements of `width` bytes.
static Buffer read_elements(ByteSource& in, uint64_t count, size_t width) {
  // Divides, since a product could wrap: 2^62 + 1 elements of 4 bytes would come out as 4 bytes.
  // It also keeps a wrong count from allocating more than the input holds.
  if (count > in.left() / width) ends_early();
  Buffer elements(count * width);
  if (!in.read(elements.data(), elements.size())) ends_early();
  return elements;
}

static Bitmap read_bits(ByteSource& in) {
  uint64_t size = read_count(in);
  if (size == 0) return {};
  // 13 bits take 1 + 1 = 2 bytes. Rounding up by adding 7 first could wrap for a huge size.
  // Loading whole words from so few bytes works because a Buffer's memory is whole 64-byte lines.
  return Bitmap(share(read_elements(in, size / 8 + (size % 8 > 0), 1)), 0, size);
}

/// Whether no offset is smaller than the one before it.
ALSO_FOR("avx2") static bool ascending(const int32_t* offsets, size_t rows) {
  int32_t wrong = 0;  // not a bool, which would keep the loop from being vectorised
  // Each descent ORs in all ones, which nothing clears again: offsets 0, 5, 3 give 0 and then -1.
  for (size_t i = 0; i < rows; i++) wrong |= -(offsets[i] > offsets[i + 1]);
  return !wrong;
}

// A first offset of at least 0, no descent and a last one within `bytes` together keep every
// offset inside the data, so ByteRows needs no checks of its own. There must be at least one
// offset, which read_array sees to.
static void check_offsets(const Buffer& offsets, size_t bytes) {
  auto* offset = offsets.as<int32_t>();
  size_t rows = offsets.size() / 4 - 1;
  if (offset[rows] < 0 || size_t(offset[rows]) > bytes)
    throw Error::internal("offsets must not exceed the values length");
  if (offset[0] < 0 || !ascending(offset, rows)) ends_early();
}

static Array read_array(ByteSource& in, Kind kind) {
  Array array;
  visit(kind, [&]<class T>() {
    if constexpr (std::is_same_v<T, std::string_view>) {
      Buffer offsets = read_elements(in, read_count(in), 4);
      // Even a column without rows has one offset; with none, the row count would wrap around.
      if (offsets.size() == 0) ends_early();
      uint64_t bytes = read_count(in);
      check_offsets(offsets, bytes);  // first, while the offsets are still in the processor's cache
      Buffer data = read_elements(in, bytes, 1);
      array.len = offsets.size() / 4 - 1;
      array.values = share(std::move(offsets));
      array.data = share(std::move(data));
      array.validity = read_bits(in);
    } else {
      array.validity = read_bits(in);
      if constexpr (std::is_same_v<T, bool>) {
        array.bits = read_bits(in);
        array.len = array.bits.size();
      } else {
        array.len = read_count(in);
        array.values = share(read_elements(in, array.len, sizeof(T)));
      }
    }
  });
  // Has to wait until here, because the mask may come before or after the rows. A mask that is too
  // short would be read behind its end.
  if (array.validity && array.validity.size() != array.len)
    throw Error::internal("validity mask length must match the number of values");
  return array;
}

/// The type and two numbers.
static constexpr size_t smallest_column = 17;

/// The type of the next column; absent at the end of the input.
static std::optional<ColumnType> read_type(ByteSource& in) {
  uint8_t code;
  if (!in.read(&code, 1)) return std::nullopt;
  if (code == 0 || code > std::size(kinds)) fault("no column type has the code " + std::to_string(code));
  return ColumnType(code - 1);
}

std::optional<Column> Column::from_reader(ByteSource& in, std::optional<ColumnType> expected) {
  auto type = read_type(in);
  if (!type) return std::nullopt;
  if (expected && *type != *expected)
    throw Error::internal("The column type should be " + std::string(name_of(*expected)) + ", but got " +
                          std::string(name_of(*type)));
  return Column(*type, read_array(in, kind_of(*type)));
}

void Column::generic_read(ByteSource& in) {
  // The old rows are replaced only after the whole record was read and checked, so an exception
  // leaves them in place.
  if (auto next = from_reader(in, atttype)) *this = std::move(*next);
}

/// The next column of a block, behind those that have been read.
static void read_next_column(ByteSource& in, std::optional<ColumnType> expected, std::vector<Column>& columns) {
  auto column = Column::from_reader(in, expected);
  // Within a block the end of the input is an error, since the count promised another column.
  if (!column) ends_early();
  // Comparing with the first column is enough, as those in between have passed the same test.
  if (!columns.empty() && column->len() != columns[0].len())
    throw Error::internal("the columns of a block must have the same number of rows");
  columns.push_back(std::move(*column));
}

std::optional<DataBlock> DataBlock::from_reader(ByteSource& in) {
  uint64_t count;
  if (!in.read(&count, 8)) return std::nullopt;
  // Bounds the reservation below: 170 bytes can hold at most 10 columns of 17 bytes, so a count of
  // 11 fails before any memory is taken.
  if (count > in.left() / smallest_column) ends_early();
  std::vector<Column> columns;
  columns.reserve(count);
  for (uint64_t i = 0; i < count; i++) read_next_column(in, std::nullopt, columns);
  return from_columns(std::move(columns));
}

void DataBlock::generic_read(ByteSource& in) {
  uint64_t count;
  if (!in.read(&count, 8)) return;
  if (count != columns.size())
    fault("a block of " + std::to_string(count) + " columns where " + std::to_string(columns.size()) + " are expected");
  std::vector<Column> next;
  next.reserve(count);
  for (const Column& column : columns) read_next_column(in, column.atttype, next);
  // Moved in only when all columns are read. If the third one fails, the block still has its old
  // rows in every column, not a mixture of lengths.
  columns = std::move(next);
}

}  // namespace engine
