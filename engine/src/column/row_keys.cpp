/*
 * Turns the columns that rows are grouped or joined by into one column of comparable bytes. Each
 * column is first encoded alone: booleans and collated BINARY values are rewritten as new bytes,
 * and other columns go through unchanged. A single encoded column is already the result. Several
 * are packed into one BINARY column, in two passes over the parts: the first finds the size of
 * each row's key, the second fills in the bytes.
 */
#include "column/row_keys.hpp"

#include <utility>

#include "collation/ctype_lib.hpp"
#include "error.hpp"

namespace engine {

Collations lookup_collations(std::span<const std::optional<std::string>> names) {
  Collations collations;
  for (const auto& name : names) collations.push_back(name ? collation::get_collation_by_name(*name) : nullptr);
  return collations;
}

// Offsets are int32_t, so a sum reckoned in size_t has to pass here before it is narrowed;
// otherwise it could turn into a negative offset.
static int32_t checked_offset(size_t bytes) {
  if (bytes > INT32_MAX) throw Error::internal("the keys of one block take more than 2147483647 bytes");
  return int32_t(bytes);
}

/// A BINARY column of what `append(i, bytes)` adds for each row of `column` that isn't null.
template <class Append>
static Column rewritten(const Column& column, Append append) {
  Buffer offsets((column.len() + 1) * sizeof(int32_t)), data;
  std::string bytes;  // of the latest rows: a large string would stay with its thread
  constexpr size_t moved_at_once = 16 << 10;
  auto move = [&] {
    data.append(bytes.data(), bytes.size());
    bytes.clear();
  };
  int32_t* end = offsets.as<int32_t>();
  *end = 0;
  for (size_t i = 0; i < column.len(); i++) {
    // A null row appends nothing, so its two offsets are equal, and only the validity bitmap tells
    // it from an empty value.
    if (set_or_absent(column.validity(), i)) append(i, bytes);
    *++end = checked_offset(data.size() + bytes.size());
    if (bytes.size() >= moved_at_once) move();
  }
  move();
  return Column::of_bytes(ColumnType::BINARY, std::move(offsets), std::move(data), column.validity());
}

static Column encode_values(const Column& column, const collation::CHARSET_INFO* collation) {
  if (column.atttype == ColumnType::BOOL)
    return rewritten(column, [bits = column.typed_array<bool>()](size_t i, std::string& out) { out += char(bits[i]); });
  if (column.atttype == ColumnType::BINARY && collation)
    return rewritten(column, [&, texts = column.typed_array<std::string_view>()](size_t i, std::string& out) {
      collation::append_equality_key(collation, texts[i], out);
    });
  return column;
}

/// Puts the parts of each row's key behind each other, a column at a time.
static Column pack(std::span<const Column> parts, Bitmap validity) {
  // No value can be this long, as a whole block of keys ends at INT32_MAX bytes. So a null differs
  // from each value, even from an empty one, whose length is 0.
  constexpr uint64_t null_length = ~uint64_t(0);
  size_t rows = parts[0].len();
  std::vector<size_t> place(rows,
                            parts.size() * sizeof(uint64_t));  // first the sizes of the keys, then where they go on
  for (const Column& part : parts)
    visit_keys(part, [&](auto values) {
      for (size_t i = 0; i < rows; i++) place[i] += set_or_absent(part.validity(), i) ? values[i].size() : 0;
    });

  Buffer offsets((rows + 1) * sizeof(int32_t));
  int32_t* end = offsets.as<int32_t>();
  *end = 0;
  // Swaps each row's size for its start. With an INT4 and a text of 3 bytes a key takes 2 * 8 + 4
  // + 3 = 23 bytes, so two such rows give the ends 0, 23, 46 and the places 0, 23.
  for (size_t i = 0; i < rows; i++) end[i + 1] = checked_offset(end[i] + std::exchange(place[i], end[i]));

  Buffer data(end[rows]);
  for (const Column& part : parts)
    visit_keys(part, [&, out = data.as<char>(), valid = part.validity()](auto values) {
      // Each place moves on past what was written, so the next column goes on there. The lengths
      // keep ("ab", "c") and ("a", "bc") apart, which would otherwise have the same bytes.
      for (size_t i = 0; i < rows; i++) {
        uint64_t length = set_or_absent(valid, i) ? values[i].size() : null_length;
        std::memcpy(out + place[i], &length, sizeof length);
        place[i] += sizeof length;
        if (length != null_length) place[i] += values[i].copy(out + place[i], values[i].size());
      }
    });
  return Column::of_bytes(ColumnType::BINARY, std::move(offsets), std::move(data), std::move(validity));
}

Column encode_keys(std::span<const Column> columns, const Collations& collations, NullInKey nulls) {
  if (columns.empty()) fault("a key needs at least one column");
  std::vector<Column> parts;
  for (size_t i = 0; i < columns.size(); i++) {
    if (columns[i].len() != columns[0].len()) fault("key columns of different length");
    parts.push_back(encode_values(columns[i], i < collations.size() ? collations[i] : nullptr));
  }
  if (parts.size() == 1) return parts[0];

  Bitmap validity;
  // A null in one part is enough to make the whole key null. For grouping the bitmap stays absent,
  // which counts as all set.
  if (nulls == NullInKey::IsNoKey)
    for (const Column& part : parts) validity = both_set(validity, part.validity());
  return pack(parts, std::move(validity));
}

}  // namespace engine
