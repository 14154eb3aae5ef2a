#pragma once
// The order of the values of an index column.

#include "column/value.hpp"
#include "wire/wire.hpp"

namespace engine {

struct ScanKeyComparator {
  virtual ~ScanKeyComparator() = default;

  /// Negative, zero or positive as `a` sorts before, equal to or after `b`. A value of a foreign type is an `Error`.
  virtual int cmp(const Value& a, const Value& b) const = 0;

  static constexpr std::string_view wire_interface = "ScanKeyComparator";
  static void wire_register(wire::Registry<ScanKeyComparator>& types);
  virtual wire::View wire_view() const = 0;
};

struct IntegerComparator final : wire::Tagged<IntegerComparator, ScanKeyComparator> {
  WIRE(IntegerComparator)
  int cmp(const Value& a, const Value& b) const override;
};

/// Gives 1 for a NaN on either side, so it can't sort a list that holds one.
struct FloatComparator final : wire::Tagged<FloatComparator, ScanKeyComparator> {
  WIRE(FloatComparator)
  int cmp(const Value& a, const Value& b) const override;
};

struct TextComparator final : wire::Tagged<TextComparator, ScanKeyComparator> {
  std::string collation;
  WIRE(TextComparator, collation)

  explicit TextComparator(std::string collation = "") : collation(std::move(collation)) {}
  int cmp(const Value& a, const Value& b) const override;
};

struct DecimalComparator final : wire::Tagged<DecimalComparator, ScanKeyComparator> {
  WIRE(DecimalComparator)
  int cmp(const Value& a, const Value& b) const override;
};

/// Two dates, times or timestamps of one type, or a date and a timestamp without a zone.
struct TemporalComparator final : wire::Tagged<TemporalComparator, ScanKeyComparator> {
  WIRE(TemporalComparator)
  int cmp(const Value& a, const Value& b) const override;
};

}  // namespace engine
