#pragma once
// What the tests of both joins are written with.

#include "plan/join_type.hpp"
#include "rows.hpp"

namespace engine {

inline Expr outer_var(uint64_t attrno, ColumnType type) { return var(attrno, type, VarKind::OuterVar); }
inline Expr inner_var(uint64_t attrno, ColumnType type) { return var(attrno, type, VarKind::InnerVar); }

/// A join by its definition. The rows of both sides are of one width.
template <class Matches>
Rows join_by_definition(JoinType type, const Rows& outer, const Rows& inner, Matches matches) {
  using enum JoinType;
  Rows result;
  auto add = [&](Row row, const Row& more) {
    row.insert(row.end(), more.begin(), more.end());
    result.push_back(std::move(row));
  };
  for (const Row& row : outer) {
    bool matched = false;
    for (const Row& other : inner) {
      if (!matches(row, other)) continue;
      matched = true;
      if (type == Inner || type == Left) add(row, other);
    }
    if (type == Left && !matched) add(row, Row(row.size()));
    if ((type == Semi && matched) || (type == Anti && !matched)) add(row, {});
  }
  return result;
}

}  // namespace engine
