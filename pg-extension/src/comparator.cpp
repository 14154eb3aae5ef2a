/*
 * Chooses the comparator for keys of a host type, once for indexes and once for partition bounds.
 * Numbers and times are chosen by type alone, while texts also need a collation that the engine
 * has by name.
 */
#include "src/comparator.hpp"

#include "collation/ctype_lib.hpp"
#include "src/transform/transform.hpp"

namespace engine {

template <class Comparator>
static std::unique_ptr<Comparator> under_collation(Oid collation) {
  // An invalid collation has no name and ends in null, just like one that the engine doesn't have.
  std::optional<std::string> name = collation_name(collation);
  return name && collation::get_collation_by_name(*name) ? std::make_unique<Comparator>(*name) : nullptr;
}

std::unique_ptr<ScanKeyComparator> to_keycomparator(Oid type, Oid collation) {
  switch (type) {
    case INT2OID:
    case INT4OID:
    case INT8OID:
      return std::make_unique<IntegerComparator>();
    case FLOAT4OID:
    case FLOAT8OID:
      return std::make_unique<FloatComparator>();
    case NUMERICOID:
      return std::make_unique<DecimalComparator>();
    case DATEOID:
    case TIMEOID:
    case TIMESTAMPOID:
    case TIMESTAMPTZOID:
      return std::make_unique<TemporalComparator>();
    case TEXTOID:
    case BPCHAROID:
    case VARCHAROID:
      return under_collation<TextComparator>(collation);
    default:
      return nullptr;
  }
}

// Takes fewer types than `to_keycomparator`: numerics, dates, times and bpchar have a comparator
// there and give null here.
std::unique_ptr<PartitionKeyComparator> to_partition_comparator(Oid type, Oid collation) {
  if (type == INT2OID || type == INT4OID || type == INT8OID) return std::make_unique<IntegerPartitionKeyComparator>();
  if (type == FLOAT4OID || type == FLOAT8OID) return std::make_unique<FloatPartitionKeyComparator>();
  if (type == TEXTOID || type == VARCHAROID) return under_collation<TextPartitionkeyComparator>(collation);
  return nullptr;
}

}  // namespace engine
