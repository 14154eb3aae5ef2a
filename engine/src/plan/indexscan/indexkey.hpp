#pragma once
// From the conditions of an index scan to the parts of the index that it reads. The scan checks every condition again
// on the rows, so a range may be too wide. It is never too narrow, and no two ranges share an entry.

#include "plan/cursor.hpp"
#include "plan/indexscan/comparator.hpp"
#include "plan/key_order.hpp"
#include "scope.hpp"

namespace engine {

/// One condition: `a < 5`, `a IN (1, 2)`, or the row comparison `(a, b) > (1, 2)`.
struct IndexScanKey {
  std::vector<uint64_t> attnos;  // index columns, counted from 1
  std::vector<ColumnType> typs;  // of those columns
  BTStrategy strategy = BTStrategy::BTEqual;
  ExprList arguments;  // one per column; of an equality, one per value of its list
  WIRE(IndexScanKey, attnos, typs, strategy, arguments)
};

/// The entries whose first columns lie between two keys. An empty key leaves its side open.
struct OneScanRange {
  IndexCursor::Key lower = {}, upper = {};
  bool lower_inclusive = false, upper_inclusive = false;
};
using ScanRanges = std::span<const OneScanRange>;

struct ScanKeys {
  std::vector<IndexScanKey> scankeys;                           // in the order of their first columns
  std::vector<std::unique_ptr<ScanKeyComparator>> comparators;  // one per index column, as far as keys name them
  WIRE(ScanKeys, scankeys, comparators)

  /// The ranges to read, which live in the scope. None if no row can meet the conditions.
  ScanRanges eval_scan_ranges(Scope& scope, const ScalarExecState& state) const;
};

}  // namespace engine
