#include "column/foreign_decimals.hpp"

#include "column/mutable_column.hpp"
#include "column/short_bytes.hpp"
#include "typ/decimal.hpp"

namespace engine {

/// How many of the 16-bit words are too large for a digit.
static uint32_t large_words(const char* bytes, size_t size) {
  uint32_t count = 0;
  for (size_t i = 0; i < size / 2; i++) count += load_word<uint16_t>(bytes + 2 * i) > Decimal::largest_digit;
  return count;
}

/// A loop over each row's digits would end where the processor can't foresee it, and take three times as long. So the
/// digits of all rows are checked in one go: there must be no large words besides those among the signs and weights.
static bool all_normal(ByteRows rows, const Bitmap& validity, bool partial_states) {
  constexpr size_t sign_and_weight = 4;
  uint32_t allowed = 0;
  for (size_t i = 0; i < rows.size(); i++) {
    if (rows[i].empty() && (partial_states || !set_or_absent(validity, i))) continue;
    if (!Decimal::has_normal_shape(rows[i])) return false;
    allowed += large_words(rows[i].data(), sign_and_weight);
  }
  return large_words(rows.data + rows.offsets[0], rows.offsets[rows.size()] - rows.offsets[0]) == allowed;
}

Column checked_decimals(Column column, bool partial_states) {
  ByteRows rows = column.typed_array<std::string_view>();
  if (all_normal(rows, column.validity(), partial_states)) return column;

  MutableColumn normal(ColumnType::DECIMAL);
  Scope scope;
  for (size_t i = 0; i < rows.size(); i++, scope.reset()) {
    if (!set_or_absent(column.validity(), i))
      normal.push_null();
    else if (rows[i].empty() && partial_states)
      normal.push(rows[i]);
    else if (Decimal::well_formed(rows[i]))
      normal.push(Decimal::from_bytes(rows[i]).normalised(scope).bytes());
    else
      throw Error::internal("a remote executor has sent a malformed decimal");
  }
  return normal.task_as_column();
}

}  // namespace engine
