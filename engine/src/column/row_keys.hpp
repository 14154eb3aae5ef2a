#pragma once
// The keys by which rows are grouped and joined: one column, in which two rows have equal bytes exactly if they are
// equal in all key columns.
//
//   Column keys = encode_keys(columns, collations, NullInKey::IsNoKey);
//   visit_keys(keys, [&](auto rows) { ... murmur_hash(rows[i], seed) ... rows[i] == stored ... });

#include "column/column.hpp"

namespace engine {

/// One for each key column. Null means that its bytes are compared.
using Collations = std::vector<const collation::CHARSET_INFO*>;

/// A name that the library doesn't know counts as none: the host has collations of its own.
Collations lookup_collations(std::span<const std::optional<std::string>> names);

/// What a null in one of several key columns does. That of a single column is a null key either way.
enum class NullInKey {
  IsAValue,  // for grouping: it differs from all values and equals other nulls
  IsNoKey,   // for joining: the row's key is null
};

/// The key of a single column is the value's bytes, for collated text its equality key; if nothing is to be changed,
/// the column itself is returned. With several columns each value has its length before it, in 64 bits, and a null has
/// all ones there. Columns beyond the list of collations have none.
Column encode_keys(std::span<const Column> columns, const Collations& collations, NullInKey nulls);

/// Keys of one width. The compiler knows it, so that hashing or comparing one is a few instructions.
template <size_t Width>
struct FixedKeys {
  static constexpr size_t width = Width;
  const char* data;
  size_t rows;

  size_t size() const { return rows; }
  std::string_view operator[](size_t i) const { return {data + i * Width, Width}; }
};

/// Calls `f` with the bytes of encoded keys, as `FixedKeys` or `ByteRows`. Those of a null key mean nothing.
template <class F>
decltype(auto) visit_keys(const Column& keys, F&& f) {
  size_t width = width_of(keys.atttype);
  if (width == 0) return f(keys.typed_array<std::string_view>());
  auto* data = static_cast<const char*>(keys.elements(keys.atttype));
  if (width == 2) return f(FixedKeys<2>{data, keys.len()});
  if (width == 4) return f(FixedKeys<4>{data, keys.len()});
  if (width == 8) return f(FixedKeys<8>{data, keys.len()});
  return f(FixedKeys<16>{data, keys.len()});
}

}  // namespace engine
