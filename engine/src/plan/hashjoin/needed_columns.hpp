#pragma once

#include "plan/hashjoin/hashjoin.hpp"

namespace engine {

/// Which columns of a join's two sides are read, by position. The others are never gathered.
struct NeededColumns {
  std::vector<bool> outer, inner;

  static NeededColumns by_condition(const HashJoinState& join);
  /// By the filter of the joined rows, too.
  static NeededColumns by_result(const HashJoinState& join);

 private:
  explicit NeededColumns(const HashJoinState& join);
};

}  // namespace engine
