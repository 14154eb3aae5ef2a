#pragma once

#include "scalar/scalar.hpp"

namespace engine {

/// The phase of an aggregation: states to hand on, results from such states, or all at once.
enum class AggSplitKind : uint8_t { Initial, Final, Simple };
WIRE_NAMES(AggSplitKind, "Initial", "Final", "Simple")

/// The result of an aggregate, and the call that the aggregation builds it from.
struct ScalarAggref final : ScalarType<ScalarAggref> {
  std::string signature;  // like an operator's: "count(int4)"
  uint64_t aggno = 0;
  AggSplitKind split = AggSplitKind::Simple;
  ColumnType typ_ = ColumnType::BOOL;
  int32_t location = 0;  // in the query's text; the planner names the call by it
  bool distinct = false;
  uint64_t distinct_rows = 0;  // the planner's guess
  std::vector<std::optional<std::string>> input_collation;
  // The arguments belong to the aggregation's input, not to the rows that this node is evaluated over. Walks over a
  // tree therefore don't see them.
  ExprList children_;
  WIRE(ScalarAggref, signature, aggno, split, typ_, location, distinct, distinct_rows, input_collation, children_)

  ColumnType typ() const override { return typ_; }
  bool equal(const ScalarNode& other) const override;
  std::optional<MatValue> eval(const ScalarExecState& state) const override;
  Column vectorized_eval(const ScalarExecState& state, const Bitmap& mask) const override;
};

}  // namespace engine
