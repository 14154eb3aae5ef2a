/*
 * Converts a query's value to the type of an index column and reports how well it fitted. The
 * value is replaced only when the result is Exact or Rounded, so the caller must look at the Fit
 * before using it.
 */
#include "plan/indexscan/key_value.hpp"

#include "error.hpp"

namespace engine {

/// `number` is the value in the widest type of its family, if it is of that family.
template <class To, class Wide>
static Fit convert_number(Value& value, ColumnType type, std::optional<Wide> number, const char* family) {
  if (!number) fault("not implemented: convert " + debug_text(value) + " to " + family);
  // The range is checked before the cast, which could not hold the number: 40000 for an INT2 gives
  // AboveRange. A NaN passes both checks and ends as Rounded, since it doesn't equal itself.
  if (*number > std::numeric_limits<To>::max()) return Fit::AboveRange;
  if (*number < std::numeric_limits<To>::lowest()) return Fit::BelowRange;
  value = {type, To(*number)};
  return To(*number) == *number ? Fit::Exact : Fit::Rounded;
}

static Fit timestamp_to_date(Value& value) {
  int64_t timestamp = std::get<int64_t>(value.payload);
  // The extreme timestamps map to the extreme dates; divided, INT64_MAX would become the ordinary
  // day 106751991. The division cuts toward zero, so 1.5 days becomes 1 and -1.5 becomes -1: a
  // rounded date may lie on either side of the timestamp.
  Date date{timestamp == INT64_MAX   ? INT32_MAX
            : timestamp == INT64_MIN ? INT32_MIN
                                     : int32_t(timestamp / microseconds_per_day)};
  value = {ColumnType::DATE, date.v};
  return date_to_timestamp(date).v == timestamp ? Fit::Exact : Fit::Rounded;
}

Fit try_convert_value(Value& value, ColumnType type) {
  using enum ColumnType;
  if (value.type == type) return Fit::Exact;
  if (type == INT2) return convert_number<int16_t>(value, type, as_integer(value), "integer");
  if (type == INT4) return convert_number<int32_t>(value, type, as_integer(value), "integer");
  if (type == INT8) return convert_number<int64_t>(value, type, as_integer(value), "integer");
  if (type == FLOAT4) return convert_number<float>(value, type, as_float(value), "float");
  if (type == FLOAT8) return convert_number<double>(value, type, as_float(value), "float");
  if (type == DATE && value.type == TIMESTAMP) return timestamp_to_date(value);
  if (type == TIMESTAMP && value.type == DATE) {
    value = {TIMESTAMP, date_to_timestamp({std::get<int32_t>(value.payload)}).v};
    return Fit::Exact;
  }
  return Fit::Foreign;
}

}  // namespace engine
