#pragma once
// The order of the values of a partition key's column.

#include <compare>

#include "column/value.hpp"
#include "wire/wire.hpp"

namespace engine {

struct PartitionKeyComparator {
  virtual ~PartitionKeyComparator() = default;

  virtual std::weak_ordering cmp(const Value& a, const Value& b) const = 0;

  static constexpr std::string_view wire_interface = "PartitionKeyComparator";
  static void wire_register(wire::Registry<PartitionKeyComparator>& types);
  virtual wire::View wire_view() const = 0;
};

struct IntegerPartitionKeyComparator final : wire::Tagged<IntegerPartitionKeyComparator, PartitionKeyComparator> {
  WIRE(IntegerPartitionKeyComparator)
  std::weak_ordering cmp(const Value& a, const Value& b) const override;
};

/// NaN equals everything. No row meets a comparison with it, so it doesn't matter which partition is read.
struct FloatPartitionKeyComparator final : wire::Tagged<FloatPartitionKeyComparator, PartitionKeyComparator> {
  WIRE(FloatPartitionKeyComparator)
  std::weak_ordering cmp(const Value& a, const Value& b) const override;
};

struct TextPartitionkeyComparator final : wire::Tagged<TextPartitionkeyComparator, PartitionKeyComparator> {
  std::string collation;
  WIRE(TextPartitionkeyComparator, collation)

  explicit TextPartitionkeyComparator(std::string collation = "") : collation(std::move(collation)) {}
  std::weak_ordering cmp(const Value& a, const Value& b) const override;
};

}  // namespace engine
