#pragma once

namespace engine {

/// A comparison of values whose order costs more to find than to look at: the outcomes for which it is true.
struct Comparison {
  const char *name, *symbol;
  bool less, equal, greater;

  constexpr bool operator()(auto order) const { return order < 0 ? less : order > 0 ? greater : equal; }
};
inline constexpr Comparison comparisons[] = {{"LT", "<", true, false, false}, {"LE", "<=", true, true, false},
                                             {"EQ", "=", false, true, false}, {"GE", ">=", false, true, true},
                                             {"GT", ">", false, false, true}, {"NE", "<>", true, false, true}};

}  // namespace engine
