/*
 * Builds columns in buffers that grow: bits for BOOL, plain values for fixed width, and for texts
 * and decimals a list of 32-bit offsets beside the bytes. Rows enter by copying a range, by
 * repeating a value, or through gather, the loop behind picking, filtering and merging;
 * task_as_column then freezes them and empties the builder. Validity is absent until it is needed.
 * Its bitmap starts with len_ valid rows, so it has to be started before len_ grows.
 */
#include "column/mutable_column.hpp"

#include "clones.hpp"
#include "column/short_bytes.hpp"

namespace engine {

MutableColumn::MutableColumn(ColumnType type, size_t capacity) : type_(type), kind_(kind_of(type)) {
  // There is one offset more than rows: row i spans offset i to offset i + 1, and this leading 0
  // is where the first row starts.
  if (kind_ == Kind::Bytes) std::memset(values_.extend(4), 0, 4);
  reserve(capacity);
}

// Takes over the column's memory if nobody else holds it and its rows begin at 0; otherwise the
// rows are copied.
MutableColumn::MutableColumn(Column column) : MutableColumn(column.atttype) {
  auto& array = const_cast<Array&>(*column.array_);
  if (!unshared(column.array_) || !unshared(array.values) || !unshared(array.data) || array.start > 0) {
    extend_column(column);
    return;
  }
  len_ = array.len;
  has_validity_ = bool(array.validity);
  validity_ = BitmapBuilder(std::move(array.validity));
  bits_ = BitmapBuilder(std::move(array.bits));
  values_ = take_back(std::move(array.values));
  data_ = take_back(std::move(array.data));
  // What lies behind the last row goes: the next one starts there.
  visit(kind_, [&]<class T>() {
    if constexpr (std::is_same_v<T, std::string_view>) {
      // 3 rows keep 4 offsets, 16 bytes, and the last offset says how many bytes of text belong to
      // them.
      values_.resize((len_ + 1) * 4);
      data_.resize(values_.as<int32_t>()[len_]);
    } else if constexpr (!std::is_same_v<T, bool>) {
      values_.resize(len_ * sizeof(T));
    }
  });
}

void MutableColumn::wrong_kind() const {
  fault("rows of another kind for a column of type " + std::string(name_of(type_)));
}

// Makes room for `more` rows behind the present ones. Bytes of text aren't covered, as a row count
// doesn't tell them.
void MutableColumn::reserve(size_t more) {
  if (has_validity_) validity_.reserve(len_ + more);
  visit(kind_, [&]<class T>() {
    if constexpr (std::is_same_v<T, bool>)
      bits_.reserve(len_ + more);
    else if constexpr (std::is_same_v<T, std::string_view>)
      values_.reserve((len_ + more + 1) * 4);
    else
      values_.reserve((len_ + more) * sizeof(T));
  });
}

BitmapBuilder& MutableColumn::validity() {
  if (!has_validity_) {
    has_validity_ = true;
    // The rows so far had no bitmap because all are valid, so len_ must not yet include the rows
    // being added.
    validity_.append_equal(len_, true);
  }
  return validity_;
}

// Rows past the end are left out: from 10 rows, start 8 and count 5 append 2.
void MutableColumn::extend_column_range(const Column& column, size_t start, size_t count) {
  column.check_kind(kind_);
  if (start >= column.len()) return;
  count = std::min(count, column.len() - start);
  reserve(count);
  if (column.null_count() > 0)
    validity().append(column.validity(), start, count);
  else if (has_validity_)
    validity_.append_equal(count, true);
  visit(kind_, [&]<class T>() {
    auto rows = column.typed_array<T>();
    if constexpr (std::is_same_v<T, bool>) {
      bits_.append(rows, start, count);
    } else if constexpr (std::is_same_v<T, std::string_view>) {
      const int32_t* from = rows.offsets + start;
      size_t bytes = from[count] - from[0];
      check_column_bytes(data_.size() + bytes);
      // Taken before data_ grows. With 5 bytes in data_ and offsets 10, 13, 17 the shift is -5,
      // and the new ends are 8 and 12.
      int32_t shift = int32_t(data_.size()) - from[0];
      data_.append(rows.data + from[0], bytes);
      auto* to = reinterpret_cast<int32_t*>(values_.extend(count * 4));
      for (size_t i = 0; i < count; i++) to[i] = from[i + 1] + shift;
    } else {
      values_.append(rows.data() + start, count * sizeof(T));
    }
  });
  len_ += count;
}

// Offsets are int32_t, and the last one equals the size of the text, so a larger size would not
// fit. Callers ask before they write the bytes.
void check_column_bytes(size_t bytes) {
  if (bytes > INT32_MAX)
    throw Error::internal("offset overflow: the texts or decimals in one column of a block exceed 2147483647 bytes");
}

template <class T>
void MutableColumn::repeat_element(const T& value, size_t count) {
  if constexpr (std::is_same_v<T, bool>) {
    bits_.append_equal(count, value);
  } else if constexpr (std::is_same_v<T, std::string_view>) {
    size_t end = data_.size(), bytes = count * value.size();
    check_column_bytes(end + bytes);
    auto* ends = reinterpret_cast<int32_t*>(values_.extend(count * 4));
    char* to = reinterpret_cast<char*>(data_.extend(bytes));
    // The text "ab" three times behind 10 bytes gives the ends 12, 14 and 16.
    for (size_t i = 0; i < count; i++, to += value.size()) {
      copy_text(to, value);
      ends[i] = int32_t(end += value.size());
    }
  } else {
    std::fill_n(reinterpret_cast<T*>(values_.extend(count * sizeof(T))), count, value);
  }
  len_ += count;
}

void MutableColumn::push_nulls(size_t count) {
  // Before the values: repeat_element raises len_, and a bitmap started after that would count the
  // nulls as valid rows.
  validity().append_equal(count, false);
  // A null still takes a place among the values, so that row numbers mean the same in values and
  // validity.
  visit(kind_, [&]<class T>() { repeat_element(T(), count); });
}

[[noreturn]] static void no_row(size_t i, size_t rows) {
  fault("row " + std::to_string(i) + " of a column with " + std::to_string(rows) + " rows");
}

/// A column that is read from.
template <class T>
struct MutableColumn::Source {
  decltype(std::declval<const Column&>().typed_array<T>()) rows;
  // Points into the column, which has to outlive this.
  const Bitmap* validity;

