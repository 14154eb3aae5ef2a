/*
 * Adds the comparisons of numbers, dates and times to the catalogue. Types that wrap a count are
 * compared as that count, so they can share loops with the integers. Only a date against a
 * timestamp needs a conversion in each row. Greater-than forms run the less-than loops with the
 * sides exchanged.
 */
#include <functional>

#include "scalar/operator_rule.hpp"

namespace engine {

/// Dates and times compare as the counts that they are, in the same loops as integers.
template <class T>
struct Count {
  using type = T;
};
template <class T>
requires requires(T value) { value.v; }
// The loop reads the column's memory as this type, so a struct with a `v` must be laid out exactly
// like it.
struct Count<T> {
  using type = decltype(T::v);
};

/// A date meets a timestamp as its midnight.
template <class Compare>
struct CompareMoments {
  static int64_t moment(Date date) { return date_to_timestamp(date).v; }
  static int64_t moment(Timestamp timestamp) { return timestamp.v; }
  template <class L, class R>
  bool operator()(L a, R b) const {
    return Compare()(moment(a), moment(b));
  }
};

template <class Compare, class L, class R>
static Column compare(const Operand& left, const Operand& right, const BinaryInput& input) {
  // True if exactly one side is a date. Days and microseconds must not be compared as raw counts;
  // two dates may.
  if constexpr (std::same_as<L, Date> != std::same_as<R, Date>)
    return run_rule<CompareMoments<Compare>, L, R>(left, right, input);
  else
    return run_rule<Compare, typename Count<L>::type, typename Count<R>::type>(left, right, input);
}
template <class Compare, class L, class R>
static Column compare(const BinaryInput& input) {
  return compare<Compare, L, R>(input.left, input.right, input);
}
/// `a > b` is `b < a`, which spares a third of the loops.
template <class Compare, class L, class R>
static Column compare_swapped(const BinaryInput& input) {
  // Types and operands are exchanged together: 3 > 5 becomes 5 < 3. `input` still serves for rows,
  // validity and mask, which do not depend on the sides.
  return compare<Compare, R, L>(input.right, input.left, input);
}

template <class L, class R>
static void add_comparisons(std::vector<BinaryOp>& ops, const std::string& before, const std::string& behind = "") {
  // The type of `run` selects the overload of `compare` that takes only the input.
  auto add = [&](const char* word, const char* symbol, Column (*run)(const BinaryInput&)) {
    ops.push_back(binary_op<L, R, bool>(before + word + behind, symbol, CheckOrder::Comparison, run));
  };
  add("LT", "<", compare<std::less<>, L, R>);
  add("LE", "<=", compare<std::less_equal<>, L, R>);
  add("GT", ">", compare_swapped<std::less<>, L, R>);
  add("GE", ">=", compare_swapped<std::less_equal<>, L, R>);
  add("EQ", "=", compare<std::equal_to<>, L, R>);
  add("NE", "<>", compare<std::not_equal_to<>, L, R>);
}

void add_comparisons(std::vector<BinaryOp>& ops) {
  // Numbers carry both codes behind the word, even if they are equal, as in "LTi4i4". The other
  // types stand before it, as in "DateLT".
  auto numbers = [&]<class L, class R>() { add_comparisons<L, R>(ops, "", code_of<L>() + code_of<R>()); };
  for_each_pair<int16_t, int32_t, int64_t>(numbers);
  for_each_pair<float, double>(numbers);
  add_comparisons<Date, Date>(ops, "Date");
  add_comparisons<Date, Timestamp>(ops, "DateTimestamp");
  add_comparisons<Timestamp, Timestamp>(ops, "Timestamp");
  add_comparisons<Timestamp, Date>(ops, "TimestampDate");
  add_comparisons<TimestampTz, TimestampTz>(ops, "TimestampTz");
  add_comparisons<Time, Time>(ops, "Time");
}

}  // namespace engine
