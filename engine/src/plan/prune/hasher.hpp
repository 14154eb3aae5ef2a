#pragma once
// The hash by which the host spreads rows over the partitions of a table.

#include "column/value.hpp"
#include "wire/wire.hpp"

namespace engine {

struct PartitionKeyHasher {
  virtual ~PartitionKeyHasher() = default;

  virtual uint64_t hash(const Value& value) const = 0;

  static constexpr std::string_view wire_interface = "PartitionKeyHasher";
  static void wire_register(wire::Registry<PartitionKeyHasher>& types);
  virtual wire::View wire_view() const = 0;
};

/// Equal integers have equal hashes, whatever their widths.
struct IntegerPartitionKeyHasher final : wire::Tagged<IntegerPartitionKeyHasher, PartitionKeyHasher> {
  WIRE(IntegerPartitionKeyHasher)
  uint64_t hash(const Value& value) const override;
};

}  // namespace engine
