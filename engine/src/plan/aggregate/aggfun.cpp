// The catalogue of aggregate functions.

#include "plan/aggregate/aggfun.hpp"

#include <algorithm>

#include "plan/aggregate/agg_any.hpp"
#include "plan/aggregate/agg_avg.hpp"
#include "plan/aggregate/agg_count.hpp"
#include "plan/aggregate/agg_decimal.hpp"
#include "plan/aggregate/agg_sum.hpp"

namespace engine {

namespace {

// One entry of the catalogue: calls are looked up by signature, messages by tag. The two functions
// get the row as an argument, since only lambdas without captures turn into the plain pointers
// held here.
struct AggregateRow {
  std::string_view tag, signature;
  std::unique_ptr<AggregateFunction> (*make)(const AggregateRow& row, const ScalarAggref& call);
  void (*add_reader)(const AggregateRow& row, wire::Registry<AggregateFunction>& types);
};

/// An implementation under one of its names. It travels as {"type": tag, "inner": its own members, "aggref": the call}.
template <class Inner>
struct Named final : Inner {
  // Refers into AGG_FN_MAP, which lasts as long as the program. The tag comes from the row because
  // one type can stand under several: AggregateCount is both CountStar and CountInt2.
  const AggregateRow& row;

  // For a reader of messages: Inner and aggref_ keep their defaults until their members are read.
  explicit Named(const AggregateRow& row) : row(row) {}
  // Keeps the whole call, which aggref() hands out and which travels beside the inner members.
  Named(const AggregateRow& row, const ScalarAggref& call) : Inner(call), row(row) { this->aggref_ = call; }

