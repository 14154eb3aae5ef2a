#include "storage/statement_values.hpp"

#include <algorithm>
#include <cmath>

#include "error.hpp"
#include "typ/decimal.hpp"

namespace engine {

static MYSQL_TIME time_of_day(int64_t microseconds) {
  MYSQL_TIME time{};
  time.hour = unsigned(microseconds / 3'600'000'000);
  time.minute = unsigned(microseconds / 60'000'000 % 60);
  time.second = unsigned(microseconds / 1'000'000 % 60);
  time.second_part = microseconds % 1'000'000;
  return time;
}

/// Of a moment beyond its calendar, infinity for one, a node would make the date zero and find other rows. So it gets
/// its first or last moment, which no row has: only among timestamps is the last one a usual "for ever".
static MYSQL_TIME date_time(int64_t timestamp, ColumnType type) {
  static const int64_t first = join_day({0, 1, 1}) * microseconds_per_day,
                       last = join_day({10'000, 1, 1}) * microseconds_per_day - 1;
  if (timestamp > last && type == ColumnType::TIMESTAMP)
    throw Error::internal("storage nodes know no timestamps after the year 9999");
  DayTime moment = split_timestamp(std::clamp(timestamp, first, last));
  CalendarDay date = split_day(moment.days_since_2000);
  MYSQL_TIME time = time_of_day(moment.time_of_day);
  time.year = date.year;
  time.month = date.month;
  time.day = date.day;
  return time;
}

[[noreturn]] static void not_finite() { throw Error::internal("storage nodes know neither NaN nor infinity"); }

/// Of a longer number a node would make the nearest that it has, or lose the sign, and find other rows.
static std::string decimal_text(const Decimal& number) {
  constexpr int most_digits = 65;
  if (number.sign() == Decimal::nan_sign) not_finite();
  std::string text = number.to_char_vec();
  if (std::ranges::count_if(text, [](char c) { return c >= '0' && c <= '9'; }) > most_digits)
    throw Error::internal("storage nodes know no numbers of more than 65 digits");
  return text;
}

template <class Number>
static Number* finite(Number& number) {
  if constexpr (std::is_floating_point_v<Number>)
    if (!std::isfinite(number)) not_finite();
  return &number;
}

/// How the client library calls the types, in their order.
static constexpr enum_field_types client_types[] = {
    MYSQL_TYPE_TINY,     MYSQL_TYPE_SHORT,      MYSQL_TYPE_LONG,     MYSQL_TYPE_LONGLONG, MYSQL_TYPE_FLOAT,
    MYSQL_TYPE_DOUBLE,   MYSQL_TYPE_NEWDECIMAL, MYSQL_TYPE_DATETIME, MYSQL_TYPE_TIME,     MYSQL_TYPE_DATETIME,
    MYSQL_TYPE_DATETIME, MYSQL_TYPE_NULL,       MYSQL_TYPE_STRING};

StatementValues::StatementValues(std::vector<std::optional<MatValue>> values)
    : values_(std::move(values)), times_(values_.size()), buffers_(values_.size()) {
  for (size_t i = 0; i < values_.size(); i++) {
    MYSQL_BIND& buffer = buffers_[i];
    buffer.buffer_type = MYSQL_TYPE_NULL;
    if (!values_[i]) continue;
    auto& [type, payload] = *values_[i];
    buffer.buffer_type = client_types[size_t(type)];
    buffer.buffer = &times_[i];
    switch (type) {
      case ColumnType::DATE:
        times_[i] = date_time(date_to_timestamp({std::get<int32_t>(payload)}).v, type);
        break;
      case ColumnType::TIME:
        times_[i] = time_of_day(std::get<int64_t>(payload));
        break;
      case ColumnType::TIMESTAMP:
      case ColumnType::TIMESTAMPTZ:
        times_[i] = date_time(std::get<int64_t>(payload), type);
        break;
      case ColumnType::INTERVAL:
        throw Error::internal("not implemented: Convert interval to mysql type");
      case ColumnType::DECIMAL:
        payload = decimal_text(Decimal::from_bytes(std::get<std::string>(payload)));
        [[fallthrough]];
      case ColumnType::BINARY:
        buffer.buffer = std::get<std::string>(payload).data();
        buffer.buffer_length = std::get<std::string>(payload).size();
        break;
      default:
        buffer.buffer = std::visit([](auto& number) -> void* { return finite(number); }, payload);
    }
  }
}

}  // namespace engine
