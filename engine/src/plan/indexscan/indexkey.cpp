// The walk goes through the index column by column. Each column with an equality gives a list of values, and every
// combination of those is one range. The first column without one may give bounds, and ends the walk.

#include "plan/indexscan/indexkey.hpp"

#include <cmath>

#include "plan/indexscan/key_value.hpp"

namespace engine {

namespace {

template <class T>
using ScopeList = std::vector<T, ScopeAllocator<T>>;

/// Several long lists of values would multiply into more ranges than fit in memory. The walk ends before that.
constexpr size_t max_combinations = 1 << 20;

/// A bound on one column.
struct Bound {
  Value value;
  bool inclusive;
  const IndexScanKey* row;  // the row comparison that it is the start of, if that can be followed further
};

/// What the keys say about one column.
struct ColumnKeys {
  std::optional<Bound> lower, upper;
  std::optional<std::span<Value>> values;
};

/// What follows the equalities' values in one of the two keys of each range.
struct KeyEnd {
  std::span<const Value> values = {};
  bool inclusive = true;
};

class RangeWalk {
 public:
  RangeWalk(const ScanKeys& keys, Scope& scope, const ScalarExecState& state)
      : keys_(keys), scope_(scope), state_(state), lists_(scope) {}

  ScanRanges run() {
    auto key = keys_.scankeys.begin(), end = keys_.scankeys.end();
    while (key != end && column() <= IndexCursor::max_key_values) {
      ColumnKeys found;
      for (; key != end && key->attnos.at(0) == column(); ++key) {
        bool possible = key->strategy == BTStrategy::BTEqual ? add_equality(*key, found) : add_bound(*key, found);
        if (!possible) return {};
      }
      if (!found.values) {
        KeyEnd upper = key_end(found.upper);
        return combine(key_end(found.lower), upper);
      }
      std::span<Value> values = distinct_within_bounds(found);
      if (values.empty()) return {};
      if (combinations_ > 1 && combinations_ * values.size() > max_combinations) break;
      lists_.push_back(values);
      combinations_ *= values.size();
    }
    return combine({}, {});
  }

 private:
  /// The column that the walk is at, counted from 1.
  size_t column() const { return lists_.size() + 1; }
  int compare(const Value& a, const Value& b) const { return keys_.comparators.at(column() - 1)->cmp(a, b); }

  std::optional<Value> evaluate(const Expr& argument) {
    std::optional<MatValue> owned = argument->eval(state_);
    std::optional<Value> value = lend(owned);
    if (auto* text = value ? std::get_if<std::string_view>(&value->payload) : nullptr) {
      std::span<char> copy = scope_.list<char>(text->size());
      std::ranges::copy(*text, copy.begin());
      *text = {copy.data(), copy.size()};
    }
    return value;
  }

  /// Keeps the tighter of two bounds on one side. False if no row can meet the key.
  bool add_bound(const IndexScanKey& key, ColumnKeys& found) {
    std::optional<Value> value = evaluate(key.arguments.at(0));
    if (!value) return false;
    bool upper = admits_less(key.strategy);
    Fit fit = try_convert_value(*value, key.typs.at(0));
    if (fit == Fit::AboveRange) return upper;
    if (fit == Fit::BelowRange) return !upper;
    if (fit == Fit::Foreign) return true;

    // A row that equals a rounded value, or only the first value of several, may still meet the key.
    bool row = key.attnos.size() > 1, exact = fit == Fit::Exact;
    Bound candidate{*value, admits_equal(key.strategy) || row || !exact, row && exact ? &key : nullptr};
    std::optional<Bound>& bound = upper ? found.upper : found.lower;
    if (!bound || tighter(candidate, *bound, upper)) bound = candidate;
    return true;
  }

  bool tighter(const Bound& candidate, const Bound& bound, bool upper) const {
    if (int order = compare(candidate.value, bound.value)) return upper == (order < 0);
    return bound.inclusive && (!candidate.inclusive || candidate.row);
  }

