#pragma once
// What the comparators of index keys and of partition keys have in common.

#include <compare>

#include "column/value.hpp"
#include "wire/names.hpp"

namespace engine {

/// How a key is compared with a value: `key < value`, and so on.
enum class BTStrategy : uint8_t { BTLess, BTLessEqual, BTEqual, BTGreaterEqual, BTGreater };
WIRE_NAMES(BTStrategy, "BTLess", "BTLessEqual", "BTEqual", "BTGreaterEqual", "BTGreater")

/// The host numbers them from 1 to 5.
constexpr BTStrategy numbered_strategy(int number) { return BTStrategy(number - 1); }
constexpr bool admits_less(BTStrategy strategy) { return strategy < BTStrategy::BTEqual; }
constexpr bool admits_greater(BTStrategy strategy) { return strategy > BTStrategy::BTEqual; }
constexpr bool admits_equal(BTStrategy strategy) {
  return strategy != BTStrategy::BTLess && strategy != BTStrategy::BTGreater;
}

/// The order of two texts under a collation. Where one is no text, the error shows both as `show` does.
std::weak_ordering compare_texts(const std::string& collation, const Value& a, const Value& b,
                                 std::string (*show)(const Value&));

}  // namespace engine
