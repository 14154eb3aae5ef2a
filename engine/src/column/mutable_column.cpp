#include "column/mutable_column.hpp"

#include <atomic>

namespace engine {

MutableColumn::MutableColumn(ColumnType type, size_t capacity) : type_(type) {
  if (kind_of(type) == Kind::Bytes) std::memset(values_.extend(4), 0, 4);
  reserve(capacity);
}

MutableColumn::MutableColumn(Column column) : MutableColumn(column.atttype) {
  if (column.array_.use_count() > 1 || column.array_->start > 0) {
    extend_column(column);
    return;
  }
  std::atomic_thread_fence(std::memory_order_acquire);
  auto& array = const_cast<Array&>(*column.array_);
  len_ = array.len;
  has_validity_ = bool(array.validity);
  validity_ = BitmapBuilder(std::move(array.validity));
  if (kind_of(type_) == Kind::Bit) {
    bits_ = BitmapBuilder(std::move(array.bits));
    return;
  }
  values_ = take_or_copy(std::move(array.values));
  visit(kind_of(type_), [&]<class T>() {
    if constexpr (std::is_same_v<T, std::string_view>) {
      values_.resize((len_ + 1) * 4);
      data_ = take_or_copy(std::move(array.data));
      data_.resize(values_.as<int32_t>()[len_]);  // bytes behind the last row would shift the next one
    } else {
      values_.resize(len_ * sizeof(T));
    }
  });
}

void MutableColumn::wrong_kind() const {
  fault("rows of another kind for a column of type " + std::string(name_of(type_)));
}

void MutableColumn::check_kind(const Column& source) const {
  if (kind_of(source.atttype) != kind_of(type_)) wrong_kind();
}

void MutableColumn::reserve(size_t more) {
  if (has_validity_) validity_.reserve(len_ + more);
  visit(kind_of(type_), [&]<class T>() {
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
    validity_.append_equal(len_, true);
  }
  return validity_;
}

void MutableColumn::push_null() {
  validity().push(false);
  visit(kind_of(type_), [&]<class T>() { push_element(T{}); });
}

void MutableColumn::extend_column_range(const Column& column, size_t start, size_t count) {
  check_kind(column);
  if (start >= column.len()) return;
  count = std::min(count, column.len() - start);
  reserve(count);
  if (column.null_count() > 0)
    validity().append(column.validity(), start, count);
  else if (has_validity_)
    validity_.append_equal(count, true);
  visit(kind_of(type_), [&]<class T>() {
    auto rows = column.typed_array<T>();
    if constexpr (std::is_same_v<T, bool>) {
      bits_.append(rows, start, count);
    } else if constexpr (std::is_same_v<T, std::string_view>) {
      const int32_t* from = rows.offsets + start;
      size_t bytes = from[count] - from[0];
      if (data_.size() + bytes > INT32_MAX) fault("offset overflow: a column holds at most 2147483647 bytes");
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

/// The one loop that moves rows: appends row `row(k)` of the sources for each k below `count`.
template <class Row>
void MutableColumn::gather(std::span<const Column* const> sources, size_t count, Row row) {
  bool nulls = false;
  for (const Column* source : sources) {
    check_kind(*source);
    nulls |= source->null_count() > 0;
  }
  reserve(count);
  if (nulls) {
    validity().reserve(len_ + count);
  } else if (has_validity_) {
    validity_.append_equal(count, true);
  }
  visit(kind_of(type_), [&]<class T>() {
    using Rows = decltype(sources[0]->typed_array<T>());
    Rows single[1] = {};
    std::vector<Rows> several;
    const Rows* rows = single;
    if (sources.size() == 1) {
      single[0] = sources[0]->typed_array<T>();
    } else {
      for (const Column* source : sources) several.push_back(source->typed_array<T>());
      rows = several.data();
    }
    auto copy = [&](auto with_nulls) {
      size_t start = len_;
      T* out = nullptr;
      if constexpr (!std::is_same_v<T, bool> && !std::is_same_v<T, std::string_view>)
        out = reinterpret_cast<T*>(values_.extend(count * sizeof(T)));
      for (size_t k = 0; k < count; k++) {
        auto [source, i] = row(k);
        const Rows& from = rows[source];
        if (i >= from.size()) [[unlikely]] {
          len_ = start;
          fault("row " + std::to_string(i) + " of a column with " + std::to_string(from.size()) + " rows");
        }
        bool valid = true;
        if constexpr (with_nulls) {
          valid = set_or_absent(sources[source]->validity(), i);
          validity_.push(valid);
        }
        if constexpr (std::is_same_v<T, bool> || std::is_same_v<T, std::string_view>)
          push_element(valid ? T(from[i]) : T{});
        else
          out[k] = valid ? from[i] : T{};
      }
      len_ = start + count;
    };
    if (nulls)
      copy(std::true_type());
    else
      copy(std::false_type());
  });
}

void MutableColumn::extend_indexed_column(const Column& column, std::span<const uint64_t> rows) {
  const Column* source = &column;
  gather({&source, 1}, rows.size(), [=](size_t k) { return std::pair<size_t, size_t>(0, rows[k]); });
}

void MutableColumn::extend_pairs(std::span<const IndexPair> pairs, std::span<const Column* const> sources) {
  uint32_t largest = 0;
  for (const IndexPair& pair : pairs) largest = std::max(largest, pair.source);
  if (!pairs.empty() && largest >= sources.size())
    fault("Column merge indexes(" + std::to_string(largest) + ") out of bound");
  gather(sources, pairs.size(), [=](size_t k) { return std::pair<size_t, size_t>(pairs[k].source, pairs[k].row); });
}

void MutableColumn::merge_column(const Column& left, size_t left_start, const Column& right, size_t right_start,
                                 std::span<const uint8_t> choices) {
  std::vector<IndexPair> pairs(choices.size());
  uint32_t next[] = {uint32_t(left_start), uint32_t(right_start)};
  for (size_t i = 0; i < choices.size(); i++) {
    uint32_t side = choices[i] == 0;
    pairs[i] = {side, next[side]++};
  }
  const Column* sources[] = {&left, &right};
  extend_pairs(pairs, sources);
}

Column MutableColumn::task_as_column() {
  Array array;
  array.len = len_;
  if (has_validity_ && validity_.unset() > 0) array.validity = validity_.finish();
  if (kind_of(type_) == Kind::Bit) {
    array.bits = bits_.finish();
  } else {
    array.values = share(std::move(values_));
    if (kind_of(type_) == Kind::Bytes) array.data = share(std::move(data_));
  }
  *this = MutableColumn(type_);
  return Column(type_, std::move(array));
}

void fill_builder_with_value(MutableColumn& builder, const std::optional<Value>& value, size_t count) {
  builder.reserve(count);
  if (count == 0) return;
  if (!value) {
    while (count-- > 0) builder.push_null();
    return;
  }
  visit(kind_of(builder.type()), [&]<class T>() {
    T payload = unwrap<T>(*value, builder.type());
    for (size_t i = 0; i < count; i++) builder.push(payload);
  });
}

void extend_builder_from_values(MutableColumn& builder, std::span<const std::optional<Value>> values) {
  builder.reserve(values.size());
  for (const auto& value : values) fill_builder_with_value(builder, value);
}

}  // namespace engine
