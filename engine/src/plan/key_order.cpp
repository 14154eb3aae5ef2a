/*
 * Orders two BINARY values as texts under a collation looked up by name; an unknown name or a
 * value of another type is an internal error.
 */
#include "plan/key_order.hpp"

#include "collation/ctype_lib.hpp"
#include "error.hpp"

namespace engine {

std::weak_ordering compare_texts(const std::string& collation, const Value& a, const Value& b,
                                 std::string (*show)(const Value&)) {
  const auto* found = collation::get_collation_by_name(collation);
  if (!found) throw Error::internal("Invalid collation " + collation);
  if (a.type != ColumnType::BINARY || b.type != ColumnType::BINARY)
    throw Error::internal("TextComparator arguments' type should be slice, but got type " + show(a) + " and " +
                          show(b));
  // Only the sign counts, and texts with different bytes can be equivalent, hence the weak
  // ordering.
  return collation::my_strnncoll(found, std::get<std::string_view>(a.payload),
                                 std::get<std::string_view>(b.payload)) <=> 0;
}

}  // namespace engine
