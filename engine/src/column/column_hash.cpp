/*
 * Mixes a column into running hashes: each old entry goes into the new one, so calls for several
 * columns with the same `hashes` give one hash per whole row, and the order of columns matters.
 * Collated text is hashed by its equality key, numbers of 4 or 8 bytes without nulls in a tight
 * loop, the rest row by row.
 */
#include "clones.hpp"
#include "collation/ctype_lib.hpp"
#include "column/column.hpp"
#include "column/murmur_hash.hpp"
#include "error.hpp"

namespace engine {

/// The bytes of a row as they lie in memory.
template <class T>
static std::string_view bytes_of(const T& value) {
  // For numbers the result points at `value` itself, so it must be the element in the column's
  // memory, not a temporary copy.
  if constexpr (std::is_same_v<T, bool>)
    return {value ? "\1" : "\0", 1};
  else if constexpr (std::is_same_v<T, std::string_view>)
    return value;
  else
    return {reinterpret_cast<const char*>(&value), sizeof(T)};
}

/// Replaces each row's hash by that of its bytes; a null has none.
template <class Bytes>
static void chain_hashes(const Bitmap& validity, std::span<uint64_t> hashes, Bytes bytes) {
  // A null goes in as no bytes, just like an empty text, so equal hashes don't prove equal rows.
  if (validity)
    for (size_t i = 0; i < hashes.size(); i++)
      hashes[i] = validity[i] ? murmur_hash(bytes(i), hashes[i]) : murmur_hash({}, hashes[i]);
  else
    for (size_t i = 0; i < hashes.size(); i++) hashes[i] = murmur_hash(bytes(i), hashes[i]);
}

/// The same for numbers without nulls. With 512-bit vectors, eight are multiplied at once.
template <class Word>
ALSO_FOR("arch=x86-64-v4")
static void chain_word_hashes(const char* __restrict words, std::span<uint64_t> hashes) {
  for (size_t i = 0; i < hashes.size(); i++)
    hashes[i] = murmur_hash({words + i * sizeof(Word), sizeof(Word)}, hashes[i]);
}

void Column::into_hashes(const collation::CHARSET_INFO* collation, std::span<uint64_t> hashes) const {
  bool fixed_width = kind_of(atttype) != Kind::Bit && kind_of(atttype) != Kind::Bytes;
  if (fixed_width && hashes.size() != len()) fault("assertion failed: array.len() == hashes.len()");
  // The loops run over `hashes` and index the rows with it. With 5 rows and 8 entries of text or
  // bools, the last 3 entries stay as they were.
  hashes = hashes.first(std::min(len(), hashes.size()));
  if (collation && atttype == ColumnType::BINARY) {
    std::string key;
    chain_hashes(validity(), hashes, [&, rows = typed_array<std::string_view>()](size_t i) {
      key.clear();
      collation::append_equality_key(collation, rows[i], key);
      return std::string_view(key);
    });
    return;
  }
  // Only the width counts here, as the bytes are hashed: floats take the same path as integers of
  // their size.
  if (size_t width = width_of(atttype); !validity() && (width == 4 || width == 8)) {
    auto* words = static_cast<const char*>(elements(atttype));
    return width == 4 ? chain_word_hashes<uint32_t>(words, hashes) : chain_word_hashes<uint64_t>(words, hashes);
  }
  visit(kind_of(atttype), [&]<class T>() {
    chain_hashes(validity(), hashes,
                 [rows = typed_array<T>()](size_t i) -> std::string_view { return bytes_of<T>(rows[i]); });
  });
}

}  // namespace engine
