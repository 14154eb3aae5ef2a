/*
 * Orders two partition key values as integers, floats or collated texts, and registers these
 * orders for the wire. The two numeric ones share compare_numbers and differ only in the
 * conversion they pass to it.
 */
#include "plan/prune/comparator.hpp"

#include "error.hpp"
#include "plan/key_order.hpp"

namespace engine {

template <class T>
static std::weak_ordering compare_numbers(const Value& a, const Value& b, std::optional<T> (*as_number)(const Value&)) {
  std::optional<T> x = as_number(a), y = as_number(b);
  if (!x || !y) fault("partition keys of foreign types: " + debug_text(a) + " and " + debug_text(b));
  // For 3 and 5 this is false <=> true, hence less; with NaN both sides are false, hence
  // equivalent.
  return (*x > *y) <=> (*x < *y);
}

std::weak_ordering IntegerPartitionKeyComparator::cmp(const Value& a, const Value& b) const {
  return compare_numbers(a, b, as_integer);
}

std::weak_ordering FloatPartitionKeyComparator::cmp(const Value& a, const Value& b) const {
  return compare_numbers(a, b, as_float);
}

std::weak_ordering TextPartitionkeyComparator::cmp(const Value& a, const Value& b) const {
  return compare_texts(collation, a, b, debug_text);
}

void PartitionKeyComparator::wire_register(wire::Registry<PartitionKeyComparator>& types) {
  types.add<IntegerPartitionKeyComparator>();
  types.add<FloatPartitionKeyComparator>();
  types.add<TextPartitionkeyComparator>();
}

}  // namespace engine
