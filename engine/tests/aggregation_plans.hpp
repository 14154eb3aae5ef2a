/*
 * Builds the hash aggregation plans for one GROUP BY query, so that tests can run the same query
 * in several shapes and compare the results. GroupBy holds the query; state() turns it into the
 * functions and target list of one phase, and plan() wraps that in tasks over the input. Keys come
 * first and calls after them in each phase, and the column numbers of the final phase rely on that
 * order.
 */
#pragma once
// One query as each of the plans that a binder can make of it.

#include "plan/aggregate/hashagg.hpp"
#include "rows.hpp"

namespace engine {

/// A call of an aggregate; `argument` is null for count(*).
inline ScalarAggref aggregate(std::string signature, ColumnType result, Expr argument = {}, bool distinct = false) {
  ScalarAggref call;
  call.signature = std::move(signature);
  call.typ_ = result;
  call.distinct = distinct;
  // Without an argument the call keeps its default children and collations; with one, both lists
  // get a single entry.
  if (argument) {
    call.children_ = {argument};
    call.input_collation = {std::nullopt};
  }
  return call;
}

enum class Shape { Simple, PartialAndFinal, Partitioned };

/// SELECT keys, calls FROM input GROUP BY keys.
struct GroupBy {
  ExprList keys;
  std::vector<ScalarAggref> calls;
  uint64_t expected_groups = 0;
  std::optional<std::string> collation = {};  // of all keys

  Types result_types() const {
    Types types;
    for (const Expr& key : keys) types.push_back(key->typ());
    for (const ScalarAggref& call : calls) types.push_back(call.typ_);
    return types;
  }

  /// The final phase reads the columns that the partial one sends.
  AggState state(AggSplitKind phase) const {
    AggState state{.aggs = AggregateList(), .targetlist = ExprList(), .aggkind = phase, .numGroups = expected_groups};
    auto select = [&](ScalarAggref call) {
      // The number is the position in aggs, so it must be taken before the push.
      call.aggno = state.aggs->size();
      call.split = phase;
      state.aggs->push_back(make_aggfn(call));
      state.targetlist->push_back(std::make_shared<ScalarAggref>(call));
    };
    // Counts from 1 and refers to the entry about to be added, so it has to be called before
    // select(). With two keys, the first call reads column 3.
    auto partial_column = [&](ColumnType type) { return var(state.aggs->size() + 1, type); };
    // Without keys both members stay unset, and the loop below never touches them.
    if (!keys.empty()) {
      state.group_columns.emplace();
      state.collations.emplace(keys.size(), phase == AggSplitKind::Initial ? std::nullopt : collation);
    }
    for (const Expr& key : keys) {
      state.group_columns->push_back(phase == AggSplitKind::Final ? partial_column(key->typ()) : key);
      // A key is also selected as an any-value aggregate, which makes it a column of the output.
      select(any_value_call(state.group_columns->back(), 0, phase));
    }
    for (ScalarAggref call : calls) {
      // The partial phase sends states instead of results. In the final phase the argument gives
      // way to the column of states, even for count(*), which had none.
      if (phase == AggSplitKind::Initial) call.typ_ = ColumnType::BINARY;
      if (phase == AggSplitKind::Final) call.children_ = {partial_column(ColumnType::BINARY)};
      select(std::move(call));
    }
    return state;
  }

  Task partial(Task input) const {
    Types types = result_types();
    // Keys travel as themselves, so only the types behind them change.
    std::fill(types.begin() + keys.size(), types.end(), ColumnType::BINARY);
    return task_of(PartialHashAggregation(state(AggSplitKind::Initial)), types, std::move(input));
  }

  Task plan(Shape shape, Task input) const {
    if (shape == Shape::PartialAndFinal)
      return task_of(FinalHashAggregation(state(AggSplitKind::Final)), result_types(), partial(std::move(input)));
    if (shape == Shape::Partitioned)
      return task_of(PartitionedHashAggregation(state(AggSplitKind::Simple)), result_types(), std::move(input));
    return task_of(SimpleHashAggregation(state(AggSplitKind::Simple)), result_types(), std::move(input));
  }
};

}  // namespace engine