  explicit Source(const Column& column) : rows(column.typed_array<T>()), validity(&column.validity()) {}
  bool valid(size_t i) const { return set_or_absent(*validity, i); }
  /// The bytes of text in a range of rows.
  size_t bytes([[maybe_unused]] size_t start, [[maybe_unused]] size_t count) const {
    // Without rows no offset is read, since `start` may then lie past the end.
    if constexpr (std::is_same_v<T, std::string_view>)
      if (count > 0) return rows.offsets[start + count] - rows.offsets[start];
    return 0;
  }
  void check(size_t i) const {
    if (i >= rows.size()) [[unlikely]]
      no_row(i, rows.size());
  }
};

/// The one loop that moves rows. `each(f)` calls `f(source, i)` for each of `count` rows to append. Who knows
/// how many bytes of text these have at most spares a pass over them.
template <class T, class Each>
void MutableColumn::gather(size_t count, bool nulls, Each each, std::optional<size_t> most_bytes) {
  // Packs 64 rows into a word, the first row in the lowest bit, instead of appending bit by bit.
  // 70 rows make one full word and a rest of 6 bits.
  auto append_bits = [&](BitmapBuilder& bits, auto bit) {
    uint64_t word = 0;
    size_t size = 0;
    each([&](const Source<T>& from, size_t i) {
      word |= uint64_t(bit(from, i)) << size;
      if (++size < 64) return;
      bits.append_word(word, 64);
      word = size = 0;
    });
    bits.append_word(word, size);
  };
  reserve(count);
  if constexpr (std::is_same_v<T, bool>) {
    append_bits(bits_, [](const Source<T>& from, size_t i) { return from.rows[i]; });
  } else if constexpr (std::is_same_v<T, std::string_view>) {
    auto text = [](const Source<T>& from, size_t i) { return from.valid(i) ? from.rows[i] : std::string_view(); };
    // Without a bound, a first pass adds up the lengths. So `each` may run more than once and has
    // to give the same rows in the same order each time.
    if (!most_bytes) {
      size_t bytes = 0;
      each([&](const Source<T>& from, size_t i) { bytes += text(from, i).size(); });
      most_bytes = bytes;
    }
    size_t end = data_.size();
    check_column_bytes(end + *most_bytes);
    // Reserved in one go, so that the pointer taken below stays good for the whole loop.
    data_.reserve(end + *most_bytes);
    auto* ends = reinterpret_cast<int32_t*>(values_.extend(count * 4));
    each([&, data = data_.as<char>()](const Source<T>& from, size_t i) {
      std::string_view bytes = text(from, i);
      copy_text(data + end, bytes);
      *ends++ = int32_t(end += bytes.size());
    });
    // Only now is the size known: the bound may have been too high, as with nulls that hold bytes.
    data_.resize(end);
  } else {
    T* to = reinterpret_cast<T*>(values_.extend(count * sizeof(T)));
    each([&](const Source<T>& from, size_t i) { *to++ = from.rows[i]; });
  }
  if (nulls)
    append_bits(validity(), [](const Source<T>& from, size_t i) { return from.valid(i); });
  else if (has_validity_)
    validity_.append_equal(count, true);
  len_ += count;
}

/// `each(f)` calls `f(i)` with the number of each row to append.
template <class Each>
void MutableColumn::gather_from(const Column& column, size_t count, Each each) {
  visit(kind_, [&]<class T>() {
    gather<T>(count, column.null_count() > 0, [source = Source<T>(column), each](auto f) {
      each([&](size_t i) {
        source.check(i);
        f(source, i);
      });
    });
  });
}

void MutableColumn::extend_indexed_column(const Column& column, std::span<const uint64_t> rows) {
  gather_from(column, rows.size(), [rows](auto f) {
#pragma GCC unroll 4
    for (size_t i : rows) f(i);
  });
}

void MutableColumn::extend_filtered_column(const Column& column, const Bitmap& keep) {
  if (keep.size() != column.len())
    fault("a filter of " + std::to_string(keep.size()) + " rows for a column of " + std::to_string(column.len()));
  // Texts and decimals that lie side by side are copied in one piece, which pays from runs of about this length on.
  constexpr size_t long_run = 8;
  // Of 800 rows, up to 99 may be dropped for this way; from 100 on, rows go one by one through
  // gather.
  if (kind_ == Kind::Bytes && keep.unset() < keep.size() / long_run) {
    reserve(keep.size() - keep.unset());
    // The text of all rows, kept or not, is an upper bound; extend_column_range itself reserves
    // room for rows only.
    data_.reserve(data_.size() + Source<std::string_view>(column).bytes(0, column.len()));
    return for_each_run(keep, [&](size_t start, size_t count) { extend_column_range(column, start, count); });
  }
  visit(kind_, [&]<class T>() {
    gather<T>(keep.size() - keep.unset(), column.null_count() > 0,
              [source = Source<T>(column), &keep](auto f) { for_each_set(keep, [&](size_t i) { f(source, i); }); });
  });
}

ALSO_FOR("avx2") static uint32_t largest_source(std::span<const IndexPair> pairs) {
  uint32_t largest = 0;
  for (const IndexPair& pair : pairs) largest = std::max(largest, pair.source);
  return largest;
}

void MutableColumn::extend_pairs(std::span<const IndexPair> pairs, std::span<const Column* const> sources) {
  // Without pairs the largest is 0 as well but names no source, so the sources may then be empty
  // too.
  if (uint32_t largest = largest_source(pairs); !pairs.empty() && largest >= sources.size())
    fault("Column merge indexes(" + std::to_string(largest) + ") out of bound");
  if (sources.size() == 1)
    return gather_from(*sources[0], pairs.size(), [pairs](auto f) {
#pragma GCC unroll 4
      for (const IndexPair& pair : pairs) f(pair.row);
    });

  bool nulls = std::any_of(sources.begin(), sources.end(), [](auto* source) { return source->null_count() > 0; });
  visit(kind_, [&]<class T>() {
    std::vector<Source<T>> columns;
    for (const Column* source : sources) columns.emplace_back(*source);
    gather<T>(pairs.size(), nulls, [pairs, columns = columns.data()](auto f) {
      for (const IndexPair& pair : pairs) {
        columns[pair.source].check(pair.row);
        f(columns[pair.source], pair.row);
      }
    });
  });
}

ALSO_FOR("avx2") static uint32_t count_zeros(std::span<const uint8_t> bytes) {
  uint32_t zeros = 0;  // narrow, so that many bytes are counted at a time
  for (uint8_t byte : bytes) zeros += byte == 0;
  return zeros;
}

// A choice other than 0 takes the next row of the left side, 0 the next of the right. With starts
// 5 and 2, the choices 1, 0, 0, 1 append left 5, right 2, right 3, left 6.
void MutableColumn::merge_column(const Column& left, size_t left_start, const Column& right, size_t right_start,
                                 std::span<const uint8_t> choices) {
  size_t from_right = count_zeros(choices), from_left = choices.size() - from_right;
  // Once for all rows. A side that nobody chooses may start anywhere.
  auto check = [](const Column& side, size_t start, size_t count) {
    // Compared by subtraction, since start + count could overflow.
    if (count > 0 && (start >= side.len() || count > side.len() - start)) no_row(start + count - 1, side.len());
  };
  check(left, left_start, from_left);
  check(right, right_start, from_right);
  visit(kind_, [&]<class T>() {
    const Source<T> sides[] = {Source<T>(right), Source<T>(left)};
    auto each = [=, &sides](auto f) {
      // The choices can't be foreseen, so they are computed with: the compiler would branch on a `?:`.
      size_t next_left = left_start, next_right = right_start;
#pragma GCC unroll 4
      for (uint8_t choice : choices) {
        size_t is_left = choice != 0;
        // -is_left is all ones or 0, so the xor gives next_left or leaves next_right: with 5 on
        // the left and 2 on the right, 2 ^ 5 is 7, and 2 ^ 7 is 5.
        f(sides[is_left], next_right ^ ((next_right ^ next_left) & -is_left));
        next_left += is_left;
        next_right += 1 - is_left;
      }
    };
    // The text of both ranges bounds the result, which spares gather the counting pass.
    gather<T>(choices.size(), left.null_count() + right.null_count() > 0, each,
              sides[0].bytes(right_start, from_right) + sides[1].bytes(left_start, from_left));
  });
}

// Moves the buffers into the column, with validity absent if no bitmap was started. The builder
// then starts over with the same type and, for text, a new first offset, ready for further rows.
Column MutableColumn::task_as_column() {
  Array array;
  array.len = len_;
  if (has_validity_) array.validity = validity_.finish();
  if (kind_ == Kind::Bit) {
    array.bits = bits_.finish();
  } else {
    array.values = share(std::move(values_));
    if (kind_ == Kind::Bytes) array.data = share(std::move(data_));
  }
  *this = MutableColumn(type_);
  return Column(type_, std::move(array));
}

void fill_builder_with_value(MutableColumn& builder, const std::optional<Value>& value, size_t count) {
  if (count == 0) return;
  if (!value) return builder.push_nulls(count);
  visit(builder.kind_, [&]<class T>() { builder.repeat_element(unwrap<T>(*value, builder.type_), count); });
  // A bitmap that exists isn't filled from len_ any more, so it can follow the values here.
  if (builder.has_validity_) builder.validity_.append_equal(count, true);
}

}  // namespace engine
