#pragma once
// For operators whose rows cost more than a look at whether anybody wants them: a row that is null, or that the mask
// leaves out, is skipped.

#include "column/mutable_column.hpp"
#include "error.hpp"
#include "typ/decimal.hpp"

namespace engine {

/// A BOOL column of `truth(i)`, false in rows that are left out.
template <class Truth>
Column make_truths(size_t rows, const Bitmap& validity, const Bitmap& mask, Truth truth) {
  Bitmap bits = make_bitmap(rows, [&](size_t word) {
    uint64_t wanted = word_or_ones(validity, word) & word_or_ones(mask, word), bits = 0;
    if (rows - word * 64 < 64) wanted &= ~(~uint64_t(0) << rows % 64);
    if (wanted == ~uint64_t(0)) {
      for (size_t i = 0; i < 64; i++) bits |= uint64_t(truth(word * 64 + i)) << i;
      return bits;
    }
    for (; wanted; wanted &= wanted - 1) {
      size_t i = std::countr_zero(wanted);
      bits |= uint64_t(truth(word * 64 + i)) << i;
    }
    return bits;
  });
  return Column::of_bits(std::move(bits), validity);
}

/// A DECIMAL column of `number(i, scope)`, zero in rows that are left out.
template <class Number>
Column make_decimals(size_t rows, const Bitmap& validity, const Bitmap& mask, Number number) {
  Scope scope;
  Buffer offsets((rows + 1) * 4), data;
  data.reserve(rows * 8);
  auto* end = offsets.as<int32_t>();
  *end = 0;
  for (size_t i = 0; i < rows; i++) {
    if (set_or_absent(validity, i)) {
      std::string_view bytes = set_or_absent(mask, i) ? number(i, scope).bytes() : Decimal().bytes();
      data.append(bytes.data(), bytes.size());
      scope.reset();
    }
    *++end = int32_t(data.size());
  }
  check_column_bytes(data.size());
  return Column::of_bytes(ColumnType::DECIMAL, std::move(offsets), std::move(data), validity);
}

}  // namespace engine