  /// Keeps the values that all equalities name. False if no row can meet the key.
  bool add_equality(const IndexScanKey& key, ColumnKeys& found) {
    if (key.attnos.size() > 1)
      throw Error::internal("index scankey not support BTEqual strategy of multi columns " +
                            wire::debug(keys_.scankeys));
    std::span<Value> values = scope_.list<Value>(key.arguments.size());
    size_t count = 0;
    for (const Expr& argument : key.arguments) {
      std::optional<Value> value = evaluate(argument);
      if (!value) continue;
      Fit fit = try_convert_value(*value, key.typs.at(0));
      if (fit == Fit::Foreign) return true;
      if (fit == Fit::AboveRange || fit == Fit::BelowRange || std::isnan(as_float(*value).value_or(0))) continue;
      if (!found.values || contains(*found.values, *value)) std::construct_at(&values[count++], *value);
    }
    found.values = values.first(count);
    // A join would otherwise read the whole index for each outer row whose key is null or outside the column's type.
    return count > 0;
  }

  bool contains(std::span<const Value> values, const Value& wanted) const {
    return std::ranges::any_of(values, [&](const Value& value) { return compare(value, wanted) == 0; });
  }

  /// The column's values that its bounds leave, in ascending order and each once.
  std::span<Value> distinct_within_bounds(const ColumnKeys& found) const {
    auto beyond = [&](const std::optional<Bound>& bound, const Value& value, int side) {
      if (!bound) return false;
      int order = compare(bound->value, value);
      return order == 0 ? !bound->inclusive : order * side < 0;
    };
    auto begin = found.values->begin();
    auto end = std::remove_if(begin, found.values->end(), [&](const Value& value) {
      return beyond(found.lower, value, -1) || beyond(found.upper, value, 1);
    });
    if (end - begin < 2) return {begin, end};
    std::sort(begin, end, [&](const Value& a, const Value& b) { return compare(a, b) < 0; });
    return {begin, std::unique(begin, end, [&](const Value& a, const Value& b) { return compare(a, b) == 0; })};
  }

  /// The bound's value, and as much of its row comparison as goes along the index.
  KeyEnd key_end(const std::optional<Bound>& bound) {
    if (!bound) return {};
    const IndexScanKey* row = bound->row;
    std::span<Value> values = scope_.list<Value>(row ? row->attnos.size() : 1);
    std::construct_at(&values[0], bound->value);
    if (!row) return {values, bound->inclusive};

    for (size_t i = 1; i < values.size(); i++) {
      size_t next = column() + i;
      if (row->attnos[i] != next || next > IndexCursor::max_key_values) return {values.first(i)};
      std::optional<Value> value = evaluate(row->arguments.at(i));
      if (!value || try_convert_value(*value, row->typs.at(i)) != Fit::Exact) return {values.first(i)};
      std::construct_at(&values[i], *value);
    }
    return {values, admits_equal(row->strategy)};
  }

  ScanRanges combine(KeyEnd lower, KeyEnd upper) {
    std::span<OneScanRange> ranges = scope_.list<OneScanRange>(combinations_);
    for (size_t i = 0; i < combinations_; i++) {
      IndexCursor::Key from = make_key(i, lower.values);
      IndexCursor::Key to = lower.values.empty() && upper.values.empty() ? from : make_key(i, upper.values);
      std::construct_at(&ranges[i], from, to, lower.inclusive && !from.empty(), upper.inclusive && !to.empty());
    }
    return ranges;
  }

  /// Combination number `combination` of the equalities' values, with `end` behind it. The first column changes
  /// fastest.
  IndexCursor::Key make_key(size_t combination, std::span<const Value> end) {
    auto key = scope_.list<std::optional<Value>>(lists_.size() + end.size());
    auto* next = key.data();
    for (std::span<const Value> list : lists_) {
      std::construct_at(next++, list[combination % list.size()]);
      combination /= list.size();
    }
    std::uninitialized_copy(end.begin(), end.end(), next);
    return key;
  }

  const ScanKeys& keys_;
  Scope& scope_;
  const ScalarExecState& state_;
  ScopeList<std::span<const Value>> lists_;  // the values of each column so far
  size_t combinations_ = 1;
};

}  // namespace

ScanRanges ScanKeys::eval_scan_ranges(Scope& scope, const ScalarExecState& state) const {
  return RangeWalk(*this, scope, state).run();
}

}  // namespace engine
