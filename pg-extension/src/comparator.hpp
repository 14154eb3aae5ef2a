#pragma once
// How the engine orders the keys of a host type: in an index, and among the bounds of partitions.

#include "host/host.h"
#include "plan/indexscan/comparator.hpp"
#include "plan/prune/comparator.hpp"

namespace engine {

// Both give null for a type, or a collation of text, that the engine has no order for.
std::unique_ptr<ScanKeyComparator> to_keycomparator(Oid type, Oid collation);
std::unique_ptr<PartitionKeyComparator> to_partition_comparator(Oid type, Oid collation);

}  // namespace engine
