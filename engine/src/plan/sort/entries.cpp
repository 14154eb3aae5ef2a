#include "plan/sort/entries.hpp"

#include <cmath>

#include "collation/ctype_lib.hpp"
#include "typ/decimal.hpp"

namespace engine {

namespace {

/// More than the slots of all columns that a row of the host can have. A plan's text may say anything.
constexpr size_t max_entry_size = 64 << 10;

template <class Bits>
constexpr Bits top_bit = Bits(1) << (8 * sizeof(Bits) - 1);

// Values of fixed width as unsigned numbers in the same order.

uint8_t ordered_bits(bool value) { return value; }

template <std::signed_integral T>
auto ordered_bits(T value) {
  using Bits = std::make_unsigned_t<T>;
  return Bits(Bits(value) ^ top_bit<Bits>);
}

/// Both zeros are equal, and so are all NaNs, which lie above infinity.
template <std::floating_point T, class Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>>
Bits ordered_bits(T value) {
  constexpr Bits highest = ~Bits(0);
  if (!std::isfinite(value)) [[unlikely]]
    return std::isnan(value) ? highest : value > 0 ? highest - 1 : 0;
  Bits bits = std::bit_cast<Bits>(value + T(0));  // the sum turns -0 into 0
  return bits ^ (bits & top_bit<Bits> ? highest : top_bit<Bits>);
}

/// An interval counts by its whole length, with months of 30 days.
unsigned __int128 ordered_bits(const Interval& value) {
  constexpr int64_t days_per_month = 30, nanoseconds_per_day = microseconds_per_day * 1000;
  __int128 length = __int128(value.month * days_per_month + value.day) * nanoseconds_per_day + value.ns;
  return length ^ top_bit<unsigned __int128>;
}

template <class Bits>
void store_big_endian(uint8_t* to, Bits bits) {
  if constexpr (sizeof bits == 2) bits = __builtin_bswap16(bits);
  if constexpr (sizeof bits == 4) bits = __builtin_bswap32(bits);
  if constexpr (sizeof bits == 8) bits = __builtin_bswap64(bits);
  if constexpr (sizeof bits == 16) bits = __builtin_bswap128(bits);
  std::memcpy(to, &bits, sizeof bits);
}

/// The sign, the weight and as many digits as fit. Weight and digits of a negative number are negated, so that the
/// greater magnitude comes first, and it goes on with digits of 0, which lie above all its others.
void encode(const Decimal& number, std::span<uint8_t> key) {
  bool negative = number.sign() < 0;
  size_t at = 0;
  auto put = [&](int part) {
    store_big_endian(&key[at], ordered_bits(int16_t(negative ? -part : part)));
    at += 2;
  };
  key[at++] = uint8_t(number.sign() + 1);
  put(number.weight());
  for (int i = 0; i < number.digit_count() && at + 2 <= key.size(); i++) put(number.digit(i));
  for (; at < key.size(); at++) key[at] = negative && at % 2 == 1 ? top_bit<uint8_t> : 0;
}

/// The slots of one key in the entries of a block.
struct Slots {
  const SortItem& item;
  uint8_t* first;
  size_t entry_size;

  /// Writes the null bytes and calls `store(row, value bytes, valid)` for each row.
  template <class Store>
  void fill(const Column& column, Store store) const {
    // Copies, because bytes that are written could be any of these for all that the compiler knows.
    auto each_row = [=, slot = first, step = entry_size, nullfirst = item.nullfirst,
                     rows = column.len()](auto is_valid) mutable {
      for (size_t row = 0; row < rows; row++, slot += step) {
        bool valid = is_valid(row);
        slot[0] = valid == nullfirst;
        store(row, slot + 1, valid);
      }
    };
    if (const Bitmap& validity = column.validity())
      each_row([&](size_t row) { return validity[row]; });
    else
      each_row([](size_t) { return true; });
  }

  /// For values of any length: `encode(value, key)` writes into a key of zeros.
  template <class Encode>
  void fill_with_prefixes(const Column& column, Encode encode) const {
    // Some collations write their padding in pairs of bytes only, so they get one byte more than is kept.
    size_t size = item.prefix_size - 1;
    std::vector<uint8_t> key(size + size % 2);
    uint8_t inversion = item.descending() ? 0xff : 0;
    fill(column, [&, values = column.typed_array<std::string_view>()](size_t row, uint8_t* to, bool valid) {
      std::ranges::fill(key, 0);
      if (valid) encode(values[row], std::span(key));
      for (size_t i = 0; i < size; i++) to[i] = key[i] ^ inversion;
    });
  }
};

template <class T>
void radix_sorting_store_primitive(const Column& column, const Slots& slots) {
  using Bits = decltype(ordered_bits(T()));
  if (slots.item.prefix_size != 1 + sizeof(Bits)) fault("the slot of a sort key doesn't fit its type");
  Bits inversion = slots.item.descending() ? ~Bits(0) : 0;
  slots.fill(column, [inversion, values = column.typed_array<T>()](size_t row, uint8_t* to, bool valid) {
    store_big_endian(to, Bits((valid ? ordered_bits(values[row]) : 0) ^ inversion));
  });
}

void radix_sorting_store_numeric(const Column& column, const Slots& slots) {
  if (slots.item.prefix_size < 8) fault("assertion failed: item.prefix_size >= 8");
  slots.fill_with_prefixes(column, [size = slots.item.prefix_size - 1](std::string_view bytes, std::span<uint8_t> key) {
    encode(Decimal::from_bytes(bytes), key.first(size));
  });
}

void radix_sorting_store_binary(const Column& column, const Slots& slots) {
  slots.fill_with_prefixes(column, [collation = slots.item.find_collation()](std::string_view text, auto key) {
    if (collation)
      collation::my_strnxfrm(collation, key.data(), key.size(), UINT32_MAX, text, 0);
    else
      std::copy_n(text.begin(), std::min(text.size(), key.size()), key.begin());
  });
}

}  // namespace

SortEntries build_radix_sorting_data(const Sort& sort, const DataBlock& block) {
  if (sort.entry_size > max_entry_size) fault("the entries of a sort are too large");
  SortEntries entries(sort.entry_size, block.num_rows());
  if (block.num_rows() == 0) return entries;
  size_t offset = 0;
  for (const SortItem& item : sort.sort_columns) {
    const Column& column = block.column(item.col_idx);
    if (column.atttype != item.col_type)
      fault("a sort key of type " + std::string(name_of(item.col_type)) + " in a column of type " +
            std::string(name_of(column.atttype)));
    if (item.prefix_size == 0 || item.prefix_size > sort.entry_size - offset)
      fault("the slot of a sort key doesn't fit into the entry");
    Slots slots{item, entries[0] + offset, sort.entry_size};
    visit(kind_of(item.col_type), [&]<class T>() {
      if constexpr (!std::is_same_v<T, std::string_view>)
        radix_sorting_store_primitive<T>(column, slots);
      else if (item.col_type == ColumnType::DECIMAL)
        radix_sorting_store_numeric(column, slots);
      else
        radix_sorting_store_binary(column, slots);
    });
    offset += item.prefix_size;
  }
  return entries;
}

}  // namespace engine