  template <class Self = Named>
  static const wire::Description& wire_description() {
    static constexpr wire::Member members[] = {{"inner", 0, &wire::kind<Inner>}, WIRE_MEMBER(aggref_){}};
    static constexpr wire::Description description{AggregateFunction::wire_interface, members};
    return description;
  }
  wire::View wire_view() const override { return wire::View::of(row.tag, *this); }
};

template <class Inner>
constexpr AggregateRow row(std::string_view tag, std::string_view signature) {
  return {
      tag, signature,
      [](const AggregateRow& row, const ScalarAggref& call) -> std::unique_ptr<AggregateFunction> {
        return std::make_unique<Named<Inner>>(row, call);
      },
      [](const AggregateRow& row, wire::Registry<AggregateFunction>& types) { types.add<Named<Inner>>(row.tag, row); }};
}

using enum ColumnType;

// Signatures must differ, since make_aggfn takes the first match, and so must tags, which tell the
// entries apart on the wire. An any row must spell its type as any_value_call does, from the
// type's own name: hence any(decimal) beside sum(numeric). Sums are wider than their integers:
// int4 in 64 bits leaves room for about 2^63 / 2^31 = 2^32 values of the largest size.
constexpr AggregateRow AGG_FN_MAP[] = {
    row<AggregateCount>("CountStar", "count()"),
    row<AggregateCount>("CountInt2", "count(int2)"),
    row<AggregateCount>("CountInt4", "count(int4)"),
    row<AggregateCount>("CountInt8", "count(int8)"),
    row<AggregateCount>("CountFloat4", "count(float4)"),
    row<AggregateCount>("CountFloat8", "count(float8)"),
    row<AggregateCount>("CountBool", "count(bool)"),
    row<AggregateCount>("CountDate", "count(date)"),
    row<AggregateCount>("CountTime", "count(time)"),
    row<AggregateCount>("CountTimeStamp", "count(timestamp)"),
    row<AggregateCount>("CountTimeStampTz", "count(timestamptz)"),
    row<AggregateCount>("CountInterval", "count(interval)"),
    row<AggregateCount>("CountText", "count(binary)"),
    row<AggregateCount>("CountDecimal", "count(numeric)"),

    row<AggregateSum<int16_t, int64_t>>("SumInt2", "sum(int2)"),
    row<AggregateSum<int32_t, int64_t>>("SumInt4", "sum(int4)"),
    row<AggregateSum<int64_t, __int128>>("SumInt8", "sum(int8)"),
    row<AggregateSum<float, float>>("SumFloat4", "sum(float4)"),
    row<AggregateSum<double, double>>("SumFloat8", "sum(float8)"),
    row<AggregateDecimalSum>("SumDecimal", "sum(numeric)"),

    row<AggregateAvg<int16_t, int64_t>>("AvgInt2", "avg(int2)"),
    row<AggregateAvg<int32_t, int64_t>>("AvgInt4", "avg(int4)"),
    row<AggregateAvg<int64_t, __int128>>("AvgInt8", "avg(int8)"),
    row<AggregateAvg<float, double>>("AvgFloat4", "avg(float4)"),
    row<AggregateAvg<double, double>>("AvgFloat8", "avg(float8)"),
    row<AggregateDecimalAvg>("AvgDecimal", "avg(numeric)"),

    row<AggregateAny<bool, BOOL>>("AnyBool", "any(bool)"),
    row<AggregateAny<int16_t, INT2>>("AnyInt2", "any(int2)"),
    row<AggregateAny<int32_t, INT4>>("AnyInt4", "any(int4)"),
    row<AggregateAny<int64_t, INT8>>("AnyInt8", "any(int8)"),
    row<AggregateAny<float, FLOAT4>>("AnyFloat4", "any(float4)"),
    row<AggregateAny<double, FLOAT8>>("AnyFloat8", "any(float8)"),
    row<AggregateAny<int32_t, DATE>>("AnyDate", "any(date)"),
    row<AggregateAny<int64_t, TIME>>("AnyTime", "any(time)"),
    row<AggregateAny<int64_t, TIMESTAMP>>("AnyTimestamp", "any(timestamp)"),
    row<AggregateAny<int64_t, TIMESTAMPTZ>>("AnyTimestampTz", "any(timestamptz)"),
    row<AggregateAny<Interval, INTERVAL>>("AnyInterval", "any(interval)"),
    row<AggregateDynAny>("AnyText", "any(binary)"),
    row<AggregateDynAny>("AnyDecimal", "any(decimal)"),
};

}  // namespace

std::unique_ptr<AggregateFunction> make_aggfn(const ScalarAggref& call) {
  // Whole signatures are compared, letter case included, so count(INT4) finds nothing and gives
  // null.
  auto* row = std::ranges::find(AGG_FN_MAP, call.signature, &AggregateRow::signature);
  return row == std::end(AGG_FN_MAP) ? nullptr : row->make(*row, call);
}

ScalarAggref any_value_call(const Expr& column, uint64_t aggno, AggSplitKind split) {
  ScalarAggref call;
  // The catalogue has its signatures in lower case, so a type named INT4 must become any(int4).
  // Only ASCII capitals are changed: 'T' gives 84 - 65 + 97 = 116, which is 't'.
  call.signature = "any(";
  for (char letter : name_of(column->typ()))
    call.signature += 'A' <= letter && letter <= 'Z' ? letter - 'A' + 'a' : letter;
  call.signature += ")";
  call.aggno = aggno;
  call.split = split;
  call.typ_ = column->typ();
  call.location = -1;
  // One entry without a collation, to go with the one argument.
  call.input_collation = {std::nullopt};
  call.children_ = {column};
  return call;
}

void AggregateFunction::wire_register(wire::Registry<AggregateFunction>& types) {
  for (const AggregateRow& row : AGG_FN_MAP) row.add_reader(row, types);
}

Column AggregateFunction::serializefn(States states) const {
  // The size is that of the whole state, and read_states<char> is there just for the address of
  // its first byte. This suits states that hold their values themselves. One that refers to bytes
  // in States::memory must override this, as the decimal functions do, since an address means
  // nothing to another process.
  size_t size = state_layout().size;
  return read_states<char>(BINARY, states,
                           [&](const char& first) { return std::optional(std::string_view(&first, size)); });
}

}  // namespace engine
