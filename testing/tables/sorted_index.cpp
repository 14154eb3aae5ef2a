#include "testing/tables/sorted_index.hpp"

#include <cmath>
#include <numeric>
#include <ranges>

#include "collation/ctype_lib.hpp"
#include "error.hpp"
#include "typ/decimal.hpp"

using namespace engine;
using Entries = SortedIndex::Entries;
using KeyColumn = SortedIndex::KeyColumn;

namespace {

// Values as the index orders them. All widths of a number become the same type.

struct Float {
  double value;
  bool operator<(const Float& other) const { return !std::isnan(value) && !(value >= other.value); }
};

struct Bytes {
  std::string_view bytes;
  const KeyColumn* column;
  bool operator<(const Bytes& other) const {
    if (column->values.atttype == ColumnType::DECIMAL)
      return Decimal::from_bytes(bytes) < Decimal::from_bytes(other.bytes);
    return column->collation ? collation::my_strnncoll(column->collation, bytes, other.bytes) < 0 : bytes < other.bytes;
  }
};

template <class T>
auto ordered(T value, ColumnType type, const KeyColumn& column) {
  if constexpr (std::is_same_v<T, std::string_view>)
    return Bytes{value, &column};
  else if constexpr (std::is_floating_point_v<T>)
    return Float{value};
  else if constexpr (std::is_same_v<T, Interval>)
    return (__int128(value.month) * 30 + value.day) * microseconds_per_day + value.microseconds();
  else if constexpr (std::is_same_v<T, int32_t>)
    return type == ColumnType::DATE ? date_to_timestamp(Date{value}).v : int64_t(value);
  else
    return int64_t(value);
}

/// A value of a key, as what the entries of its column are ordered as.
template <class Ordered>
Ordered ordered_key(const Value& key, const KeyColumn& column) {
  return std::visit(
      [&](auto payload) -> Ordered {
        if constexpr (std::is_same_v<decltype(ordered(payload, key.type, column)), Ordered>)
          return ordered(payload, key.type, column);
        else
          unexpected_value(key, column.values.atttype);
      },
      key.payload);
}

/// Keeps the order of rows with equal values.
template <class T>
void sort_rows(std::span<uint64_t> rows, const KeyColumn& column) {
  const Column& values = column.values;
  auto typed = values.typed_array<T>();
  auto nulls = std::stable_partition(rows.begin(), rows.end(),
                                     [&](uint64_t row) { return set_or_absent(values.validity(), row); });
  std::vector<std::pair<decltype(ordered(T(), values.atttype, column)), uint64_t>> entries;
  entries.reserve(nulls - rows.begin());
  for (uint64_t row : std::span(rows.begin(), nulls))
    entries.emplace_back(ordered(T(typed[row]), values.atttype, column), row);
  auto by_value = [](const auto& a, const auto& b) { return a.first < b.first; };
  if (std::is_sorted(entries.begin(), entries.end(), by_value)) return;
  std::stable_sort(entries.begin(), entries.end(), by_value);
  std::ranges::copy(entries | std::views::values, rows.begin());
}

/// The first of the entries for which `holds` is false; it is true for all before.
template <class Holds>
size_t bisect(Entries entries, Holds holds) {
  while (entries.begin < entries.end) {
    size_t middle = entries.begin + (entries.end - entries.begin) / 2;
    if (holds(middle))
      entries.begin = middle + 1;
    else
      entries.end = middle;
  }
  return entries.begin;
}

/// The same where the answer is probably near the beginning.
template <class Holds>
size_t gallop(Entries entries, Holds holds) {
  size_t step = 1;
  for (; entries.begin + step <= entries.end && holds(entries.begin + step - 1); step *= 2) entries.begin += step;
  return bisect({entries.begin, std::min(entries.begin + step - 1, entries.end)}, holds);
}

/// The entries whose value in the column is the key. Those given must be in the order of that column.
template <class T>
Entries equal_entries(const KeyColumn& column, const std::optional<Value>& key, Entries within, const uint64_t* rows) {
  const Column& values = column.values;
  size_t nulls = within.end;
  if (values.null_count() > 0 && within.begin < within.end && !values.validity()[within.end - 1])
    nulls = bisect(within, [&](size_t i) { return values.validity()[i]; });
  if (!key) return {nulls, within.end};

  auto entry = [&, typed = values.typed_array<T>(), type = values.atttype](size_t i) {
    return ordered(T(typed[i]), type, column);
  };
  auto wanted = ordered_key<decltype(entry(0))>(*key, column);
  auto before = [&](size_t i) {
    __builtin_prefetch(rows + i);  // the last probes are beside the entry whose row is wanted next
    return entry(i) < wanted;
  };
  // The upper bound of a lookup is looked for from its lower bound on, and that is where it is.
  size_t begin = within.begin < nulls && before(within.begin) ? bisect({within.begin, nulls}, before) : within.begin;
  return {begin, gallop({begin, nulls}, [&](size_t i) { return !(wanted < entry(i)); })};
}

}  // namespace

SortedIndex::SortedIndex(std::vector<KeyColumn> columns)
    : rows_(columns.at(0).values.len() * sizeof(uint64_t)), columns_(std::move(columns)) {
  std::span rows(rows_.as<uint64_t>(), all().end);
  std::iota(rows.begin(), rows.end(), 0);
  for (const KeyColumn& column : columns_ | std::views::reverse)
    visit(kind_of(column.values.atttype), [&]<class T>() { sort_rows<T>(rows, column); });
  in_table_order_ = std::ranges::is_sorted(rows);
  if (in_table_order_) return;
  for (KeyColumn& column : columns_) column.values = column.values.permute(rows);
}

Entries SortedIndex::find(std::span<const std::optional<Value>> key, Entries within) const {
  if (key.size() > columns_.size()) fault("a key of more values than the index has columns");
  for (size_t i = 0; i < key.size(); i++)
    within = visit(kind_of(columns_[i].values.atttype),
                   [&]<class T>() { return equal_entries<T>(columns_[i], key[i], within, rows_.as<uint64_t>()); });
  return within;
}
